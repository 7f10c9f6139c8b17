/** Cards of links. The user's homeserver makes them, so that the linked site does not learn who asks. */
import { CLIENT, isFields, withQuery } from '@tarvesk/wire';
import { statusOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import type { LinkPreviewCard } from '../types/inner.ts';

export interface LinkCardMembers {
  /** Gives the card of a link. Null when there is none, for whatever reason. */
  linkPreview(url: string): Promise<LinkPreviewCard | null>;
}

const PATH = `${CLIENT}link-preview`;

export function linkCards(c: Client): LinkCardMembers {
  return {
    async linkPreview(url) {
      const { unknownPaths } = c.link.connection;
      if (unknownPaths.has(PATH)) return null;
      try {
        const { preview } = await c._get(withQuery(PATH, { url: url ?? '' }), 'app');
        return isFields(preview) ? (preview as unknown as LinkPreviewCard) : null;
      } catch (error) {
        if (statusOf(error) === 404) unknownPaths.add(PATH);
        return null;
      }
    },
  };
}
