/** The homeserver's whole persistent state, apart from media files, behind one object. */
import { accountOps } from './accounts.ts';
import { afterlifeOps } from './afterlife.ts';
import { archiveOps } from './archive.ts';
import { commentOps } from './comments.ts';
import { StoreCore, type StoreOptions } from './core.ts';
import { cursorOps } from './cursors.ts';
import { deletionLogOps } from './deletion-log.ts';
import { deviceOps } from './devices.ts';
import { dmRetentionOps } from './dm-retention.ts';
import { drivePointerOps } from './drive-pointers.ts';
import { eraseOps } from './erase.ts';
import { fedPendingOps } from './fed-pending.ts';
import { historyOps } from './history.ts';
import { historyPageOps } from './history-pages.ts';
import { journalOps } from './journal.ts';
import { journalPageOps } from './journal-pages.ts';
import { importLegacyFile } from './legacy-import.ts';
import { migrate } from './migrations.ts';
import { oauthObjectOps } from './oauth-objects.ts';
import { outboxOps } from './outbox.ts';
import { purgeOps } from './purge.ts';
import { queueOps } from './queues.ts';
import { reactionOps } from './reactions.ts';
import { roomOps } from './rooms.ts';
import { scheduledOps } from './scheduled.ts';
import { sessionOps } from './sessions.ts';
import { userRecordOps } from './user-records.ts';
import { walletOps } from './wallets.ts';

/** The areas in the order in which they are laid on the store; none of them imports another. */
const AREAS = [
  accountOps,
  sessionOps,
  deviceOps,
  userRecordOps,
  afterlifeOps,
  oauthObjectOps,
  drivePointerOps,
  eraseOps,
  queueOps,
  cursorOps,
  outboxOps,
  historyOps,
  historyPageOps,
  purgeOps,
  fedPendingOps,
  dmRetentionOps,
  scheduledOps,
  archiveOps,
  deletionLogOps,
  roomOps,
  journalOps,
  journalPageOps,
  commentOps,
  reactionOps,
  walletOps,
] as const;

type Merged<T> = (T extends unknown ? (operations: T) => void : never) extends (all: infer All) => void
  ? All
  : never;
type Operations = Merged<ReturnType<(typeof AREAS)[number]>>;

export interface Store extends Operations {}
export class Store extends StoreCore {
  constructor(path = '', options: StoreOptions = {}) {
    super(path, options);
    importLegacyFile(this);
    migrate(this);
    for (const area of AREAS) Object.assign(this, area(this));
  }
}
