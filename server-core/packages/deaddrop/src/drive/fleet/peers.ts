/** Requests to the drive hubs of other nodes: bounded, and only to addresses that this node may reach. */
import { BlockList, isIP } from 'node:net';
import { AppError, BoundedMap, type Fields } from '@tarvesk/basics';
import { MAX_CHUNK_BYTES, webEndpoint } from '@tarvesk/network';
import {
  createHostLookup,
  createHttpClient,
  createPeerClient,
  fieldsIn,
  type HttpClient,
  type HttpReply,
  isSuccess,
  jsonPost,
  type PeerClientOptions,
  type PeerRequest,
} from '@tarvesk/platform';
import { MAX_GOSSIP_ANSWER, type Timing } from '../constants.ts';
import { type Chunk, checkedChunk, isDriveId } from '../types.ts';

const REPLY_BYTES = 64 * 1024;
const MARKS_KEPT_MS = 60 * 60 * 1000;
const MAX_MARKS = 10_000;

/**
 * `no-route` means that the node's release is too old to fetch a chunk by itself. The bytes must be sent to the node.
 */
export type PullOutcome = { ok: boolean; bytes: number; driveId: string } | 'no-route';

export type DrivePeers = ReturnType<typeof createDrivePeers>;

const linkLocal = new BlockList();
linkLocal.addSubnet('169.254.0.0', 16, 'ipv4');
linkLocal.addSubnet('fe80::', 10, 'ipv6');
const isLinkLocal = (ip: string): boolean => linkLocal.check(ip, isIP(ip) === 6 ? 'ipv6' : 'ipv4');

/** An HTTP client that never asks link-local addresses: they lead to services of the hosting company, not to nodes. */
function withoutLinkLocal(): HttpClient {
  const lookup = createHostLookup();
  return createHttpClient({
    async lookup(host) {
      const addresses = await lookup(host);
      if (addresses.some(({ address }) => isLinkLocal(address)))
        throw new AppError('Недопустимый адрес узла', { code: 'PRIVATE_ADDRESS' });
      return addresses;
    },
  });
}

/** Addresses from the operator's settings. They decide whether this node may send requests to private addresses. */
export type Reach = Pick<PeerClientOptions, 'named' | 'ownUrl'>;

export function createDrivePeers({
  reach,
  timing,
  isAt,
}: {
  reach: Reach;
  timing: Timing;
  /** Whether the node at this address has said that the drive is connected to it. */
  isAt: (driveId: string, endpoint: string) => boolean;
}) {
  const http = withoutLinkLocal();
  const client = createPeerClient({ http, hangsMs: timing.SILENT_MS, ...reach });
  /**
   * Addresses and paths that older nodes have answered with 404. They are tried again after an hour: the node may have
   * been updated.
   */
  const lacking = new BoundedMap<string, true>({ max: MAX_MARKS, ttlMs: MARKS_KEPT_MS });

  /**
   * The id of the drive that has stored a copy. The asked node may use another of its drives, and names it. Any other
   * id in its answer is ignored.
   */
  const takerOf = (named: unknown, asked: string, endpoint: string): string =>
    isDriveId(named) && isAt(named.toLowerCase(), endpoint) ? named.toLowerCase() : asked;

  /** Sends a request to another node. Undefined when the node can't be reached or doesn't answer in time. */
  async function ask(
    endpoint: string,
    path: string,
    options: Partial<PeerRequest> = {},
  ): Promise<HttpReply | undefined> {
    const base = webEndpoint(endpoint);
    const host = base && new URL(base).hostname.replace(/^\[|\]$/g, '');
    if (!base || !host || (isIP(host) && isLinkLocal(host))) return undefined;
    const bounds = { timeoutMs: timing.REQ_TIMEOUT, maxBytes: REPLY_BYTES };
    return client.ask({ endpoint: base, path, ...bounds, ...options }).catch(() => undefined);
  }

  const post = (endpoint: string, path: string, body: Fields, options = {}) =>
    ask(endpoint, path, { ...jsonPost(body), ...options });

  async function ifKnown(
    endpoint: string,
    path: string,
    options: Partial<PeerRequest>,
  ): Promise<HttpReply | 'no-route' | undefined> {
    const name = endpoint + path;
    const reply = lacking.has(name) ? undefined : await ask(endpoint, path, options);
    if (reply?.status === 404) lacking.set(name, true);
    return lacking.has(name) ? 'no-route' : reply;
  }

  /** Sends a copy to another node. Returns the drive that took it. */
  async function replicate(endpoint: string, chunk: Chunk, driveId: string, note: string) {
    const { id, bytes } = chunk;
    const headers = {
      'content-type': 'application/octet-stream',
      'x-drive-chunk': id,
      'x-drive-target': driveId,
      ...(note && { 'x-drive-note': note }),
    };
    let reply = await ifKnown(endpoint, '/drive/replicate-bin', { method: 'POST', headers, body: bytes });
    if (reply === 'no-route') {
      const data = bytes.toString('base64');
      reply = await post(endpoint, '/drive/replicate', { id, data, driveId, ...(note && { note }) });
    }
    const { ok, driveId: taken } = fieldsIn(reply);
    return ok === true ? takerOf(taken, driveId, endpoint) : undefined;
  }

  return {
    replicate,

    /**
     * Asks a node for its drives. `message` tells it the drives of this one. Undefined when the node doesn't answer.
     */
    async gossip(endpoint: string, message: Fields): Promise<unknown[] | undefined> {
      const options = { timeoutMs: timing.GOSSIP_TIMEOUT, maxBytes: MAX_GOSSIP_ANSWER };
      const { drives } = fieldsIn(await post(endpoint, '/drive/gossip', message, options));
      return Array.isArray(drives) ? drives : undefined;
    },

    async pull(
      endpoint: string,
      chunkId: string,
      from: string[],
      driveId: string,
      note: string,
    ): Promise<PullOutcome> {
      const command = jsonPost({ id: chunkId, from, driveId, ...(note && { note }) });
      const reply = await ifKnown(endpoint, '/drive/pull', { ...command, timeoutMs: timing.PULL_TIMEOUT });
      if (reply === 'no-route') return reply;
      const { ok, bytes, driveId: taken } = fieldsIn(reply);
      return { ok: ok === true, bytes: Number(bytes) || 0, driveId: takerOf(taken, driveId, endpoint) };
    },

    async get(endpoint: string, chunkId: string): Promise<Chunk | undefined> {
      const reply = await ask(endpoint, `/drive/get/${chunkId}`, { maxBytes: MAX_CHUNK_BYTES });
      return reply && isSuccess(reply.status) ? checkedChunk(chunkId, reply.body) : undefined;
    },

    /** Whether a node has the chunk; undefined when it doesn't know or didn't answer. */
    async has(endpoint: string, chunkId: string): Promise<boolean | undefined> {
      const { has } = fieldsIn(await ask(endpoint, `/drive/have/${chunkId}`));
      return typeof has === 'boolean' ? has : undefined;
    },

    /** Has another node delete a copy. False when the copy may still be there: the node or its drive did not answer. */
    async deleteReplica(endpoint: string, chunkId: string, driveId: string, note: string): Promise<boolean> {
      const command = { id: chunkId, driveId, ...(note && { note }) };
      const reply = client.isSilent(endpoint)
        ? undefined
        : await post(endpoint, '/drive/delete-replica', command);
      return reply !== undefined && reply.status < 500 && fieldsIn(reply).reason !== 'away';
    },

    isSilent: client.isSilent,
    close: () => http.close(),
  };
}
