/** Fetches media from the homeserver where they were uploaded, when somebody here asks for them. */
import type { IncomingHttpHeaders } from 'node:http';
import type { Readable } from 'node:stream';
import { AppError, errorMessage, isSuccess } from '@tarvesk/platform';
import { FEDERATION, withQuery } from '@tarvesk/wire';
import type { MediaReader, StorageManager } from '../storage/index.ts';
import type { PeerAddress } from './peer-address.ts';

/** The origin may first have to bring the file back from the drive. */
const ANSWER_MS = 120_000;
const MAX_PULLS = 100;

/** Without room for a copy here the file is only handed on, from its beginning to its end. */
export type PulledMedia =
  | { readonly reader: MediaReader; readonly stored: Promise<unknown> }
  | { readonly passing: Readable; readonly bytes: number; readonly nonce: string };

export interface MediaPull {
  /** Null when the origin has no such file or does not answer. Reading need not wait until all of it is here. */
  pullFederatedMedia(id: string, origin: string): Promise<PulledMedia | null>;
}

interface PullNeeds {
  storage: Pick<StorageManager, 'receive' | 'requireRoomAhead' | 'openBlob'>;
  peers: Pick<PeerAddress, 'open'>;
  log: (line: string) => void;
}

type Opening = () => Promise<PulledMedia | null>;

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
  const pulls = new Map<string, Promise<Opening>>();

  function hasRoomFor(bytes: number): boolean {
    try {
      storage.requireRoomAhead(bytes);
      return true;
    } catch {
      return false;
    }
  }

  async function pull(id: string, origin: string, ended: () => void): Promise<Opening> {
    const path = withQuery(`${FEDERATION}media`, { id });
    const { status, headers, body } = await peers.open(origin, { path, timeoutMs: ANSWER_MS });
    const length = Number(headers['content-length'] ?? Number.NaN);
    const tags = tagsOf(headers);
    if (!isSuccess(status)) {
      body.destroy();
      ended();
      return async () => null;
    }
    if (!hasRoomFor(length || 0)) {
      ended();
      let taken = false;
      return async () => {
        if (taken) return pullFederatedMedia(id, origin);
        taken = true;
        return { passing: body, bytes: length, nonce: tags.nonce };
      };
    }
    const announced = length >= 0 && { length };
    const incoming = await storage.receive(id, body, { ...tags, ...announced }).catch((error: unknown) => {
      body.destroy();
      throw error;
    });
    const stored = incoming.stored.finally(ended);
    stored.catch((error) => log(`[federation] ⚠ медиа с ${origin}: ${errorMessage(error)}`));
    return async () => {
      if (length >= 0) return { reader: await incoming.open(), stored };
      await stored;
      const reader = await storage.openBlob(id);
      return reader && { reader, stored };
    };
  }

  async function pullFederatedMedia(id: string, origin: string): Promise<PulledMedia | null> {
    const key = `${origin} ${id}`;
    let running = pulls.get(key);
    if (!running) {
      if (pulls.size >= MAX_PULLS) {
        throw new AppError('Слишком много файлов загружается с других серверов', { status: 503 });
      }
      const ended = () => pulls.delete(key);
      running = pull(id, origin, ended);
      pulls.set(key, running);
      running.catch(ended);
    }
    try {
      return await (await running)();
    } catch {
      return null;
    }
  }

  return { pullFederatedMedia };
}
