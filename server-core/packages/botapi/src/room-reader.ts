/** Posts reach only connected devices: reads from each room's journal what was written while the bot was away. */
import { errorMessage } from '@tarvesk/basics';
import type { ClientEvent, TarveskClient } from '@tarvesk/client';
import type { BotStore } from './store.ts';

const PAGE = 200;
/** Posts that come close together are read together. */
const GATHER_MS = 500;
/** A post that can't be opened for so long holds nothing up any more. */
const UNREADABLE_MS = 7 * 86_400_000;

interface ReaderNeeds {
  readonly botId: number;
  readonly client: TarveskClient;
  readonly store: BotStore;
  readonly onEvent: (event: ClientEvent) => void;
  readonly log: (line: string) => void;
}

export interface RoomReader {
  /** After each connect, and when a key has come. */
  catchUp(): void;
  /** A post came live. One that doesn't follow the last known number leaves a gap to read. */
  noted(event: ClientEvent): void;
  stop(): void;
}

export function createRoomReader({ botId, client, store, onEvent, log }: ReaderNeeds): RoomReader {
  let timer: NodeJS.Timeout | undefined;
  let running: Promise<void> | undefined;
  let again = false;
  let stopped = false;

  /** The number up to which nothing has to be read again: unreadable posts wait for their key. */
  function settled(posts: readonly ClientEvent[]): number {
    let upTo = 0;
    for (const { error, rseq = 0, at } of posts) {
      if (error && (at ?? 0) > client.nowMs() - UNREADABLE_MS) return upTo;
      upTo = rseq;
    }
    return upTo;
  }

  async function readRoom(roomId: string): Promise<void> {
    const known = store.head(botId, roomId);
    if (known === null) {
      const { headR, legacy } = await client.getJournal(roomId, { beforeR: 0, limit: 1 });
      if (!legacy) store.setHead(botId, roomId, headR);
      return;
    }
    let from = known;
    let isWhole = true;
    for (;;) {
      const { posts, more } = await client.getJournal(roomId, { afterR: from, limit: PAGE });
      const last = posts.at(-1)?.rseq ?? from;
      if (stopped || last <= from) return;
      for (const post of posts) if (!post.error) onEvent(post);
      const upTo = settled(posts);
      if (isWhole) store.setHead(botId, roomId, upTo);
      isWhole &&= upTo === last;
      if (!more) return;
      from = last;
    }
  }

  async function readAll(): Promise<void> {
    for (const { id, type, gk } of await client.listRooms()) {
      if (stopped) return;
      if (type !== 'channel' && gk !== true) continue;
      await readRoom(id).catch((error) => log(`журнал ${id}: ${errorMessage(error)}`));
    }
  }

  function catchUp(): void {
    if (stopped) return;
    if (running) {
      again = true;
      return;
    }
    clearTimeout(timer);
    timer = setTimeout(() => {
      running = readAll()
        .catch((error) => log(`комнаты: ${errorMessage(error)}`))
        .finally(() => {
          running = undefined;
          if (again) catchUp();
          again = false;
        });
    }, GATHER_MS);
  }

  return {
    catchUp,
    noted({ roomId, rseq, error }) {
      if (!roomId || !rseq || stopped) return;
      const known = store.head(botId, roomId);
      if (!error && (known === null || known === rseq - 1)) store.setHead(botId, roomId, rseq);
      else if (known === null || known < rseq) catchUp();
    },
    stop() {
      stopped = true;
      clearTimeout(timer);
    },
  };
}
