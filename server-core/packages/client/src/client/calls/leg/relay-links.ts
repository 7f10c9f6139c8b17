/**
 * The relay connections of one leg. The other side may reach another relay of the list than this one, so the leg listens
 * on all of them, and sends on all until it knows where the other side is.
 */
import { AppError, firstOf } from '@tarvesk/basics';
import { alarm } from '../../../util/timers.ts';
import { parseRelay, relayName } from './relay-address.ts';
import type { RelayAddress, RelayCandidate, RelayLink, RelayLinkEvents } from './types.ts';

/** How long a relay may take to answer before the next is tried too. Where many are blocked, that saves minutes. */
const HEAD_START_MS = 1000;
/** How many relays are used beside the one that connected first. */
const MAX_OTHERS = 4;
/**
 * Pauses before a relay that has closed a link is tried again. It may be restarting, or refuse the call, so there are
 * only a few tries.
 */
const RETRIES_MS = [500, 1000, 2000, 4000];
/**
 * The pause before a relay is tried again that has brought the peer's frames. It is tried until the call ends, since
 * control messages always need a relay.
 */
const PROVEN_RETRY_MS = 3000;
/** A relay connection with more unsent bytes than this gets no new frames, since late media is worthless. */
const MAX_BACKLOG_BYTES = 4 * 1024 * 1024;

interface Slot {
  readonly name: string;
  readonly address: RelayAddress;
  link: RelayLink | null;
  /** Failures since the relay last brought a frame. */
  failures: number;
  isProven: boolean;
  readonly retry: ReturnType<typeof alarm>;
}

export interface RelayLinksOptions {
  readonly candidates: readonly RelayCandidate[];
  open(address: RelayAddress, on: RelayLinkEvents, signal: AbortSignal): Promise<RelayLink>;
  /** Sends the first frame of a connection, which names the call. */
  join(link: RelayLink): void;
  /** Takes a frame of the relay. `accept` has to be called when the frame comes from the other side. */
  onFrame(frame: Uint8Array, accept: () => void): void;
  log(line: string): void;
}

export interface RelayLinks {
  /** The relay that connected first. */
  readonly used: string | null;
  readonly current: RelayLink | null;
  readonly count: number;
  /** Joins the first relay that answers; the others follow on their own. */
  connect(): Promise<void>;
  send(frame: Uint8Array): void;
  /** Replaces every connection: after a change of network the old ones are dead without having closed. */
  renew(): void;
  close(): void;
}

export function relayLinks({ candidates, open, join, onFrame, log }: RelayLinksOptions): RelayLinks {
  const end = new AbortController();
  const slots: Slot[] = candidates.map((candidate) => ({
    name: relayName(candidate),
    address: typeof candidate === 'string' ? parseRelay(candidate) : candidate,
    link: null,
    failures: 0,
    isProven: false,
    retry: alarm(),
  }));
  let joined: Slot[] = [];
  /** The relay that has brought the latest frame of the other side. */
  let heard: Slot | null = null;
  let used: string | null = null;

  const openSlots = (): Slot[] => joined.filter(({ link }) => link !== null);

  /** Connects to a relay. An old connection lives until the new one has joined the call. */
  async function fill(slot: Slot): Promise<void> {
    slot.retry.stop();
    let link: RelayLink | null = null;
    const on: RelayLinkEvents = {
      frame: (frame) =>
        onFrame(frame, () => {
          slot.failures = 0;
          slot.isProven = true;
          if (slot.link === link) heard = slot;
        }),
      closed() {
        if (link === null || slot.link !== link) return;
        slot.link = null;
        if (heard === slot) heard = null;
        log(`реле закрыло соединение: ${slot.name}`);
        retryLater(slot);
      },
    };
    link = await open(slot.address, on, end.signal);
    if (end.signal.aborted) {
      link.close();
      throw end.signal.reason;
    }
    const old = slot.link;
    slot.link = link;
    try {
      join(link);
    } catch (error) {
      slot.link = old;
      link.close();
      throw error;
    }
    old?.close();
  }

  function retryLater(slot: Slot): void {
    const pause = RETRIES_MS[slot.failures++] ?? (slot.isProven ? PROVEN_RETRY_MS : undefined);
    if (end.signal.aborted || slot.retry.isSet) return;
    if (pause !== undefined) slot.retry.set(pause, () => tryAgain(slot));
    else if (joined.every(({ link, retry }) => !link && !retry.isSet)) log('звонок остался без реле');
  }

  function tryAgain(slot: Slot): Promise<void> {
    return fill(slot).catch(() => retryLater(slot));
  }

  return {
    get used() {
      return used;
    },
    get current() {
      return (heard ?? openSlots()[0])?.link ?? null;
    },
    get count() {
      return openSlots().length;
    },

    async connect() {
      const tries = new Map<Slot, Promise<Slot>>();
      const slot = await firstOf(slots, HEAD_START_MS, (one) => {
        const filled = fill(one).then(() => one);
        tries.set(one, filled);
        return filled;
      });
      if (!slot) {
        // When no relay has answered, the error of the first one says why.
        await Promise.all(tries.values());
        throw new AppError('нет доступного relay', { code: 'no-relay' });
      }
      used = slot.name;
      const others = slots.filter((other) => other !== slot).slice(0, MAX_OTHERS);
      joined = [slot, ...others];
      for (const other of others) {
        const running = tries.get(other);
        if (running) running.catch(() => retryLater(other));
        else void tryAgain(other);
      }
    },

    send(frame) {
      for (const { link } of heard ? [heard] : openSlots()) {
        if (link && link.backlogBytes() <= MAX_BACKLOG_BYTES) link.sendFrame(frame);
      }
    },

    renew() {
      heard = null;
      for (const slot of joined) {
        slot.failures = 0;
        void tryAgain(slot);
      }
    },

    close() {
      end.abort(new AppError('звонок завершён', { code: 'call-over' }));
      for (const slot of slots) {
        slot.retry.stop();
        const { link } = slot;
        slot.link = null;
        link?.close();
      }
    },
  };
}
