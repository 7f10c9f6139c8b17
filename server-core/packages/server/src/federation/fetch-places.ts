/** Shares out the places for files that are fetched from other homeservers. No user and no origin can take them all. */
import { AppError, senderOf } from '@tarvesk/basics';

const MAX_FETCHES = 200;
const CHECK_MS = 60_000;
/** A file has to gain so many bytes from one look to the next. A slower one would keep its place for days. */
const LEAST_BYTES = 64 * 1024;

export interface Fetch {
  readonly userId: string;
  readonly origin: string;
  /** The bytes received so far. Undefined until the origin has answered. */
  bytes(): number | undefined;
  isRead(): boolean;
  end(reason: AppError): void;
}

interface Held {
  readonly fetch: Fetch;
  seen: number | undefined;
  wasRead: boolean;
}

const busy = () => new AppError('Слишком много файлов загружается с других серверов', { status: 503 });
const ended = (why: string) => new AppError(`Загрузка с другого сервера прервана: ${why}`, { status: 503 });

const userOf = ({ userId }: Fetch) => userId;
const domainOf = ({ origin }: Fetch) => senderOf(origin)[0];

export function createFetchPlaces() {
  const held = new Set<Held>();
  let timer: NodeJS.Timeout | undefined;

  function give(place: Held): void {
    held.delete(place);
    if (held.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  }

  function end(place: Held, why: string): void {
    give(place);
    place.fetch.end(ended(why));
  }

  /** Ends the slowest fetch of the user, or of the origin, with the most places. */
  function makeRoom(newcomer: Fetch): void {
    for (const sharerOf of [userOf, domainOf]) {
      const groups = Map.groupBy(held, ({ fetch }) => sharerOf(fetch));
      const [most = []] = [...groups.values()].sort((a, b) => b.length - a.length);
      const own = groups.get(sharerOf(newcomer))?.length ?? 0;
      if (most.length <= own + 1) continue;
      const gained = ({ fetch, seen = 0 }: Held): number => (fetch.bytes() ?? 0) - seen;
      end(
        most.reduce((least, place) => (gained(place) < gained(least) ? place : least)),
        'место нужно другим',
      );
      return;
    }
    throw busy();
  }

  /** Ends fetches that are too slow, or that nobody has read since the last look. */
  function look(): void {
    for (const place of held) {
      const { fetch, seen, wasRead } = place;
      const bytes = fetch.bytes();
      const isRead = fetch.isRead();
      if (bytes !== undefined && seen !== undefined && bytes - seen < LEAST_BYTES)
        end(place, 'слишком медленно');
      else if (!isRead && !wasRead) end(place, 'её никто не читает');
      else Object.assign(place, { seen: bytes, wasRead: isRead });
    }
  }

  return {
    look,
    /**
     * Takes a place, and returns the function that gives it back. Refuses when all are taken and nobody has more than
     * this user and this origin.
     */
    take(fetch: Fetch): () => void {
      if (held.size >= MAX_FETCHES) makeRoom(fetch);
      const place = { fetch, seen: undefined, wasRead: true };
      held.add(place);
      timer ??= setInterval(look, CHECK_MS).unref();
      return () => give(place);
    },
  };
}
