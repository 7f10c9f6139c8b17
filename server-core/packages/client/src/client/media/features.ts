/** The features of this folder. */
import { area } from '../area.ts';
import { callShaping } from './call-shaping.ts';
import { downloads } from './download.ts';
import { mediaKeeping } from './keeping.ts';
import { mediaPresence } from './presence.ts';
import { mediaPrivacy } from './privacy.ts';
import { attachmentSending } from './send.ts';
import { uploadChoice, uploads } from './upload.ts';

export const mediaFeatures = [
  area('media', {
    open: [callShaping, mediaPrivacy, uploads, attachmentSending, mediaKeeping, downloads],
    inner: [uploadChoice],
  }),
  mediaPresence,
] as const;
