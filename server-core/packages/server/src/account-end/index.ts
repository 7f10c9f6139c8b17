/** The end of an account: by its user's request, by an administrator, or after its owner's death. */
import { DAY_MS } from '@tarvesk/basics';
import type { Config } from '../config/index.ts';
import { numberFromEnv } from '../config/sources.ts';
import { createAdmins } from './admins.ts';
import { createCloser } from './close.ts';
import { createDeletion } from './deletion.ts';
import { createEverywhere } from './everywhere.ts';
import { createRoomHandover } from './rooms.ts';
import type { AccountEndNeeds } from './types.ts';

export { readRemoteRooms } from './rooms.ts';
export type * from './types.ts';

const graceMsOf = ({ accountDeleteGraceDays }: Pick<Config, 'accountDeleteGraceDays'>): number =>
  numberFromEnv('TARVESK_DELETE_GRACE_MS', accountDeleteGraceDays * DAY_MS, 1000);

export function createAccountEnd(needs: AccountEndNeeds) {
  /**
   * Whether a user can't inherit rooms. That includes accounts that are about to end: a room could go from one to the
   * next, and end with the last.
   */
  const isGone = (userId: string) => {
    const { at = Number.POSITIVE_INFINITY } = needs.store.getAccount(userId)?.deletion ?? {};
    return at <= needs.now() || needs.delivery.recipientGone(userId) !== null;
  };
  const closer = createCloser(needs);
  const admins = createAdmins(needs);
  const handover = createRoomHandover({ ...needs, isGone });
  const deletion = createDeletion({ ...needs, closer, admins, handover, graceMs: graceMsOf(needs.cfg) });
  return { ...closer, ...admins, ...deletion, ...createEverywhere({ ...needs, handover }), handover };
}

export type AccountEnd = ReturnType<typeof createAccountEnd>;
