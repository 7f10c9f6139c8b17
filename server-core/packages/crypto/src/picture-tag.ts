/** Names a room's picture, so that a device that holds it need not be sent it again. */
import { bytesToHex, utf8 } from './bytes.ts';
import { sha256 } from './primitives.ts';

/** So many a device keeps, and its homeserver names those alone. Each may have 700 KB. */
export const MAX_PICTURES = 20;

/** One picture stands in the views of a room for thousands. */
const tags = new WeakMap<object, string>();

/** Undefined where there is none. */
export function pictureTag(picture: unknown): string | undefined {
  if (typeof picture !== 'object' || picture === null) return undefined;
  const { mime, data } = picture as { mime?: unknown; data?: unknown };
  const tag = tags.get(picture) ?? bytesToHex(sha256(utf8(`${mime} ${data}`)));
  tags.set(picture, tag);
  return tag;
}
