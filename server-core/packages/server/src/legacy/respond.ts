/** Takes what trustees answer about owners on this server. */
import { refusal } from '@tarvesk/basics';
import type { LegacyClock } from './clock.ts';
import { CONFIRMATIONS_NEEDED, isAccepted, legacyOf, procedureOf, validDiedOn } from './record.ts';
import type { LegacyParts, LegacyRecord, Procedure, Trustee } from './types.ts';

/** How long after the hand-over the heir may correct the date of death. */
const LEGACY_FIX_MS = 30 * 86_400_000;

/**
 * The dependencies of the responder. `execute` comes from the executor and `clock` is the object
 * that the executor also uses, so both judge in the same way whether an owner is back.
 */
interface RespondNeeds extends LegacyParts {
  clock: LegacyClock;
  execute: (owner: string, diedOn: string) => Promise<object>;
  /**
   * How long an owner still has to come back after the second confirmation, in milliseconds. The
   * default is 30 days.
   */
  waitMs: number;
}

/** A trustee's answer about an owner, together with the owner's settings. */
interface Answer {
  readonly owner: string;
  readonly record: LegacyRecord;
  readonly trustee: Trustee;
  /**
   * Passed on as the trustee sent it, unchecked. Only the actions that use a date put it through
   * `validDiedOn`.
   */
  readonly diedOn: unknown;
}

type Action = (answer: Answer) => object | Promise<object>;

/**
 * The calendar day in UTC, as YYYY-MM-DD. A time of 23:30 UTC on March 4 gives March 4, even where
 * the local date is already March 5.
 */
const dateOf = (at: number): string => new Date(at).toISOString().slice(0, 10);

export function createResponder(needs: RespondNeeds) {
  const { store, rules, duties, clock, save, execute, waitMs, now } = needs;

  // Returns a copy with one trustee replaced, matched by `userId`. The order of the trustees stays
  // the same, and the given record isn't changed.
  const withTrustee = (record: LegacyRecord, changed: Trustee): LegacyRecord => ({
    ...record,
    trustees: record.trustees.map((trustee) => (trustee.userId === changed.userId ? changed : trustee)),
  });

  /** Takes a trustee's confirmation of the death back, but only while the trustees are still being asked. */
  function withdrawn(proc: Procedure, userId: string): Procedure {
    // Leaves this trustee's entry out of a copy. Without such an entry the copy has the same
    // content as before.
    const { [userId]: _, ...confirms } = proc.confirms ?? {};
    return proc.stage === 'asked' ? { ...proc, confirms } : proc;
  }

  // Builds the action for accepting or declining the role. A trustee who declines while the
  // question is open also loses their confirmation, so the count can't include somebody who has
  // left. From `waiting` on, confirmations stay as they are.
  const agree =
    (status: 'accepted' | 'declined'): Action =>
    ({ owner, record, trustee }) => {
      const answered: Trustee = { ...trustee, status, answeredAt: now() };
      const proc = procedureOf(record);
      const updated: LegacyRecord = {
        ...withTrustee(record, answered),
        proc: status === 'declined' ? withdrawn(proc, trustee.userId) : proc,
      };
      save(owner, updated);
      duties.pushDuty(owner, updated, answered, status === 'accepted' ? 'accepted' : 'removed');
      duties.legacyEvLocal(owner, { ev: `trustee-${status}`, trustee: trustee.userId });
      return { status };
    };

  // One trustee's word is enough to stop the procedure in `asked`, `waiting` or `ready`. A running
  // hand-over is still in `ready`, and it reads the record again after each wait for rooms.
  const alive: Action = ({ owner, record, trustee: { userId } }) => {
    const { stage } = procedureOf(record);
    if (stage === 'idle' || stage === 'done') return { noop: true };
    clock.legacyCancel(owner, record, `alive:${userId}`);
    duties.legacyEvLocal(owner, { ev: 'alive-by', trustee: userId });
    return { cancelled: true };
  };

  const unknown: Action = ({ owner, record, trustee }) => {
    const proc = procedureOf(record);
    if (proc.stage !== 'asked') throw refusal('Сейчас вопроса нет', 409);
    // The answer replaces an earlier `confirm` of the same trustee, and `withdrawn` takes that
    // confirmation out of the count.
    const answers = { ...proc.answers, [trustee.userId]: 'unknown' as const };
    const updated: LegacyRecord = {
      ...record,
      proc: { ...withdrawn(proc, trustee.userId), answers },
    };
    save(owner, updated);
    duties.pushDuty(owner, updated, trustee, 'update');
    return {};
  };

  // Only spreads the news that the wait has begun. The caller must have saved the new stage
  // before.
  function startWait(owner: string, record: LegacyRecord, waitUntil: number): void {
    duties.legacyEvLocal(owner, { ev: 'waiting', waitUntil });
    duties.pushAccepted(owner, record, 'waiting');
    if (rules.isAdminUser(owner)) duties.tellAdmins(owner, record, { ev: 'admin-veto-open', waitUntil });
    duties.note(owner, 'два подтверждения — 30 дней ожидания');
  }

  const confirm: Action = ({ owner, record, trustee: { userId } }) => {
    const proc = procedureOf(record);
    if (proc.stage === 'idle') throw refusal('Владелец на связи — подтверждать нечего', 409);
    if (proc.stage !== 'asked') throw refusal('Подтверждение уже получено', 409);
    const confirms = { ...proc.confirms, [userId]: now() };
    const answers = { ...proc.answers, [userId]: 'confirm' as const };
    // Confirmations are keyed by trustee, so repeating one only renews its time. The first trustee
    // gives 1 of 2 and the stage stays `asked`. The second gives 2 of 2 and the stage becomes
    // `waiting`. With a wait of 30 days, a second confirmation on March 1 sets `waitUntil` to
    // March 31.
    const enough = Object.keys(confirms).length >= CONFIRMATIONS_NEEDED;
    const waitUntil = now() + waitMs;
    const updated: LegacyRecord = {
      ...record,
      proc: { ...proc, confirms, answers, ...(enough && { stage: 'waiting', waitUntil }) },
    };
    save(owner, updated);
    if (enough) startWait(owner, updated, waitUntil);
    else duties.pushAccepted(owner, updated, 'update');
    return { stage: procedureOf(updated).stage, waitUntil: enough ? waitUntil : null };
  };

  // The stage decides, not the clock: even after `waitUntil` has passed, the heir is refused until
  // the stage has become `ready`.
  const carryOut: Action = async ({ owner, record, trustee, diedOn }) => {
    if (trustee.role !== 'heir') throw refusal('Исполняет только наследник', 403);
    const { stage, waitUntil = 0 } = procedureOf(record);
    if (stage === 'waiting') {
      throw refusal(`Идут 30 дней ожидания — исполнить можно после ${dateOf(waitUntil)}`, 409);
    }
    if (stage !== 'ready') throw refusal('Процедура не дошла до исполнения', 409);
    const wrong = validDiedOn(diedOn, store.getLastSeen(owner), now());
    if (wrong) throw refusal(wrong);
    return execute(owner, String(diedOn));
  };

  const sealed: Action = ({ owner, record, trustee }) => {
    if (trustee.role !== 'heir') throw refusal('Только наследник', 403);
    // The tombstone counts as well as the stage, so either of them is enough to open the letter.
    const isDone = procedureOf(record).stage === 'done' || store.getTombstone(owner)?.reason === 'legacy';
    if (!isDone) throw refusal('Письмо откроется после исполнения', 409);
    const driveManifest = record.give.archive ? store.getDriveManifest(owner) : null;
    return { sealed: record.sealed, driveManifest };
  };

  const ACTIONS: Readonly<Record<string, Action>> = { alive, unknown, confirm, execute: carryOut, sealed };

  // Corrects the date after the hand-over. The heir is checked against the tombstone, because the
  // owner's record may no longer exist.
  function fixDiedOn(owner: string, from: string, diedOn: unknown): object {
    const tombstone = store.getTombstone(owner);
    if (tombstone?.reason !== 'legacy' || tombstone.heir !== from) throw refusal('Только наследник', 403);
    if (now() - tombstone.at > LEGACY_FIX_MS) {
      throw refusal('Прошло больше 30 дней — дату теперь меняет только администратор сервера', 409);
    }
    const wrong = validDiedOn(diedOn, store.getLastSeen(owner), now());
    if (wrong) throw refusal(wrong);
    store.putTombstone(owner, { ...tombstone, diedOn: String(diedOn) });
    const record = legacyOf(store.getAccount(owner));
    // Trustees are shown the date from the record, so it has to change along with the tombstone.
    if (record) save(owner, { ...record, proc: { ...procedureOf(record), diedOn: String(diedOn) } });
    return { diedOn };
  }

  return {
    async legacyRespond(owner: string, from: string, action: string, diedOn?: unknown): Promise<object> {
      if (!rules.isLocal(owner)) throw refusal('Владелец не на этом сервере');
      const record = legacyOf(store.getAccount(owner));
      // With a tombstone but no record, only `fix-died-on` can get further. Other actions end at
      // the trustee check below.
      if (!record && !store.getTombstone(owner)) throw refusal('Наследство не настроено', 404);
      if (action === 'fix-died-on') return fixDiedOn(owner, from, diedOn);

      const trustee = record?.trustees.find(({ userId }) => userId === from);
      if (!record || !trustee) throw refusal('Вы не доверенное лицо этого человека', 403);
      if (action === 'accept' || action === 'decline') {
        return agree(action === 'accept' ? 'accepted' : 'declined')({ owner, record, trustee, diedOn });
      }
      if (!isAccepted(trustee)) throw refusal('Сначала примите роль доверенного лица', 409);
      // `Object.hasOwn` keeps inherited names such as `toString` from being taken for actions.
      const answer = Object.hasOwn(ACTIONS, action) ? ACTIONS[action] : undefined;
      if (!answer) throw refusal('Неизвестное действие');
      // The hourly look at all owners may not have noticed yet that this one is back. Without this check, an owner who
      // came back five minutes ago could be declared dead.
      const isBack = (action === 'confirm' || action === 'execute') && clock.cancelIfActive(owner, record);
      // Cancelling may have saved a new record. It is read again, so that the action sees the
      // current stage and doesn't write the old procedure back.
      const current = isBack ? legacyOf(store.getAccount(owner)) : record;
      return answer({ owner, record: current ?? record, trustee, diedOn });
    },

    /** The sealed letter of an owner whose account was deleted. Null for everybody but the heir. */
    legacySealedFromTomb(owner: string, from: string): object | null {
      // The tombstone has a letter only if the account was closed in `delete` mode and the owner
      // left one. Otherwise this gives null, and the caller turns to `legacyRespond`.
      const { reason, heir, legacySealed } = store.getTombstone(owner) ?? {};
      if (reason !== 'legacy' || heir !== from || !legacySealed) return null;
      const { sealed = null, driveManifest = null } = legacySealed as Record<string, unknown>;
      return { sealed, driveManifest };
    },
  };
}

export type LegacyResponder = ReturnType<typeof createResponder>;
