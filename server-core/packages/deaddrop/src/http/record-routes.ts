/** The lists of nodes and of homeservers: who is new announces himself, everybody gets to see a part. */
import { atRandom, createPace, HOUR_MS, MINUTE_MS } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { Reply, type ServiceRequest } from '@tarvesk/service';
import type { Directory } from '../records/directory.ts';
import type { Registry } from '../records/registry.ts';
import { type NodeRoute, open } from './request.ts';

export interface RecordRouteNeeds {
  registry: Registry;
  directory: Directory;
  /** The most that one answer shows. */
  listPageMax: number;
  /** In a minute, for all callers together. */
  mostLists?: number | undefined;
}

/** What both lists are to a caller. */
interface Book extends Pick<Registry, 'size' | 'isUnknown' | 'upsertMany'> {
  readonly list: readonly object[];
  readonly wanted: readonly object[];
}

const ANNOUNCE_BODY = 512 * 1024;
/** Authors that nobody knew before. Keys cost nothing, and would push out the honest ones. */
const NEWCOMERS = { most: 5000, ms: HOUR_MS };

export function recordRoutes({
  registry,
  directory,
  listPageMax,
  mostLists = 2400,
}: RecordRouteNeeds): NodeRoute[] {
  const mayList = createPace({ most: mostLists, ms: MINUTE_MS });
  const mayBringNew = createPace(NEWCOMERS);

  function routesOf(path: string, book: Book, nameMember: string): NodeRoute[] {
    async function announce(request: ServiceRequest): Promise<object> {
      const body = await request.body(ANNOUNCE_BODY);
      const alone = body[nameMember] ? [body] : [];
      const records: unknown[] = Array.isArray(body.records) ? body.records : alone;
      const caller = networkOf(request.address);
      const welcome = records.filter((record) => !book.isUnknown(record) || mayBringNew(caller));
      return { ok: true, count: await book.upsertMany(welcome) };
    }

    function list(request: ServiceRequest): object {
      if (!mayList(networkOf(request.address))) return new Reply(429, { ok: false, reason: 'rate' });
      const { list: records, wanted, size: total } = book;
      if (total <= listPageMax) return { ok: true, records, total, partial: false };
      // Thousands of invented ones would else hide those that are there.
      const shown = new Set([...atRandom(wanted, listPageMax), ...atRandom(records, listPageMax)]);
      return { ok: true, records: [...shown].slice(0, listPageMax), total, partial: true };
    }

    return [open('POST', `${path}/announce`, announce), open('GET', `${path}/list`, list)];
  }

  return [...routesOf('/directory', directory, 'domain'), ...routesOf('/registry', registry, 'relayId')];
}
