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

/** What the files of the digital legacy share. */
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

/** What passes on when the owner has died. */
export interface Give {
  readonly rooms: boolean;
  /** The balance of the owner's wallet. Only an heir on this server gets it. */
  readonly wallet: boolean;
  /** A server administrator's rights, to `adminHeir`. */
  readonly admin: boolean;
  /** The heir learns where the drive backup lies. */
  readonly archive: boolean;
}

/** The owner's letter to the heir, which his client has sealed. The server can't read it. */
export interface SealedLetter {
  readonly blob: string;
  readonly forUser: string;
  readonly at: number;
}

export type Stage = 'idle' | 'asked' | 'waiting' | 'ready' | 'done';

export interface Procedure {
  readonly stage: Stage;
  /** When the owner was warned, by the number of days that were left. */
  readonly warned?: Readonly<Record<string, number>>;
  /** When a procedure was last cancelled or settled anew. The owner's silence is counted from then. */
  readonly restartAt?: number;
  readonly askedAt?: number;
  readonly confirms?: Readonly<Record<string, number>>;
  readonly answers?: Readonly<Record<string, 'confirm' | 'unknown'>>;
  readonly waitUntil?: number;
  readonly readyAt?: number;
  readonly adminVetoed?: { readonly by: string; readonly at: number };
  /** The date of death that the heir has given, while the hand-over runs. After a crash it goes on with this date. */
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
  /** The owner is away until then, and his silence doesn't count. */
  readonly awayUntil: number | null;
  readonly sealed: SealedLetter | null;
  readonly setAt: number;
  readonly updatedAt?: number;
  readonly proc?: Procedure;
}
