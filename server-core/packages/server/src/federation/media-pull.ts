/** Fetches media from the homeserver where they were uploaded, when somebody here asks for them. */
import type { IncomingHttpHeaders } from 'node:http';
import type { Readable } from 'node:stream';
import { AppError, errorMessage, isSuccess } from '@tarvesk/platform';
import { FEDERATION, withQuery } from '@tarvesk/wire';
import type { Incoming, MediaReader, StorageManager } from '../storage/index.ts';
import type { PeerAddress } from './peer-address.ts';

/** The origin may first have to bring the file back from the drive. */
const ANSWER_MS = 120_000;
const MAX_PULLS = 200;
/** A server that sends next to nothing keeps a file coming for days, and one user may ask it for many. */
const MAX_PULLS_OF_USER = 20;

/** Without room for a copy here the file is only handed on, from its beginning to its end. */
export type PulledMedia =
  | { readonly reader: MediaReader }
  | { readonly passing: Readable; readonly bytes: number; readonly nonce: string };

export interface MediaPull {
  /** Null when the origin has no such file or does not answer. Reading need not wait until all of it is here. */
  pullFederatedMedia(id: string, origin: string, userId: string): Promise<PulledMedia | null>;
}

interface PullNeeds {
  storage: Pick<StorageManager, 'receive' | 'requireRoomAhead'>;
  peers: Pick<PeerAddress, 'open'>;
  log: (line: string) => void;
}

function tagsOf(headers: IncomingHttpHeaders) {
  const text = (name: string): string => String(headers[name] ?? '');
  return {
    nonce: text('x-nonce'),
    rdd: text('x-drive-days'),
    room: text('x-room'),
    dm: text('x-dm').split(' ').filter(Boolean),
  };
}

export function createMediaPull({ storage, peers, log }: PullNeeds): MediaPull {
  /** A file on its way here has many readers, but comes once. Undefined for one that finds no room. */
  const pulls = new Map<string, { userId: string; incoming: Promise<Incoming | null | undefined> }>();

  async function ask(id: string, origin: string) {
    const path = withQuery(`${FEDERATION}media`, { id });
    const { status, headers, body } = await peers.open(origin, { path, timeoutMs: ANSWER_MS });
    if (!isSuccess(status)) {
      body.destroy();
      return null;
    }
    const length = headers['content-length'];
    return { body, tags: tagsOf(headers), ...(length !== undefined && { length: Number(length) }) };
  }

  async function receive(id: string, origin: string): Promise<Incoming | null | undefined> {
    const reply = await ask(id, origin);
    if (!reply) return null;
    const { body, length, tags } = reply;
    try {
      storage.requireRoomAhead(length ?? 0);
    } catch {
      body.destroy();
      return undefined;
    }
    try {
      return await storage.receive(id, body, {
        ...tags,
        ...(length !== undefined && { length }),
        keepsStored: true,
      });
    } catch (error) {
      body.destroy();
      throw error;
    }
  }

  function pullOnce(id: string, origin: string, userId: string): Promise<Incoming | null | undefined> {
    const key = `${origin} ${id}`;
    const running = pulls.get(key);
    if (running) return running.incoming;
    const own = [...pulls.values()].filter((pull) => pull.userId === userId);
    if (pulls.size >= MAX_PULLS || own.length >= MAX_PULLS_OF_USER) {
      throw new AppError('Слишком много файлов загружается с других серверов', { status: 503 });
    }
    const incoming = receive(id, origin);
    pulls.set(key, { userId, incoming });
    void incoming
      .then((file) => file?.stored)
      .catch((error) => log(`[federation] ⚠ медиа с ${origin}: ${errorMessage(error)}`))
      .finally(() => pulls.delete(key));
    return incoming;
  }

  return {
    async pullFederatedMedia(id, origin, userId) {
      const pull = pullOnce(id, origin, userId);
      try {
        const incoming = await pull;
        if (incoming) return { reader: await incoming.open() };
        const reply = incoming === undefined ? await ask(id, origin) : null;
        if (reply?.length === undefined) return null;
        return { passing: reply.body, bytes: reply.length, nonce: reply.tags.nonce };
      } catch {
        return null;
      }
    },
  };
}
