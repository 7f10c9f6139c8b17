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

/** What its parts have in common. */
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

/** What passes on. */
export interface Give {
  readonly rooms: boolean;
  /** Only to an heir on this server. */
  readonly wallet: boolean;
  /** A server administrator's rights, to `adminHeir`. */
  readonly admin: boolean;
  /** The heir learns where the drive backup lies. */
  readonly archive: boolean;
}

/** Written by the owner's client for one reader; a text like any other to the server. */
export interface SealedLetter {
  readonly blob: string;
  readonly forUser: string;
  readonly at: number;
}

export type Stage = 'idle' | 'asked' | 'waiting' | 'ready' | 'done';

export interface Procedure {
  readonly stage: Stage;
  /** The days before the limit of silence of which the owner was told, with the time. */
  readonly warned?: Readonly<Record<string, number>>;
  /** When a procedure was last cancelled or settled anew: counts as activity of the owner. */
  readonly restartAt?: number;
  readonly askedAt?: number;
  readonly confirms?: Readonly<Record<string, number>>;
  readonly answers?: Readonly<Record<string, 'confirm' | 'unknown'>>;
  readonly waitUntil?: number;
  readonly readyAt?: number;
  readonly adminVetoed?: { readonly by: string; readonly at: number };
  /** The heir has given the date and the hand-over has begun: a crash must not end it halfway. */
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
  /** The clock rests until then. */
  readonly awayUntil: number | null;
  readonly sealed: SealedLetter | null;
  readonly setAt: number;
  readonly updatedAt?: number;
  readonly proc?: Procedure;
}
