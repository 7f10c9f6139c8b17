/** Posts reach only connected devices: reads from each room's journal what was written while the bot was away. */
import { errorMessage, joinedAfresh } from '@tarvesk/basics';
import type { ClientEvent, TarveskClient } from '@tarvesk/client';
import { mayPassLater } from '@tarvesk/wire';
import type { BotStore } from './store.ts';

const PAGE = 200;
/** What lies further back is read later: a homeserver may invent posts without end, and other rooms wait. */
const PAGES_A_TURN = 50;
/** Posts that come close together are read together. */
const GATHER_MS = 500;
/** When a reading that failed, or wasn't finished, goes on: a quiet room gives no other cause to. */
const AGAIN_MS = 30_000;
/** A post that can't be opened for so long won't be. */
const UNREADABLE_MS = 7 * 86_400_000;

interface ReaderNeeds {
  readonly botId: number;
  readonly client: Pick<TarveskClient, 'getJournal' | 'listRooms' | 'nowMs'>;
  readonly store: BotStore;
  readonly onEvent: (event: ClientEvent) => void;
  readonly log: (line: string) => void;
}

export function createRoomReader({ botId, client, store, onEvent, log }: ReaderNeeds) {
  let timer: NodeJS.Timeout | undefined;
  let retry: NodeJS.Timeout | undefined;
  let stopped = false;

  /** Not before its update is stored: what was taken is not read again, unless it waits for its key. */
  function taken(roomId: string, { rseq = 0, error, at }: ClientEvent): void {
    if (error && (at ?? 0) > client.nowMs() - UNREADABLE_MS) store.addUnread(botId, roomId, rseq);
    else store.dropUnread(botId, roomId, rseq);
    store.setHead(botId, roomId, rseq);
  }

  function take(roomId: string, post: ClientEvent): void {
    if (!post.error) onEvent(post);
    taken(roomId, post);
  }

  async function readWaiting(roomId: string): Promise<void> {
    const waiting = new Set(store.unread(botId, roomId));
    let pages = 0;
    for (const rseq of waiting) {
      if (++pages > PAGES_A_TURN) return;
      const { posts } = await client.getJournal(roomId, { afterR: rseq - 1, limit: PAGE });
      if (stopped) return;
      for (const post of posts) if (waiting.delete(post.rseq ?? 0)) take(roomId, post);
      // It was deleted meanwhile.
      if (waiting.delete(rseq)) store.dropUnread(botId, roomId, rseq);
    }
  }

  async function readRoom(roomId: string): Promise<void> {
    let from = store.head(botId, roomId);
    if (from === null) {
      const { headR, legacy } = await client.getJournal(roomId, { beforeR: 0, limit: 1 });
      if (!legacy) store.setHead(botId, roomId, headR);
      return;
    }
    await readWaiting(roomId);
    for (let pages = 0; pages < PAGES_A_TURN; pages++) {
      const page = await client.getJournal(roomId, { afterR: from, limit: PAGE });
      const last: number = page.posts.at(-1)?.rseq ?? from;
      if (stopped || last <= from) return;
      for (const post of page.posts) take(roomId, post);
      if (!page.more) return;
      from = last;
    }
    readAgain();
  }

  function failed(what: string, error: unknown): void {
    if (stopped) return;
    log(`${what}: ${errorMessage(error)}`);
    if (mayPassLater(error)) readAgain();
  }

  function readAgain(): void {
    retry ??= setTimeout(catchUp, AGAIN_MS);
  }

  async function readAll(): Promise<void> {
    const listed = await client.listRooms();
    const shared = listed.filter(({ type, gk }) => type === 'channel' || gk === true).map(({ id }) => id);
    for (const roomId of new Set([...shared, ...store.rooms(botId)])) {
      if (stopped) return;
      await readRoom(roomId).catch((error) => failed(`журнал ${roomId}`, error));
    }
  }

  const read = joinedAfresh(() => readAll().catch((error) => failed('комнаты', error)));

  function catchUp(): void {
    if (stopped) return;
    // Never put off: in a busy room the next post always comes sooner.
    timer ??= setTimeout(() => {
      timer = undefined;
      clearTimeout(retry);
      retry = undefined;
      void read();
    }, GATHER_MS);
  }

  return {
    /** After each connect, and when a key has come. */
    catchUp,
    /** `headR`: the room's last post before the bot came; older homeservers don't tell. */
    joined(roomId: string, headR?: number) {
      // The homeserver's own list lacks rooms that live elsewhere.
      store.addRoom(botId, roomId, headR);
      catchUp();
    },
    left: (roomId: string) => store.dropRoom(botId, roomId),
    /** A post came live. One that doesn't follow the last known number leaves a gap to read. */
    noted(event: ClientEvent) {
      const { roomId, rseq } = event;
      if (!roomId || !rseq || stopped) return;
      const known = store.head(botId, roomId);
      if (known === null || known === rseq - 1) taken(roomId, event);
      else if (known < rseq) catchUp();
    },
    stop() {
      stopped = true;
      clearTimeout(timer);
      clearTimeout(retry);
    },
  };
}
