/** Moves chunks over a list of addresses: nodes of the drive, and homeservers that pass requests on to them. */
import { AppError, firstOf } from '@tarvesk/basics';
import { isHex64 } from '@tarvesk/crypto/bytes';
import { chunkIdOf, MAX_CHUNK_BYTES } from '@tarvesk/network';
import { type Fields, nonEmpty } from '@tarvesk/wire';
import { readBody, readJson, within } from '../client/net/body.ts';
import { withoutSlashes } from '../util/addresses.ts';
import { attempt } from '../util/attempt.ts';
import { timeoutSignal } from '../util/timeout-signal.ts';
import { after } from '../util/timers.ts';
import type { GetChunk, PutChunk } from './backup.ts';
import { SilentBases } from './silent-bases.ts';

export { SilentBases } from './silent-bases.ts';

/** After this silence a read also asks the next address, and an upload checks whether this one is alive. */
const PATIENCE_MS = 3000;
const ANSWER_MS = 30_000;
const HAVE_MS = 6000;
const KNOCK_MS = 10_000;
/** Bytes per second of the slowest link on which uploads succeed. */
const SLOWEST = 8192;
/** The time that a chunk of usual length takes on the slowest link. */
const SLOWEST_MS = 300_000;
const MAX_REPLY = 64 * 1024;

export type ChunkFetch = (url: string, options?: RequestInit) => Promise<Response>;

/** A node's answer to a chunk that it was given. */
export interface PutStat extends Fields {
  /** `stored` counts the lasting copies, `placed` those of them on the network's drives, whose ids are in `workers`. */
  readonly stored?: unknown;
  readonly placed?: unknown;
  readonly workers?: unknown;
  /** Whether the user's personal drive has its copy. */
  readonly pinned?: unknown;
}

export interface TransportOptions {
  /** The account whose chunks these are. */
  readonly owner?: string;
  /** The personal drive, or its node, that must keep a copy. */
  readonly pin?: string;
  readonly onStat?: (stat: PutStat) => unknown;
  /** Addresses that have not answered lately. All transports of a program share them. */
  readonly silent?: SilentBases;
  readonly log?: (line: string) => unknown;
}

export interface ChunkTransport {
  readonly putChunk: PutChunk;
  readonly getChunk: GetChunk;
  /** Whether the distributed drive has the chunk. Null: no address has answered. */
  haveChunk(id: string): Promise<boolean | null>;
}

const dismiss = (response: Response): void => void response.body?.cancel().catch(() => {});

/** Reads a chunk, and gives up on a node that sends only a byte now and then. */
function readChunk(response: Response): Promise<Uint8Array> {
  const began = Date.now();
  let received = 0;
  return readBody(response, {
    ...{ stallMs: ANSWER_MS, limit: MAX_CHUNK_BYTES },
    onBytes(count) {
      received += count;
    },
    check() {
      if (Date.now() - began > ANSWER_MS + (1000 * received) / SLOWEST)
        throw new AppError('слишком медленно', { code: 'timeout' });
    },
  });
}

/** Stores and fetches chunks. Never throws: null stands for a chunk that no address took or gave. */
export function chunkTransport(
  bases: readonly unknown[],
  fetchImpl: ChunkFetch,
  { owner, pin, onStat, silent = new SilentBases(), log }: TransportOptions = {},
): ChunkTransport {
  const all = withoutSlashes(bases);

  async function isAlive(base: string): Promise<boolean> {
    try {
      // Any answer shows that the address is alive, even an error.
      dismiss(await fetchImpl(`${base}/drive/health`, { signal: timeoutSignal(KNOCK_MS) }));
      return true;
    } catch {
      return false;
    }
  }

  async function putAt(base: string, ciphertext: Uint8Array, hasNext: boolean): Promise<Fields> {
    const abort = new AbortController();
    let isOver = false;
    const giveUp = (): void => {
      if (isOver) return;
      silent.add(base);
      abort.abort();
    };
    const limitMs = ANSWER_MS + (1000 * ciphertext.length) / SLOWEST;
    const limit = after(limitMs, giveUp);
    // A slow link and a dead node look alike. So the address is asked whether it is alive, as sending the chunk a
    // second time would make a slow link slower.
    const doubt = after(PATIENCE_MS, async () => {
      if (hasNext && !(await isAlive(base))) giveUp();
    });
    try {
      const headers = {
        'content-type': 'application/octet-stream',
        ...(owner && { 'x-drive-owner': owner }),
        ...(pin && { 'x-drive-pin': pin }),
      };
      const body = new Uint8Array(ciphertext);
      const options = { method: 'PUT', headers, body, signal: abort.signal };
      const response = await fetchImpl(`${base}/drive/put`, options);
      if (response.ok) {
        return await within(readJson(response, ANSWER_MS, MAX_REPLY), ANSWER_MS).catch((error: unknown) => {
          giveUp();
          throw error;
        });
      }
      dismiss(response);
      return {};
    } finally {
      isOver = true;
      doubt.stop();
      limit.stop();
    }
  }

  /** The first answer of several addresses about a chunk. Silent addresses are asked last for a while. */
  async function firstAnswer<T>(
    from: readonly string[],
    limitMs: number,
    path: string,
    read: (response: Response, base: string) => T | undefined | Promise<T | undefined>,
  ): Promise<T | undefined> {
    const waiting = new Map<string, { since: number; abort: AbortController }>();
    const answer = await firstOf(from, PATIENCE_MS, async (base) => {
      const abort = new AbortController();
      waiting.set(base, { since: Date.now(), abort });
      const limit = after(limitMs, () => {
        silent.add(base);
        abort.abort();
      });
      try {
        return await read(await fetchImpl(base + path, { signal: abort.signal }), base);
      } finally {
        limit.stop();
        waiting.delete(base);
      }
    });
    for (const [base, { since, abort }] of waiting) {
      if (Date.now() - since >= PATIENCE_MS) silent.add(base);
      abort.abort();
    }
    return answer;
  }

  return {
    async putChunk(ciphertext) {
      const id = chunkIdOf(ciphertext);
      const order = silent.inOrder(all);
      for (const [index, base] of order.entries()) {
        const stat = await putAt(base, ciphertext, index < order.length - 1).catch((): Fields => ({}));
        const given = nonEmpty(stat.id);
        if (stat.ok !== true || !given) continue;
        if (given !== id) {
          log?.(`[drive] ${base}: чанк записан под чужим id`);
          // The node has got other bytes: the chunk was damaged on its way, and could never be opened.
          if (isHex64(given)) continue;
        }
        void attempt(() => onStat?.(stat));
        return given;
      }
      return null;
    },

    async getChunk(id) {
      const path = `/drive/get/${encodeURIComponent(id)}`;
      const began = Date.now();
      let left = silent.inOrder(all);
      let other: Uint8Array | null = null;
      while (left.length > 0) {
        const refused = new Set<string>();
        const askedAt = Date.now();
        const found = await firstAnswer(left, ANSWER_MS, path, (response, base) => {
          if (response.ok) return { response, base };
          refused.add(base);
          dismiss(response);
          return undefined;
        });
        left = left.filter((base) => base !== found?.base && !refused.has(base));
        if (!found) {
          // A homeserver that is alive may still be fetching the chunk over a slow line. So it is asked again.
          const now = Date.now();
          if (now - askedAt < PATIENCE_MS || now - began > SLOWEST_MS) break;
          const alive = await Promise.all(left.map(isAlive));
          left = left.filter((_, index) => alive[index]);
          continue;
        }
        const bytes = await readChunk(found.response).catch(() => null);
        if (bytes && chunkIdOf(bytes) === id) return bytes;
        if (bytes) other ??= bytes;
        else silent.add(found.base);
      }
      return other;
    },

    async haveChunk(id) {
      let verdict: false | null = null;
      const path = `/drive/have/${encodeURIComponent(id)}`;
      const has = await firstAnswer(silent.inOrder(all), HAVE_MS, path, async (response) => {
        if (!response.ok) return dismiss(response) as undefined;
        const reply = await readJson(response, HAVE_MS, MAX_REPLY);
        if (typeof reply.has !== 'boolean') return undefined;
        if (!reply.has) verdict = false;
        return reply.has || undefined;
      });
      return has ?? verdict;
    },
  };
}
