/**
 * Looks after the requests that lie on dead-drop nodes. Nodes lose packets, so each request is kept here until the
 * other homeserver has confirmed it.
 */
import { HOUR_MS, within } from '@tarvesk/basics';
import { PACKET_LIFE_MS } from '@tarvesk/network';
import type { DeadDrops } from '../deaddrop-fed/index.ts';
import type { PlacedItem, Store } from '../store/index.ts';
import { SEND } from './attempt.ts';
import type { PeerKeys } from './peer-keys.ts';
import type { SecondRoad } from './second-road.ts';

const AT_ONCE = 500;
/** How long a pass takes at most. Slow nodes are waited for in the background. */
const PASS_MS = 20_000;
const FIRST_LOOK_MS = 20_000;

interface PlacedNeeds {
  deadDrops: () => DeadDrops | null;
  store: Pick<Store, 'takeDuePlaced' | 'placedAnew' | 'lookAgainAt' | 'removeOutbox' | 'settlePlaced'>;
  isVouchedFor: PeerKeys['isVouchedFor'];
  road: Pick<SecondRoad, 'asItStands'>;
  now: () => number;
}

/** Checks whether requests on dead-drop nodes were confirmed, and places those again that have waited for long. */
export function createLookAfterPlaced({ deadDrops, store, road, isVouchedFor, now }: PlacedNeeds) {
  async function placeAnew(nodes: DeadDrops, item: PlacedItem): Promise<void> {
    const body = road.asItStands(item);
    if (!body) return store.removeOutbox(item.id);
    const placing = await nodes.send(item.domain, item.path, body);
    if (placing.ok) store.placedAnew(item.id, placing.msgId);
  }

  /**
   * Takes a confirmed request out of the outbox. If only records on dead-drop nodes name the homeserver's key, a
   * stranger may have confirmed it. A message is then kept, and sent again once the homeserver itself is reached.
   */
  function takeConfirmation({ id, domain, path }: PlacedItem): void {
    if (path === SEND && !isVouchedFor(domain)) store.settlePlaced(id);
    else store.removeOutbox(id);
  }

  async function lookAfterDomain(nodes: DeadDrops, domain: string, items: PlacedItem[]): Promise<void> {
    const blobs = items.map(({ blob }) => blob);
    const confirmed = await nodes.confirmed(domain, blobs);
    for (const item of items) {
      const age = now() - item.placedAt;
      const rarely = Math.max(HOUR_MS, (now() - item.at) / 24);
      store.lookAgainAt(item.id, now() + Math.min(rarely, Math.max(FIRST_LOOK_MS, age)));
      // A request is placed again after one hour, two hours, four and so on. Otherwise a homeserver that was off for
      // days would find dozens of copies of it.
      const isOverdue = age >= Math.min(PACKET_LIFE_MS, Math.max(HOUR_MS, item.placedAt - item.at));
      if (confirmed.has(item.blob)) takeConfirmation(item);
      else if (isOverdue) await placeAnew(nodes, item);
    }
  }

  return async (): Promise<void> => {
    const nodes = deadDrops();
    if (!nodes) return;
    const started = performance.now();
    while (performance.now() - started < PASS_MS) {
      const items = store.takeDuePlaced(AT_ONCE);
      if (items.length === 0) return;
      const domains = Map.groupBy(items, ({ domain }) => domain);
      // If one homeserver's keys can't be found, the requests to the others are still looked after.
      const looks = [...domains].map(([domain, own]) => lookAfterDomain(nodes, domain, own));
      await within(PASS_MS, Promise.allSettled(looks));
    }
  };
}
