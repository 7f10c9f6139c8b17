/** The drive's part of a node: each route reads its request and calls one method of the hub. */

import { AppError, type Fields, isFields, KIB, listOf, MIB, textOr } from '@tarvesk/basics';
import { isHex64 } from '@tarvesk/crypto/bytes';
import { MAX_CHUNK_BYTES } from '@tarvesk/network';
import { type Answer, type Part, Reply, type ServiceRequest } from '@tarvesk/service';
import { type Access, open } from '../http/request.ts';
import { MAX_GOSSIP_BYTES } from './constants.ts';
import type { DriveHub } from './hub.ts';
import { underKey } from './owners/owner-proof.ts';
import { chunkOf, isChunkId } from './types.ts';

export const DRIVE_WS_PATH = '/drive/v1';

/** The most parts of a JSON body. The longest list of chunk ids that fits into a request has fewer. */
const MAX_PARTS = 300_000;

/** The longest name of an owner. Users' names are shorter. */
const MAX_OWNER = 320;

const refusal = (status: number, reason: string): Reply => new Reply(status, { ok: false, reason });
const badRequest = (): Reply => refusal(400, 'bad-req');
const answered = (answer: { ok: boolean }): Reply => new Reply(answer.ok ? 200 : 503, answer);

const header = ({ req }: ServiceRequest, name: string): string => String(req.headers[name] ?? '');

/** The owner for whom a request speaks; undefined when the name is missing or too long. */
function ownerIn(request: ServiceRequest): string | undefined {
  const owner = header(request, 'x-drive-owner');
  return owner.length <= MAX_OWNER ? given(owner) : undefined;
}

/** The text itself, or undefined when it is missing or empty. */
const given = (value: unknown): string | undefined => textOr(value, '') || undefined;

/** The key of the homeserver that speaks for the owner. */
function keyIn(request: ServiceRequest): string | undefined {
  const key = header(request, 'x-drive-key');
  return isHex64(key) ? key : undefined;
}

/** The chunk ids in a list. Homeservers write them in lower case, and anything else is dropped. */
const chunkIds = (value: unknown): string[] => listOf(value).filter(isHex64);

/** The fields of a JSON body: none when it is empty, and undefined when it is not an object. */
async function fieldsIn(request: ServiceRequest, limit: number): Promise<Fields | undefined> {
  try {
    const value = await request.readJson(limit, MAX_PARTS);
    return isFields(value) ? value : undefined;
  } catch (error) {
    if (error instanceof AppError && error.status === 413) throw error;
    return undefined;
  }
}

export function drivePart(hub: DriveHub): Part<ServiceRequest, Access> {
  async function put(request: ServiceRequest): Promise<Answer> {
    const bytes = await request.bodyInTurn(MAX_CHUNK_BYTES);
    if (bytes.length === 0) return refusal(400, 'empty');
    const owner = ownerIn(request);
    if (!owner && header(request, 'x-drive-owner')) return badRequest();
    const chunk = chunkOf(bytes);
    const pin = given(header(request, 'x-drive-pin').trim().toLowerCase());
    const name = owner && underKey(owner, keyIn(request));
    const result = await hub.coordinate(chunk, { owner: name, pin });
    return answered({ ...result, id: chunk.id } as typeof result);
  }

  async function gossip(request: ServiceRequest): Promise<Answer> {
    const body = await fieldsIn(request, MAX_GOSSIP_BYTES);
    if (Array.isArray(body?.drives)) await hub.hearGossip(body.endpoint);
    return { endpoint: hub.publicUrl, drives: hub.ownDrives() };
  }

  async function replicate(request: ServiceRequest): Promise<Answer> {
    const body = await fieldsIn(request, MAX_CHUNK_BYTES);
    const [id, data] = [textOr(body?.id, ''), textOr(body?.data, '')];
    if (!id || !data) return badRequest();
    return answered(
      await hub.acceptReplica(id, Buffer.from(data, 'base64'), given(body?.driveId), body?.note),
    );
  }

  async function replicateBytes(request: ServiceRequest): Promise<Answer> {
    const bytes = await request.rawBody(MAX_CHUNK_BYTES);
    const id = header(request, 'x-drive-chunk');
    if (!id || bytes.length === 0) return badRequest();
    const target = given(header(request, 'x-drive-target'));
    return answered(await hub.acceptReplica(id, bytes, target, header(request, 'x-drive-note')));
  }

  async function pull(request: ServiceRequest): Promise<Answer> {
    const body = await fieldsIn(request, 64 * KIB);
    const id = textOr(body?.id, '');
    const from = listOf(body?.from);
    if (!id || from.length === 0) return badRequest();
    return answered(await hub.pullReplica(id, from, given(body?.driveId), body?.note));
  }

  async function get({ rest, firstTurn }: ServiceRequest): Promise<Answer> {
    const bytes = isChunkId(rest) ? await hub.get(rest, firstTurn) : undefined;
    if (!bytes) return refusal(404, 'not-found');
    return new Reply(200, bytes, { 'content-type': 'application/octet-stream' });
  }

  async function have({ rest }: ServiceRequest): Promise<Answer> {
    return { ok: true, has: await hub.have(rest), stored: hub.copies(rest) };
  }

  function usage(request: ServiceRequest): Answer {
    const owner = header(request, 'x-drive-owner') || (request.query.get('owner') ?? '');
    const key = keyIn(request);
    const bytes = hub.usage(owner) + (key ? hub.usage(underKey(owner, key)) : 0);
    return { ok: true, owner, bytes };
  }

  async function release(request: ServiceRequest): Promise<Answer> {
    const owner = ownerIn(request);
    const body = (await fieldsIn(request, 4 * MIB)) ?? {};
    if (!owner) return refusal(400, 'no-owner');
    const names = await hub.provenNames(owner, request.path, body, keyIn(request));
    if (names.length === 0) return refusal(403, 'bad-sig');
    return { ok: true, ...(await hub.release(names, chunkIds(body.ids))) };
  }

  async function reconcile(request: ServiceRequest): Promise<Answer> {
    const askedAt = Date.now();
    const owner = ownerIn(request);
    const body = await fieldsIn(request, 16 * MIB);
    if (!owner) return refusal(400, 'no-owner');
    if (!Array.isArray(body?.keep)) return badRequest();
    const names = await hub.provenNames(owner, request.path, body, keyIn(request));
    if (names.length === 0) return refusal(403, 'bad-sig');
    const graceSec = Number(body.graceSec) || 0;
    return hub.reconcile(names, new Set(chunkIds(body.keep)), { askedAt, graceSec });
  }

  async function deleteReplica(request: ServiceRequest): Promise<Answer> {
    const body = await fieldsIn(request, 256 * KIB);
    const id = textOr(body?.id, '');
    return id ? hub.deleteReplica(id, given(body?.driveId), body?.note) : badRequest();
  }

  const health = async (): Promise<Answer> =>
    new Reply(200, await hub.health(), { 'access-control-allow-origin': '*', 'cache-control': 'no-store' });

  function clear({ query }: ServiceRequest): Promise<Answer> {
    const graceSec = query.get('graceSec');
    return hub.gcUnclaimed(graceSec && Number.isFinite(Number(graceSec)) ? Number(graceSec) : undefined);
  }

  return {
    routes: [
      open('PUT', '/drive/put', put),
      open('POST', '/drive/gossip', gossip),
      open('POST', '/drive/replicate', replicate),
      open('POST', '/drive/replicate-bin', replicateBytes),
      open('POST', '/drive/pull', pull),
      open('GET', '/drive/get/*', get),
      open('GET', '/drive/have/*', have),
      open('GET', '/drive/health', health),
      open('GET', '/drive/stat', () => ({ ok: true, ...hub.stats() })),
      open('GET', '/drive/usage', usage),
      open('POST', '/drive/delete', release),
      open('POST', '/drive/reconcile', reconcile),
      open('POST', '/drive/delete-replica', deleteReplica),
      { method: 'POST', path: '/drive/gc', access: 'operator', handle: clear },
    ],
    upgrades: { [DRIVE_WS_PATH]: hub.upgrade },
    stop: () => hub.stop(),
    close: () => hub.close(),
  };
}
