/** Cards of links, made by the own homeserver: the linked site does not learn who asks. */
import { CLIENT, isFields, withQuery } from '@tarvesk/wire';
import { statusOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import type { LinkPreviewCard } from '../types/inner.ts';

export interface LinkCardMembers {
  /** Null: no card, for whatever reason. */
  linkPreview(url: string): Promise<LinkPreviewCard | null>;
}

export function linkCards(c: Client): LinkCardMembers {
  let isUnknownRoute = false;

  return {
    async linkPreview(url) {
      if (isUnknownRoute) return null;
      try {
        const { preview } = await c._get(withQuery(`${CLIENT}link-preview`, { url: url ?? '' }), 'app');
        // The homeserver must not choose where a card leads that is sent in the user's name.
        return isFields(preview) ? { ...preview, url } : null;
      } catch (error) {
        isUnknownRoute ||= statusOf(error) === 404;
        return null;
      }
    },
  };
}
