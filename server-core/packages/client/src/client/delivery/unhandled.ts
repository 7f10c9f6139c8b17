/**
 * Events that the host has not taken: it failed on them, still works on them or did not listen. The saved state keeps
 * them, and each connect gives them again. They can't come from the homeserver, which forgets what was confirmed, and
 * their keys are spent.
 */
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Delivery } from './types.ts';
import { SHOWING, shownId } from './waiting.ts';

/** Kinds that are given again. An event of any other kind may have been replaced by a later one. */
const REPEATED = new Set<unknown>([...SHOWING, 'delete', 'conv-purge', 'key-changed', 'key-unverified']);

/** How many events are kept, the latest ones. A bot that fails on every message gets this many again. */
const MAX = 8000;

export interface UnhandledEvents {
  /** Puts a copy of the event into the saved state, and returns it. An event that needs no repetition gets none. */
  keep(event: ClientEvent): ClientEvent | undefined;
  /** Drops the copy once the host has taken its event. */
  dropAfter(taken: unknown, copy: ClientEvent | undefined): void;
  /** Whether another event about this message is kept. */
  isAbout(event: ClientEvent): boolean;
  /** Gives all kept events again, with each connection. */
  repeat(): void;
}

const isNamed = (id: unknown, events: readonly ClientEvent[]): boolean =>
  Boolean(id) && events.some((event) => shownId(event) === id);

export function unhandledEvents(c: Client): Pick<Delivery, 'unhandled'> {
  /** Events on which the host still works. */
  const inHand = new Set<ClientEvent>();

  function drop(copy: ClientEvent): void {
    // While the message itself is kept, its edit stays too: the message, given again alone, would undo the edit.
    if (isNamed(shownId(copy), c.unhandled.slice(0, c.unhandled.indexOf(copy)))) return;
    c.unhandled = c.unhandled.filter((event) => event !== copy);
    c.delivery.track({});
  }

  return {
    unhandled: {
      keep(event) {
        if (!REPEATED.has(event.kind)) return undefined;
        try {
          // The host may have added something to the event that can't be saved.
          const copy: ClientEvent = JSON.parse(JSON.stringify(event));
          c.unhandled = [...c.unhandled, copy].slice(-MAX);
          c.delivery.track({});
          return copy;
        } catch {
          // The event can't be saved, so it is not given again.
          return undefined;
        }
      },

      dropAfter(taken, copy) {
        if (!copy) return;
        if (!(taken instanceof Promise)) {
          drop(copy);
          return;
        }
        inHand.add(copy);
        const release = () => inHand.delete(copy);
        taken.then(() => drop(copy)).then(release, release);
      },

      isAbout: (event) => isNamed(shownId(event), c.unhandled),

      repeat() {
        for (const copy of c.unhandled.filter((event) => !inHand.has(event)))
          c.delivery.emit(structuredClone(copy), copy);
      },
    },
  };
}
