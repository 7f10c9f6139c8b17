/** Fetches media from the homeserver where they were uploaded, when somebody here asks for them. */
import type { IncomingHttpHeaders } from 'node:http';
import { AppError, errorMessage } from '@tarvesk/basics';
import { isSuccess } from '@tarvesk/platform';
import { FEDERATION, homeOf, withQuery } from '@tarvesk/wire';
import { foreignId, type Incoming, type MediaReader, type StorageManager } from '../storage/index.ts';
import { createFetchPlaces } from './fetch-places.ts';
import type { MediaProof } from './media-proof.ts';
import type { PeerAddress } from './peer-address.ts';

/** The origin may first have to bring the file back from the drive. */
const ANSWER_MS = 120_000;

/** Without room for a copy here the file is only handed on, from its beginning to its end. */
export type PulledMedia =
  | { readonly reader: MediaReader }
  | {
      readonly passing: AsyncIterable<Buffer>;
      readonly bytes: number;
      readonly nonce: string;
      close(): unknown;
    };

interface PullNeeds {
  storage: Pick<StorageManager, 'receive' | 'requireRoomAhead'>;
  peers: Pick<PeerAddress, 'open'>;
  asSent: MediaProof['asSent'];
  log: (line: string) => void;
}

/** A file on its way here has many readers, but comes once. */
interface Pull {
  /** Null when the origin has no such file, undefined when there is no room for it here. */
  readonly incoming: Promise<Incoming | null | undefined>;
  readers: number;
}

const GONE = new Set([404, 410]);

function tagsOf(headers: IncomingHttpHeaders) {
  const text = (name: string): string => String(headers[name] ?? '');
  return {
    nonce: text('x-nonce'),
    rdd: text('x-drive-days'),
    room: text('x-room'),
    dm: text('x-dm').split(' ').filter(Boolean),
    msg: text('x-msg'),
  };
}

export function createMediaPull({ storage, peers, asSent, log }: PullNeeds) {
  const places = createFetchPlaces();
  const pulls = new Map<string, Pull>();

  /** The origin's file, which keeps a place until its body is closed. */
  async function ask(id: string, origin: string, userId: string, isRead: () => boolean) {
    const ending = new AbortController();
    let received: number | undefined;
    const giveBack = places.take({
      userId,
      origin,
      isRead,
      bytes: () => received,
      end: (reason) => ending.abort(reason),
    });
    try {
      const path = withQuery(`${FEDERATION}media`, { id, for: homeOf(userId) });
      const reply = await peers.open(origin, { path, timeoutMs: ANSWER_MS, signal: ending.signal });
      const { status, headers, body } = reply;
      body.once('close', giveBack);
      if (!isSuccess(status)) {
        body.destroy();
        if (GONE.has(status)) return null;
        throw new AppError(`медиа ${status}`);
      }
      received = 0;
      const length = headers['content-length'];
      return {
        body,
        headers,
        length: length === undefined ? undefined : Number(length),
        async *pieces(): AsyncGenerator<Buffer> {
          for await (const piece of body) {
            received += piece.length;
            yield piece;
          }
        },
      };
    } catch (error) {
      giveBack();
      throw error;
    }
  }

  async function receive(id: string, origin: string, userId: string, isRead: () => boolean) {
    const reply = await ask(id, origin, userId, isRead);
    if (!reply) return null;
    const { body, length, headers } = reply;
    const key = foreignId(id, origin);
    try {
      storage.requireRoomAhead(key, length ?? 0);
    } catch {
      body.destroy();
      return undefined;
    }
    try {
      return await storage.receive(
        key,
        asSent(origin, { id, asker: homeOf(userId), headers }, reply.pieces()),
        {
          ...tagsOf(headers),
          origin,
          ...(length !== undefined && { length }),
          keepsStored: true,
        },
      );
    } catch (error) {
      body.destroy();
      throw error;
    }
  }

  function pullOnce(id: string, origin: string, userId: string): Pull {
    const key = foreignId(id, origin);
    const running = pulls.get(key);
    if (running) return running;
    const pull: Pull = { readers: 0, incoming: receive(id, origin, userId, () => pull.readers > 0) };
    pulls.set(key, pull);
    void pull.incoming
      .then((file) => file?.stored)
      .catch((error) => log(`[federation] ⚠ медиа с ${origin}: ${errorMessage(error)}`))
      .finally(() => pulls.delete(key));
    return pull;
  }

  async function readerOf(pull: Pull): Promise<MediaReader | null | undefined> {
    pull.readers++;
    const reader = await pull.incoming
      .then((incoming) => incoming?.open() ?? (incoming as null | undefined))
      .catch((error) => {
        pull.readers--;
        throw error;
      });
    const close = async () => {
      pull.readers--;
      await reader?.close();
    };
    return reader && { ...reader, close };
  }

  async function passOn(id: string, origin: string, userId: string): Promise<PulledMedia | null> {
    const reply = await ask(id, origin, userId, () => true);
    if (!reply) return null;
    const { body, length, headers } = reply;
    const close = (): unknown => body.destroy();
    if (length !== undefined)
      return { passing: reply.pieces(), bytes: length, nonce: tagsOf(headers).nonce, close };
    close();
    throw new AppError('длина файла неизвестна');
  }

  return {
    /**
     * Null when the origin has no such file; fails when it doesn't say so. Reading need not wait until all of it is here.
     */
    async pullFederatedMedia(id: string, origin: string, userId: string): Promise<PulledMedia | null> {
      try {
        const reader = await readerOf(pullOnce(id, origin, userId));
        if (reader) return { reader };
        return reader === null ? null : await passOn(id, origin, userId);
      } catch (cause) {
        const text = `Файл сейчас нельзя получить с сервера ${origin}: ${errorMessage(cause)}`;
        throw new AppError(text, { status: 503, cause });
      }
    },
  };
}
