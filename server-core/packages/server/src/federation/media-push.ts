/** Copies files ahead to the homeservers of their recipients, where they load at local speed. */
import { createHash, type Hash } from 'node:crypto';
import { AppError, errorMessage, joinedByName } from '@tarvesk/basics';
import { isSuccess } from '@tarvesk/platform';
import { FEDERATION, type Fields, fieldsOf, withQuery } from '@tarvesk/wire';
import type { Rules } from '../rules.ts';
import type { MediaAccess, MediaReader, StorageManager } from '../storage/index.ts';
import type { MediaItem, Store } from '../store/index.ts';
import type { PeerAddress } from './peer-address.ts';
import type { Signing } from './signing.ts';
import type { WaitingList } from './waiting-list.ts';

/**
 * A photo is sent in small pieces, so that its progress can be seen. A film is sent in large ones, as each waits for
 * an answer.
 */
const PIECE = 64 * 1024;
const FILM_PIECE = 1024 * 1024;
const FILM = 8 * 1024 * 1024;
const STEP_MS = 120_000;
const FORGET_MS = 60_000;
/** How many files are copied at once. Others wait in the outbox. */
const MAX_PUSHES = 50;
const RETRY_MS = { first: 20_000, longest: 3_600_000 };

export interface PushProgress {
  sent: number;
  total: number;
  done: boolean;
  /** Whether the copy has succeeded. Set once the copy is done. */
  ok?: boolean;
}

/**
 * The result of a copy. `gone`: the file was deleted, or it belongs to no chat any more for which the other homeserver
 * needs it.
 */
type PushResult = 'sent' | 'gone' | 'failed';
interface Recipient {
  readonly target: string;
  /** The user whose domain signs the requests. Without a user, the server's first domain signs. */
  readonly as: string | undefined;
}

type OnProgress = (sent: number) => void;

interface PushNeeds {
  storage: Pick<StorageManager, 'has' | 'metaOf'>;
  media: Pick<MediaAccess, 'open' | 'groupDaysFor' | 'chatsFor'>;
  peers: Pick<PeerAddress, 'exchange' | 'isFound'>;
  signFedHeader: Signing['signFedHeader'];
  rules: Pick<Rules, 'domain' | 'isOurDomain' | 'isLocal'>;
  store: Pick<Store, 'hasOutbox'>;
  list: Pick<WaitingList, 'add' | 'tried'>;
  now: () => number;
  log: (line: string) => void;
}

export function createMediaPush(needs: PushNeeds) {
  const { storage, media, peers, signFedHeader, rules, store, list, now, log } = needs;
  /**
   * The running copies, by homeserver and file. If one file were copied twice at once, the pieces would mix at their
   * receiver.
   */
  const pushes = new Map<string, Promise<PushResult>>();
  const progress = new Map<string, PushProgress>();
  const retryOnce = joinedByName<void>();
  /** When each waiting copy was last tried, by the id of its item in the outbox. */
  const triedAt = new Map<string, number>();

  const report = (target: string, error: unknown): void =>
    log(`[federation] ⚠ медиа → ${target}: ${errorMessage(error)}`);

  async function step(
    { target, as }: Recipient,
    name: 'init' | 'chunk' | 'fin',
    query: Record<string, string | number>,
    piece: Uint8Array = Buffer.alloc(0),
    headers: Record<string, string> = {},
  ): Promise<Fields> {
    const path = withQuery(`${FEDERATION}media-recv-${name}`, query);
    const { status, data } = await peers.exchange(target, {
      method: 'POST',
      path,
      headers: {
        ...headers,
        'x-tarvesk-origin': rules.domain,
        'x-tarvesk-fed': signFedHeader(target, path, as),
      },
      body: piece,
      timeoutMs: STEP_MS,
    });
    if (!isSuccess(status)) throw new AppError(`${name} ${status}`, { status });
    return fieldsOf(data);
  }

  /** Sends the file in pieces. False when the file was deleted during that. */
  async function sendPieces(
    target: Recipient,
    id: string,
    blob: MediaReader,
    sum: Hash,
    onProgress: OnProgress,
  ): Promise<boolean> {
    const total = blob.bytes;
    const buffer = Buffer.allocUnsafeSlow(total > FILM ? FILM_PIECE : PIECE);
    const headers = { 'content-type': 'application/octet-stream', 'x-total': String(total) };
    for (let sent = 0; sent < total; ) {
      const length = await blob.read(buffer, sent);
      if (!storage.has(id)) return false;
      const piece = buffer.subarray(0, length);
      sum.update(piece);
      await step(target, 'chunk', { id }, piece, headers);
      sent += length;
      onProgress(sent);
    }
    return true;
  }

  /**
   * Sends the file unless the other homeserver has it already. Returns the hash of the bytes sent, or null when the
   * file was deleted during that.
   */
  async function sendFile(target: Recipient, id: string, blob: MediaReader, onProgress: OnProgress) {
    const sum = createHash('sha256');
    const { already } = await step(target, 'init', { id, total: blob.bytes });
    const isThere = already || (await sendPieces(target, id, blob, sum, onProgress));
    return isThere ? sum.digest('hex') : null;
  }

  /**
   * Tells the other homeserver to which chats the file belongs. Users may send the file to another chat during that, so
   * this is repeated until all chats are told.
   */
  async function finish(target: Recipient, id: string, sha256: string): Promise<PushResult> {
    for (let told = ''; ; ) {
      const meta = storage.metaOf(id);
      if (!meta) return 'gone';
      const chats = media.chatsFor(id, target.target);
      if (!chats) return 'gone';
      if (told === JSON.stringify(chats)) return 'sent';
      told = JSON.stringify(chats);
      const [{ room, dm, msg } = {}, ...also] = chats;
      const rdd = media.groupDaysFor(meta);
      await step(target, 'fin', {
        id,
        nonce: meta.nonce,
        sha256,
        ...(rdd && { rdd, ...(room && { room }) }),
        ...(dm && { dm: dm.join(' ') }),
        ...(msg && { msg }),
        ...(also.length > 0 && { also: JSON.stringify(also) }),
      });
    }
  }

  async function transfer(domain: string, id: string, onProgress: OnProgress): Promise<PushResult> {
    // The homeserver is looked for before the file is opened. Users can name any number of homeservers that don't
    // exist, and each copy would hold a file open.
    if (!(await peers.isFound(domain))) throw new AppError('сервер не найден');
    const chats = media.chatsFor(id, domain);
    const blob = chats && (await media.open(id));
    if (!blob) return 'gone';
    // The recipient asks for the file by the domain of the user who has sent it, so that domain has to sign.
    const users = chats.flatMap(({ dm }) => dm ?? []);
    const target = { target: domain, as: users.find(rules.isLocal) };
    try {
      const sha256 = await sendFile(target, id, blob, onProgress).finally(() => blob.close());
      return sha256 === null ? 'gone' : await finish(target, id, sha256);
    } catch (error) {
      // The other homeserver says that the file was deleted there, and maybe everywhere.
      if (error instanceof AppError && error.status === 410) return 'gone';
      throw error;
    }
  }

  function push(target: string, id: string, onProgress: OnProgress = () => {}): Promise<PushResult> {
    const key = `${target} ${id}`;
    const running = pushes.get(key);
    if (running) return running;
    const started = transfer(target, id, onProgress)
      .catch((error): PushResult => {
        report(target, error);
        return 'failed';
      })
      .finally(() => pushes.delete(key));
    pushes.set(key, started);
    return started;
  }

  async function pushWithProgress(target: string, id: string): Promise<PushResult> {
    const total = storage.metaOf(id)?.bytes ?? 0;
    const entry: PushProgress = { sent: 0, total, done: false };
    progress.set(id, entry);
    const result = await push(target, id, (sent) => Object.assign(entry, { sent }));
    Object.assign(entry, { sent: total, done: true, ok: result !== 'failed' });
    setTimeout(() => progress.get(id) === entry && progress.delete(id), FORGET_MS).unref();
    return result;
  }

  function isDue(item: MediaItem): boolean {
    const pause = Math.min(RETRY_MS.longest, RETRY_MS.first * 2 ** item.attempts);
    return now() - (triedAt.get(item.id) ?? Number.NEGATIVE_INFINITY) >= pause;
  }

  async function retryAll(items: readonly MediaItem[]): Promise<void> {
    for (const item of items) {
      if (!store.hasOutbox(item.id)) continue;
      const result = await push(item.domain, item.mediaId);
      triedAt.set(item.id, now());
      list.tried(item, result !== 'failed');
    }
  }

  return {
    pushProgress: (id: string): PushProgress | undefined => progress.get(id),

    /** Copies the file in the background. A copy that fails is tried again, also after a restart. */
    startPush(target: string, mediaId: string): void {
      if (rules.isOurDomain(target) || !storage.has(mediaId)) return;
      if (pushes.has(`${target} ${mediaId}`)) return;
      const sending = pushes.size < MAX_PUSHES ? pushWithProgress(target, mediaId) : undefined;
      // The copy is written into the outbox while it is still being sent, so that a restart doesn't lose it.
      const settled = sending?.then((result) => result !== 'failed');
      const added = list.add({ kind: 'media', mediaId, domain: target }, settled);
      added.catch((error) => report(target, error));
    },

    /** Tries waiting copies again, without holding up messages. Each homeserver gets one file at a time. */
    retryPushes(items: readonly MediaItem[]): void {
      const waiting = new Set(items.map(({ id }) => id));
      for (const id of triedAt.keys()) if (!waiting.has(id)) triedAt.delete(id);
      for (const [domain, own] of Map.groupBy(items.filter(isDue), (item) => item.domain)) {
        void retryOnce(domain, () => retryAll(own).catch((error) => report(domain, error)));
      }
    },
  };
}
