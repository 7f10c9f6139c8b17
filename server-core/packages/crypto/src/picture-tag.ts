/**
 * Names a room's picture by a short tag. A device that has the picture tells its tag, and isn't sent the picture again.
 */
import { bytesToHex, utf8 } from './bytes.ts';
import { sha256 } from './primitives.ts';

/** How many pictures of rooms a device keeps. Its homeserver remembers which, and sends none twice. */
export const MAX_PICTURES = 20;

/** Tags that were computed before. One picture stands in the views of thousands of members. */
const tags = new WeakMap<object, string>();

/** The tag of a picture; undefined when there is no picture. */
export function pictureTag(picture: unknown): string | undefined {
  if (typeof picture !== 'object' || picture === null) return undefined;
  const { mime, data } = picture as { mime?: unknown; data?: unknown };
  const tag = tags.get(picture) ?? bytesToHex(sha256(utf8(`${mime} ${data}`)));
  tags.set(picture, tag);
  return tag;
}
