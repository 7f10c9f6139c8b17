/** The homeserver's components, each under its own name. They are wired in `runtime/components.ts`. */
import type { AccountEnd } from './account-end/index.ts';
import type { Lockout } from './accounts/index.ts';
import type { Intake } from './accounts/intake.ts';
import type { RelayTickets } from './calls/index.ts';
import type { Config } from './config/index.ts';
import type { DeliveredCounter, Delivery, ScheduledSends } from './delivery/index.ts';
import type { Federation } from './federation/index.ts';
import type { Legacy } from './legacy/index.ts';
import type { Messages } from './messages/index.ts';
import type { Notices } from './notices/index.ts';
import type { Presence, PushWake } from './presence/index.ts';
import type { Pruning } from './pruning/index.ts';
import type { Live } from './realtime/index.ts';
import type { RoomDispatcher } from './room-ops/index.ts';
import type { Rules } from './rules.ts';
import type { MediaAccess, StorageManager } from './storage/index.ts';
import type { Store } from './store/index.ts';

export interface Services {
  readonly rules: Rules;
  readonly lockout: Lockout;
  readonly intake: Intake;
  readonly delivered: DeliveredCounter;
  readonly live: Live;
  readonly presence: Presence;
  readonly pushWake: PushWake;
  readonly delivery: Delivery;
  readonly scheduled: ScheduledSends;
  readonly federation: Federation;
  readonly notices: Notices;
  readonly messages: Messages;
  readonly tickets: RelayTickets;
  readonly pruning: Pruning;
  readonly accountEnd: AccountEnd;
  readonly legacy: Legacy;
  readonly rooms: RoomDispatcher;
  readonly cfg: Config;
  readonly store: Store;
  readonly storage: StorageManager;
  readonly media: MediaAccess;
  readonly version: string;
  readonly now: () => number;
  /** True once the server is closing. Long work stops then, and goes on after the next start. */
  readonly isEnding: () => boolean;
  readonly log: (line: string) => void;
}
