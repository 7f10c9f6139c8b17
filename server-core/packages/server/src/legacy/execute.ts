/** Carries out what the owner of a digital legacy has settled, once the heir has stated the date of death. */

import { errorMessage, joinedByName, refusal } from '@tarvesk/basics';
import type { RoomOutcome } from '../account-end/index.ts';
import { warnDevices } from '../accounts/warn-devices.ts';
import type { LegacyClock } from './clock.ts';
import { heirOfLg, legacyOf, procedureOf } from './record.ts';
import type { LegacyParts, LegacyRecord } from './types.ts';

type WalletOutcome = { wallet: number } | { walletError: string };

const ownerIsBack = () => refusal('Владелец на связи — процедура отменена', 409);

export function createExecutor(needs: LegacyParts & { clock: LegacyClock }) {
  const { store, rules, accountEnd, duties, clock, save, now } = needs;
  const once = joinedByName<object>();

  /**
   * The owner's settings, as long as the hand-over may go on. Null when the owner has come back, which is possible
   * until the last moment.
   */
  function stillReady(owner: string): LegacyRecord | null {
    const record = legacyOf(store.getAccount(owner));
    if (!record || clock.cancelIfActive(owner, record)) return null;
    return procedureOf(record).stage === 'ready' ? record : null;
  }

  function passWallet(owner: string, { give }: LegacyRecord, heir: string): WalletOutcome[] {
    const { balance } = store.wallet(owner);
    if (!give.wallet || !rules.isLocal(heir) || !store.hasAccount(heir) || balance <= 0) return [];
    try {
      // The heir's wallet is credited first, since that may be refused. In that case nothing has changed.
      store.credit(heir, balance, { kind: 'legacy-in', from: owner });
      store.debit(owner, balance, { kind: 'legacy-out', to: heir });
      return [{ wallet: balance }];
    } catch (error) {
      return [{ walletError: errorMessage(error) }];
    }
  }

  /**
   * Passes on the owner's rights as an administrator, and returns what became of them. Null when there were none to
   * pass on.
   */
  function passAdmin(owner: string, { give, adminHeir, proc }: LegacyRecord): string | null {
    if (!give.admin || !rules.isAdminUser(owner) || !adminHeir || !store.hasAccount(adminHeir)) return null;
    const isVetoed = Boolean(proc?.adminVetoed);
    if (!isVetoed) store.setAdmin(adminHeir, true);
    store.setAdmin(owner, false);
    return (isVetoed ? 'vetoed' : 'granted') + (rules.adminSet.has(owner) ? '+cfg' : '');
  }

  async function handOnRooms(
    owner: string,
    record: LegacyRecord,
    heir: string,
  ): Promise<RoomOutcome[] | null> {
    const plan = {
      wish: () => (record.give.rooms ? heir : undefined),
      mayJoin: true,
      stays: record.mode === 'memorial',
    };
    // Rooms on other servers come first, since those servers may take long to answer. An owner who comes back in that
    // time keeps the rooms on this server.
    await accountEnd.handover.leaveRemote(owner, record.remoteRooms, plan);
    if (!stillReady(owner)) return null;
    return accountEnd.handover.leaveLocal(owner, plan);
  }

  async function carryOut(owner: string, diedOn: string): Promise<object> {
    const begun = stillReady(owner);
    const heir = begun && heirOfLg(begun);
    if (!heir) throw ownerIsBack();
    save(owner, { ...begun, proc: { ...procedureOf(begun), executing: diedOn } });

    const rooms = await handOnRooms(owner, begun, heir);
    const record = rooms && stillReady(owner);
    if (!record) throw ownerIsBack();

    const { mode, give, sealed } = record;
    const { executing: _, ...proc } = procedureOf(record);
    const witnesses = Object.keys(proc.confirms ?? {});
    const done: LegacyRecord = { ...record, proc: { ...proc, stage: 'done', doneAt: now(), diedOn } };
    const legacySealed = sealed && {
      sealed,
      heir,
      driveManifest: give.archive ? store.getDriveManifest(owner) : null,
    };
    let wallet: WalletOutcome[] = [];
    let adminNote: string | null = null;
    accountEnd.close(
      owner,
      {
        reason: 'legacy',
        state: mode === 'memorial' ? 'memorial' : 'deleted',
        heir,
        witnesses,
        diedOn,
        ...(mode === 'delete' && { legacySealed }),
      },
      () => {
        wallet = passWallet(owner, record, heir);
        adminNote = passAdmin(owner, record);
        save(owner, done);
      },
    );
    announce(owner, done, adminNote, diedOn);
    return { rooms: [...rooms, ...wallet], adminNote, mode };
  }

  function announce(owner: string, record: LegacyRecord, adminNote: string | null, diedOn: string): void {
    const { adminHeir, mode } = record;
    if (adminHeir && adminNote?.startsWith('granted')) {
      warnDevices(needs, adminHeir, { event: 'admin-granted', name: adminHeir });
    }
    duties.pushAccepted(owner, record, 'done', { adminNote });
    duties.tellAdmins(owner, record, { ev: 'admin-done', adminNote });
    duties.note(
      owner,
      `исполнено наследником ${heirOfLg(record)}, дата смерти ${diedOn}, режим ${mode}, админство: ${adminNote ?? '—'}`,
    );
  }

  /** Begins the hand-over, or joins one that is running. */
  const execute = (owner: string, diedOn: string) => once(owner, () => carryOut(owner, diedOn));

  return {
    execute,
    /** Goes on with a hand-over that a crash has interrupted, with the date that the heir gave. */
    async resume(owner: string): Promise<void> {
      const record = legacyOf(store.getAccount(owner));
      const diedOn = record && procedureOf(record).executing;
      if (diedOn) await execute(owner, diedOn);
    },
  };
}
