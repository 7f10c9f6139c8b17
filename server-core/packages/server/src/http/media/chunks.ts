/** Routes for uploads in parts. Several parts may come at once, and each goes to disk as it arrives. */
import type { IncomingMessage } from 'node:http';
import { AppError } from '@tarvesk/basics';
import { asText } from '@tarvesk/wire';
import { deed, post, type Routes, refuse } from '../route.ts';
import { copyingAhead } from './ahead.ts';
import { newMediaId, stored, uploadIdOf } from './upload.ts';

/** The largest part that is accepted. Clients send smaller ones, as their `media-pump` says. */
const MAX_CHUNK = 16 * 1024 * 1024;

/**
 * Gives a request's body in pieces. If it is longer than `limit`, the rest is read and dropped: a client that is still
 * sending would never see the reply.
 */
export async function* piecesOf(req: IncomingMessage, limit: number): AsyncGenerator<Uint8Array> {
  let length = 0;
  try {
    for await (const piece of req.iterator({ destroyOnReturn: false })) {
      length += piece.length;
      if (length > limit) throw new AppError('Слишком большой фрагмент', { status: 413 });
      yield piece;
    }
  } finally {
    req.resume();
  }
}

export const chunkRoutes: Routes = ({ storage, media, federation }) => [
  deed('media/chunk', 'user', async ({ userId, query, req }) => {
    const uploadId = uploadIdOf(query.get('uploadId'));
    if (!uploadId) return refuse(400, 'Нет uploadId');
    const offset = Number(query.get('off') ?? 0);
    const pieces = piecesOf(req, MAX_CHUNK);
    if (query.get('mode') === 'at' && offset >= 0) {
      await storage.writeChunkAt(uploadId, offset, pieces, userId);
    } else await storage.appendChunk(uploadId, pieces, userId);
    return { received: storage.tmpSize(uploadId, userId) };
  }),

  post('media/finish', 'user', async ({ userId, body }) => {
    const { uploadId: given, nonce, mime, size, ...target } = await body();
    const uploadId = uploadIdOf(given);
    try {
      storage.checkUpload(uploadId, Number(size) || 0, userId);
      const tags = media.groupMediaTag(userId, target);
      const meta = { nonce: asText(nonce), mime: asText(mime), ...tags };
      const storing = storage.finishUpload(newMediaId(), uploadId, meta, userId);
      return await stored(tags, copyingAhead({ storage, federation })(tags, target.homes, storing));
    } catch (error) {
      if (error instanceof AppError) storage.dropUpload(uploadId, userId);
      throw error;
    }
  }),

  deed('media/abort', 'user', async ({ userId, body }) =>
    storage.abortUpload(uploadIdOf((await body()).uploadId), userId),
  ),
];
