/** Routes for the distributed drive. Clients that can't reach its nodes go through their homeserver. */
import { MAX_CHUNK_BYTES } from '@tarvesk/network';
import { type DriveDirectory, isChunkId } from '../../drive-directory/index.ts';
import { deed, fedGet, fedPost, get, put, Reply, type Route, refuse } from '../route.ts';

const UNKNOWN = refuse(404, 'Неизвестный маршрут');

const text = (header: string | string[] | undefined): string => String(header ?? '').trim();

export const driveRoutes = ({ pointers, personal, relay, health }: DriveDirectory): Route[] => [
  deed('drive/manifest', 'user', async ({ userId, body }) => pointers.save(userId, await body())),
  get('drive/manifest', 'user', ({ userId, query }) => ({
    pointer: pointers.read(userId, query.get('slot')),
  })),

  get('drive/pin-check', 'user', async ({ userId, query }) => ({
    ok: true,
    ...(await personal.check(userId, query.get('pin'))),
  })),
  deed('drive/pin-list', 'user', async ({ userId, body }) => ({
    chunks: await personal.publish(userId, await body()),
  })),
  get('drive/pin-list', 'open', ({ query }) => ({ ok: true, ...personal.list(query) })),
  deed('drive/pin-report', 'open', async ({ query, body }) => personal.report(query, body)),

  get('drive/quota', 'user', ({ userId }) => relay.quota(userId)),
  get('drive/health', 'user', health),
  put('drive/put', 'open', async ({ req, address, bodyInTurn }) => {
    const [owner, pin] = [text(req.headers['x-drive-owner']), text(req.headers['x-drive-pin']).toLowerCase()];
    const answer = await relay.put(address, await bodyInTurn(MAX_CHUNK_BYTES), { owner, pin });
    return new Reply(200, answer, { 'content-type': 'application/json' });
  }),
  get('drive/get/*', 'open', async ({ rest, address }) => {
    if (!isChunkId(rest)) return UNKNOWN;
    const bytes = await relay.get(address, rest);
    if (!bytes) return refuse(404, 'чанк недоступен ни на одном узле');
    return new Reply(200, bytes, { 'content-type': 'application/octet-stream' });
  }),
  get('drive/have/*', 'open', async ({ rest, address }) =>
    isChunkId(rest) ? { ok: true, has: await relay.have(address, rest) } : UNKNOWN,
  ),
  deed('drive/delete', 'user', async ({ userId, body }) => {
    // If the list can't be read, no chunk is deleted.
    const { ids } = await body().catch(() => ({ ids: [] }));
    return relay.release(userId, ids);
  }),
  deed('drive/reconcile', 'user', async ({ userId, body }) => {
    const { keep } = await body().catch(() => ({ keep: undefined }));
    return relay.reconcile(userId, keep);
  }),

  fedPost('drive-manifest-mirror', async ({ fedOrigin, body }) => ({
    ok: pointers.acceptMirror(await body(), fedOrigin),
    mirrored: true,
  })),
  fedGet('drive-manifest-mirror', async (request) => {
    const text = (name: string) => request.query.get(name) ?? '';
    const copy = { user: text('user'), slot: text('slot'), token: text('token') };
    const mirror = await pointers.readMirror(copy, request);
    // The user's own homeserver has a pointer that is as new. With status 404, clients would believe that there is no
    // backup.
    if (mirror && 'knownAt' in mirror)
      return new Reply(403, { error: 'Спросите свой сервер', at: mirror.knownAt });
    return mirror ? { ok: true, ...mirror } : refuse(404, 'нет');
  }),
];
