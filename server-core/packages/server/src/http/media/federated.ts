/**
 * Routes for files between homeservers: some are sent ahead to this one, others are fetched from it. Everybody who
 * knows a file's id may fetch it.
 */
import { networkOf } from '@tarvesk/basics/address-block';
import { foreignId } from '../../storage/index.ts';
import { fedGet, fedPost, type RouteRequest, type Routes, refuse, WRITTEN } from '../route.ts';
import { byteRange } from './byte-range.ts';
import { piecesOf } from './chunks.ts';
import { headerText, sendPieces } from './read.ts';
import { sourceOf } from './source.ts';
import { refusedAsFull } from './upload.ts';

const MAX_PIECE = 4 * 1024 * 1024;

export const federatedMediaRoutes: Routes = (services) => {
  const { storage, media, federation } = services;

  /** A route for one step in which another homeserver copies a file to this one. */
  const step = (name: string, take: (id: string, from: string, request: RouteRequest) => Promise<object>) =>
    fedPost(name, async (request) => {
      const id = request.query.get('id');
      if (!id) return refuse(400, 'нужен id');
      return refusedAsFull(take(id, request.fedOrigin ?? '', request));
    });

  return [
    fedGet('media-has', ({ query }) => ({ has: storage.has(query.get('id') ?? '') })),

    fedGet('media-proof', ({ query }) => {
      const proof = federation.mediaProof(query.get('id') ?? '', query.get('for') ?? '');
      return proof ? { proof } : refuse(404, 'нет медиа');
    }),

    fedGet('media', async ({ query, address, req, res }) => {
      const id = query.get('id') ?? '';
      const file = await media.open(id, networkOf(address));
      const meta = storage.metaOf(id);
      if (!file || !meta) return refuse(404, 'нет медиа');
      const source = sourceOf(file);
      const asker = query.get('for') ?? '';
      const [{ room, dm, msg } = {}] = media.chatsFor(id, asker) ?? [];
      const days = media.groupDaysFor(meta);
      const headers = {
        'content-type': 'application/octet-stream',
        'content-length': source.bytes,
        'x-nonce': headerText(source.nonce),
        ...(days && { 'x-drive-days': days, ...(room && { 'x-room': room }) }),
        ...(dm && { 'x-dm': dm.join(' ') }),
        ...(asker && msg && { 'x-msg': headerText(msg) }),
      };
      const { bytes } = source;
      const range = byteRange(req.headers.range, bytes);
      try {
        if (range && range !== 'unsatisfiable') {
          const { start, end } = range;
          const part = {
            'content-length': end + 1 - start,
            'content-range': `bytes ${start}-${end}/${bytes}`,
          };
          res.writeHead(206, { ...headers, ...part });
          await sendPieces(res, source.pieces(start, end));
        } else {
          res.writeHead(200, headers);
          await sendPieces(res, federation.signing({ id, asker, bytes, headers }, source.pieces()));
        }
        return WRITTEN;
      } finally {
        await source.close();
      }
    }),

    step('media-recv', async (id, from, { req }) => {
      const key = foreignId(id, from);
      if (storage.has(key)) {
        req.resume();
        return { ok: true, already: true };
      }
      await storage.putStream(key, req, { nonce: String(req.headers['x-nonce'] ?? ''), origin: from });
      return { ok: true };
    }),

    step('media-recv-init', async (id, from, { query }) => {
      const already = federation.startCopy(from, id, Number(query.get('total')) || 0);
      return { ok: true, ...(already && { already }) };
    }),

    step('media-recv-chunk', async (id, from, { req }) => {
      const total = req.headers['x-total'];
      const announced = total === undefined ? null : Number(total) || 0;
      const { received } = await federation.appendCopy(from, id, piecesOf(req, MAX_PIECE), announced);
      return { ok: true, received };
    }),

    step('media-recv-fin', async (id, from, { query }) => {
      const told = (name: string): string | null => query.get(name);
      await federation.finishCopy(from, id, {
        ...{ nonce: told('nonce') ?? '', sha256: told('sha256') },
        ...{ rdd: told('rdd'), room: told('room'), dm: told('dm'), msg: told('msg'), also: told('also') },
      });
      return { ok: true };
    }),
  ];
};
