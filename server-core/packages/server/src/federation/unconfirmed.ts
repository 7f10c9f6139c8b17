/**
 * Requests that lie on dead-drop nodes stay here until the other server has confirmed them: nodes lose, withhold and lie,
 * and a copy may lie only where that server never looks.
 */
import { within } from '@tarvesk/basics';
import type { Envelope } from '@tarvesk/wire';
import type { DeadDrops } from '../deaddrop-fed/index.ts';
import type { Delivery } from '../delivery/index.ts';
import type { PlacedItem, Store } from '../store/index.ts';
import { type Attempt, SEND } from './attempt.ts';
import type { PeerKeys } from './peer-keys.ts';
import type { SecondRoad } from './second-road.ts';

export interface Unconfirmed {
  /**
   * The direct path is back: messages that are not confirmed go out once more, or later ones would pass them. False when
   * the server falls silent over it.
   */
  deliver(domain: string): Promise<boolean>;
  /** Looks for confirmations, and places anew what has long had none. */
  lookAfter(): Promise<void>;
}

const AT_ONCE = 500;
/** For one pass; what is slow goes on by itself. */
const PASS_MS = 20_000;
const FIRST_LOOK_MS = 20_000;
const HOUR_MS = 3_600_000;
const DIRECT_MS = 5000;

interface UnconfirmedNeeds {
  deadDrops: () => DeadDrops | null;
  store: Pick<
    Store,
    'takeDuePlaced' | 'placedAnew' | 'lookAgainAt' | 'removeOutbox' | 'nextPlacedMessage' | 'settlePlaced'
  >;
  isVouchedFor: PeerKeys['isVouchedFor'];
  road: Pick<SecondRoad, 'isBlocked' | 'asItStands'>;
  attempt: Attempt;
  dlvNotify: Delivery['dlvNotify'];
  now: () => number;
}

export function createUnconfirmed(needs: UnconfirmedNeeds): Unconfirmed {
  const { deadDrops, store, road, attempt, isVouchedFor, dlvNotify, now } = needs;

  /** "done" when the other server has it, or has refused it for good. */
  async function sendDirectly(item: PlacedItem): Promise<'done' | 'failed' | 'silent'> {
    const { domain, path, body } = item;
    const outcome = await attempt.attempt(domain, path, attempt.signAgain(item), DIRECT_MS);
    if (outcome.kind === 'gone') dlvNotify(body as Envelope, 'gone', outcome.gone);
    return outcome.kind === 'failed' || outcome.kind === 'silent' ? outcome.kind : 'done';
  }

  /** True when there is no need to keep the request any longer. */
  async function sendAgain(nodes: DeadDrops, item: PlacedItem): Promise<boolean> {
    // Only a message is known by its id when it comes with a new signature.
    const isKnownById = item.path === SEND && !road.isBlocked(item.domain);
    if (isKnownById && (await sendDirectly(item)) === 'done') return true;
    const body = road.asItStands(item);
    if (!body) return true;
    const placing = await nodes.send(item.domain, item.path, body);
    if (placing.ok) store.placedAnew(item.id, placing.msgId);
    return false;
  }

  /** A stranger may have confirmed what was meant for the true server, which then gets it when it is reached. */
  function takeConfirmation({ id, domain, path }: PlacedItem): void {
    if (path === SEND && !isVouchedFor(domain)) store.settlePlaced(id);
    else store.removeOutbox(id);
  }

  async function lookAfterDomain(nodes: DeadDrops, domain: string, items: PlacedItem[]): Promise<void> {
    const blobs = items.map(({ blob }) => blob);
    const confirmed = await nodes.confirmed(domain, blobs);
    for (const item of items) {
      const age = now() - item.placedAt;
      store.lookAgainAt(item.id, now() + Math.min(HOUR_MS, Math.max(FIRST_LOOK_MS, age)));
      // After one hour, two, four: a server that is off for days shall not find dozens of copies.
      const isOverdue = age >= Math.max(HOUR_MS, item.placedAt - item.at);
      if (confirmed.has(item.blob)) takeConfirmation(item);
      else if (isOverdue && (await sendAgain(nodes, item))) store.removeOutbox(item.id);
    }
  }

  return {
    async deliver(domain) {
      let item = store.nextPlacedMessage(domain, 0);
      for (; item; item = store.nextPlacedMessage(domain, item.place)) {
        const result = await sendDirectly(item);
        if (result === 'silent') return false;
        if (result === 'done') store.removeOutbox(item.id);
      }
      return true;
    },

    async lookAfter() {
      const nodes = deadDrops();
      if (!nodes) return;
      const started = performance.now();
      for (let due = AT_ONCE; due === AT_ONCE && performance.now() - started < PASS_MS; ) {
        const items = store.takeDuePlaced(AT_ONCE);
        due = items.length;
        const domains = Map.groupBy(items, ({ domain }) => domain);
        // One server whose keys can't be found holds up no other.
        const looks = [...domains].map(([domain, own]) => lookAfterDomain(nodes, domain, own));
        await within(PASS_MS, Promise.allSettled(looks));
      }
    },
  };
}
