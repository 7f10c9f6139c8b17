/** Routes for uploading a small file in one request. */
import { AppError } from '@tarvesk/basics';
import { asText } from '@tarvesk/wire';
import { newToken } from '../../accounts/tokens.ts';
import type { MediaTags } from '../../storage/index.ts';
import { post, type Reply, type Routes, refuse } from '../route.ts';
import { copyingAhead } from './ahead.ts';

/** Makes the id of a new file. It can't be guessed, since everybody who knows it may read and copy the file. */
export const newMediaId = (): string => newToken().slice(0, 24);

export const uploadIdOf = (value: unknown): string => asText(value).replace(/[^0-9a-f]/gi, '');

/**
 * Turns the refusal of a file into a reply, usually with status 413: clients don't send the file again after that.
 * Other errors are thrown on, and after those clients try once more.
 */
export async function refusedAsFull<T extends object>(storing: Promise<T>): Promise<T | Reply> {
  try {
    return await storing;
  } catch (error) {
    if (!(error instanceof AppError)) throw error;
    const { status = 413, code, message } = error;
    return refuse(status, message, code);
  }
}

export const stored = ({ room, rdd }: MediaTags, storing: Promise<string>): Promise<object> =>
  refusedAsFull(storing.then((mediaId) => ({ ok: true, mediaId, ...(room && { driveDays: rdd }) })));

export const uploadRoutes: Routes = ({ storage, media, federation }) => [
  post('media/upload', 'user', async ({ userId, body }) => {
    const { ciphertext, nonce, mime, uploadId, ...target } = await body();
    if (typeof ciphertext !== 'string' || !ciphertext) return refuse(400, 'Пустой блоб');
    const tags = media.groupMediaTag(userId, target);
    const blob = { ciphertext, nonce: asText(nonce), mime: asText(mime), ...tags };
    const store = (up?: string) => storage.put(newMediaId(), { ...blob, up, owner: userId });
    const id = uploadIdOf(uploadId);
    const storing = id ? storage.storeOnce(id, userId, store) : store();
    return stored(tags, copyingAhead({ storage, federation })(tags, target.homes, storing));
  }),
];
