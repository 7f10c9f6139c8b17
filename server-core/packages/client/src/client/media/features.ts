/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { callShaping } from './call-shaping.ts';
import { downloads } from './download.ts';
import { mediaKeeping } from './keeping.ts';
import { mediaPresence } from './presence.ts';
import { mediaPrivacy } from './privacy.ts';
import { attachmentSending } from './send.ts';
import type { Media, MediaMembers } from './types.ts';
import { uploadChoice, uploads } from './upload.ts';

function attachments(c: Client): MediaMembers & { media: Media } {
  const shaping = callShaping();
  const privacy = mediaPrivacy(c);
  return {
    ...shaping.members,
    ...privacy.members,
    ...uploads(c),
    ...attachmentSending(c),
    ...mediaKeeping(c),
    ...downloads(c),
    media: { ...shaping.media, ...privacy.media, ...uploadChoice(c) },
  };
}

export const mediaFeatures = [attachments, mediaPresence] as const;
