/** What an owner has settled for the case of their death, and how far the procedure has come. */
import type { AccountEnd } from '../account-end/index.ts';
import type { Services } from '../services.ts';
import type { Duties } from './duties.ts';

export interface LegacyNeeds
  extends Pick<
    Services,
    | 'store'
    | 'intake'
    | 'rules'
    | 'live'
    | 'pushWake'
    | 'presence'
    | 'federation'
    | 'delivery'
    | 'now'
    | 'log'
  > {
  readonly accountEnd: AccountEnd;
}

/** What all parts of the digital legacy need. */
export interface LegacyParts extends LegacyNeeds {
  readonly duties: Duties;
  readonly save: (owner: string, record: LegacyRecord | null) => void;
}

export type TrusteeStatus = 'pending' | 'accepted' | 'declined';

export interface Trustee {
  readonly userId: string;
  readonly role: 'heir' | 'witness';
  status: TrusteeStatus;
  readonly invitedAt: number;
  answeredAt: number | null;
}

/** What passes on to the heirs when the owner has died. */
export interface Give {
  readonly rooms: boolean;
  /** The money in the owner's wallet. Only an heir with an account on this server gets it. */
  readonly wallet: boolean;
  /** The owner's rights as an administrator of this server. They go to `adminHeir`. */
  readonly admin: boolean;
  /** The backup on the distributed drive. The heir is told where it lies. */
  readonly archive: boolean;
}

/** The owner's letter to the heir. The owner's client has sealed it, so the server can't read it. */
export interface SealedLetter {
  readonly blob: string;
  readonly forUser: string;
  readonly at: number;
}

export type Stage = 'idle' | 'asked' | 'waiting' | 'ready' | 'done';

export interface Procedure {
  readonly stage: Stage;
  /** When the owner was warned, by the number of days that were left until the trustees are asked. */
  readonly warned?: Readonly<Record<string, number>>;
  /** When a procedure was last cancelled, or its owner changed the settings. Silence is counted from then on. */
  readonly restartAt?: number;
  readonly askedAt?: number;
  readonly confirms?: Readonly<Record<string, number>>;
  readonly answers?: Readonly<Record<string, 'confirm' | 'unknown'>>;
  readonly waitUntil?: number;
  readonly readyAt?: number;
  readonly adminVetoed?: { readonly by: string; readonly at: number };
  /**
   * The date of death that the heir has given. It is set while the hand-over runs, so that a crash doesn't end the
   * hand-over.
   */
  readonly executing?: string;
  readonly diedOn?: string;
  readonly doneAt?: number;
}

export interface LegacyRecord {
  readonly trustees: readonly Trustee[];
  readonly silenceMonths: number;
  readonly mode: 'memorial' | 'delete';
  readonly give: Give;
  readonly adminHeir: string | null;
  /** Rooms on other servers, listed by the owner's client. */
  readonly remoteRooms: readonly string[];
  /** The owner has said to be away until then. Silence doesn't count before that date. */
  readonly awayUntil: number | null;
  readonly sealed: SealedLetter | null;
  readonly setAt: number;
  readonly updatedAt?: number;
  readonly proc?: Procedure;
}
