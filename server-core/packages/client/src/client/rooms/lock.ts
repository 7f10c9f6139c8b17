/** The password that members set for a group on their own devices. The homeserver only passes on requests to reset it. */
import type { GroupLockRecord } from '@tarvesk/crypto';
import type { Fields } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';

export interface LockMembers {
  lockRequestReset(roomId: string, appPw?: boolean): Promise<Fields>;
  lockResetMember(roomId: string, userId: string): Promise<Fields>;
  lockDismissRequest(roomId: string, userId: string): Promise<Fields>;
  /** Gives the record to the own other devices; null withdraws it. */
  syncGroupLock(roomId: string, record: GroupLockRecord | null): Promise<void>;
  /** Has the own other devices lock the application now. */
  syncAppLock(): Promise<void>;
}

export const groupLock = (c: Client): LockMembers => ({
  lockRequestReset: (roomId, appPw = false) =>
    c.rooms.sectionRequest(roomId, 'lock-req', { appPw: Boolean(appPw) }),
  lockResetMember: (roomId, userId) => c.rooms.sectionRequest(roomId, 'lock-reset', { userId }),
  lockDismissRequest: (roomId, userId) => c.rooms.sectionRequest(roomId, 'lock-req-dismiss', { userId }),
  syncGroupLock: (roomId, record) => c.sync.broadcast({ t: 'gk-lock', roomId, rec: record ?? null }),
  syncAppLock: () => c.sync.broadcast({ t: 'app-lock' }),
});
