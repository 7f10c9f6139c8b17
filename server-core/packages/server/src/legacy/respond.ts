/** What trustees answer to an owner's server. */
import { errorMessage } from '@tarvesk/basics';
import { Reply, refuse } from '@tarvesk/service';
import type { LegacyClock } from './clock.ts';
import { CONFIRMATIONS_NEEDED, isAccepted, legacyOf, procedureOf, validDiedOn } from './record.ts';
import type { LegacyParts, LegacyRecord, Procedure, Trustee } from './types.ts';

/** How long the heir may correct the date of death. */
const LEGACY_FIX_MS = 30 * 86_400_000;

interface RespondNeeds extends LegacyParts {
  clock: LegacyClock;
  execute: (owner: string, diedOn: string) => Promise<Reply>;
  waitMs: number;
}

/** One answer of one trustee, whose role has been looked up. */
interface Answer {
  readonly owner: string;
  readonly record: LegacyRecord;
  readonly trustee: Trustee;
  readonly diedOn: unknown;
}

type Action = (answer: Answer) => Reply | Promise<Reply>;

const ok = (data: object = {}): Reply => new Reply(200, { ok: true, ...data });

const dateOf = (at: number): string => new Date(at).toISOString().slice(0, 10);

export function createResponder(needs: RespondNeeds) {
  const { store, rules, accountEnd, duties, clock, save, execute, waitMs, now } = needs;

  const withTrustee = (record: LegacyRecord, changed: Trustee): LegacyRecord => ({
    ...record,
    trustees: record.trustees.map((trustee) => (trustee.userId === changed.userId ? changed : trustee)),
  });

  /** While the question stands, whoever takes a confirmation back no longer counts. */
  function withdrawn(proc: Procedure, userId: string): Procedure {
    const { [userId]: _, ...confirms } = proc.confirms ?? {};
    return proc.stage === 'asked' ? { ...proc, confirms } : proc;
  }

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
      return ok({ status });
    };

  const alive: Action = ({ owner, record, trustee: { userId } }) => {
    const { stage } = procedureOf(record);
    if (stage === 'idle' || stage === 'done') return ok({ noop: true });
    clock.legacyCancel(owner, record, `alive:${userId}`);
    duties.legacyEvLocal(owner, { ev: 'alive-by', trustee: userId });
    return ok({ cancelled: true });
  };

  const unknown: Action = ({ owner, record, trustee }) => {
    const proc = procedureOf(record);
    if (proc.stage !== 'asked') return refuse(409, 'Сейчас вопроса нет');
    const answers = { ...proc.answers, [trustee.userId]: 'unknown' as const };
    const updated: LegacyRecord = {
      ...record,
      proc: { ...withdrawn(proc, trustee.userId), answers },
    };
    save(owner, updated);
    duties.pushDuty(owner, updated, trustee, 'update');
    return ok();
  };

  function startWait(owner: string, record: LegacyRecord, waitUntil: number): void {
    duties.legacyEvLocal(owner, { ev: 'waiting', waitUntil });
    duties.pushAccepted(owner, record, 'waiting');
    if (record.give.admin && rules.isAdminUser(owner)) {
      for (const admin of accountEnd.otherAdmins(owner).filter(rules.isLocal)) {
        duties.legacyEvLocal(admin, { ev: 'admin-veto-open', owner, adminHeir: record.adminHeir, waitUntil });
      }
    }
    duties.note(owner, 'два подтверждения — 30 дней ожидания');
  }

  const confirm: Action = ({ owner, record, trustee: { userId } }) => {
    const proc = procedureOf(record);
    if (proc.stage === 'idle') return refuse(409, 'Владелец на связи — подтверждать нечего');
    if (proc.stage !== 'asked') return refuse(409, 'Подтверждение уже получено');
    const confirms = { ...proc.confirms, [userId]: now() };
    const answers = { ...proc.answers, [userId]: 'confirm' as const };
    const enough = Object.keys(confirms).length >= CONFIRMATIONS_NEEDED;
    const waitUntil = now() + waitMs;
    const updated: LegacyRecord = {
      ...record,
      proc: { ...proc, confirms, answers, ...(enough && { stage: 'waiting', waitUntil }) },
    };
    save(owner, updated);
    if (enough) startWait(owner, updated, waitUntil);
    else duties.pushAccepted(owner, updated, 'update');
    return ok({ stage: procedureOf(updated).stage, waitUntil: enough ? waitUntil : null });
  };

  const carryOut: Action = async ({ owner, record, trustee, diedOn }) => {
    if (trustee.role !== 'heir') return refuse(403, 'Исполняет только наследник');
    const { stage, waitUntil = 0 } = procedureOf(record);
    if (stage === 'waiting') {
      return refuse(409, `Идут 30 дней ожидания — исполнить можно после ${dateOf(waitUntil)}`);
    }
    if (stage !== 'ready') return refuse(409, 'Процедура не дошла до исполнения');
    const wrong = validDiedOn(diedOn, store.getLastSeen(owner), now());
    if (wrong) return refuse(400, wrong);
    try {
      return await execute(owner, String(diedOn));
    } catch (error) {
      return refuse(500, errorMessage(error));
    }
  };

  const sealed: Action = ({ owner, record, trustee }) => {
    if (trustee.role !== 'heir') return refuse(403, 'Только наследник');
    const isDone = procedureOf(record).stage === 'done' || store.getTombstone(owner)?.reason === 'legacy';
    if (!isDone) return refuse(409, 'Письмо откроется после исполнения');
    const driveManifest = record.give.archive ? store.getDriveManifest(owner) : null;
    return new Reply(200, { sealed: record.sealed, driveManifest });
  };

  const ACTIONS: Readonly<Record<string, Action>> = { alive, unknown, confirm, execute: carryOut, sealed };

  function fixDiedOn(owner: string, from: string, diedOn: unknown): Reply {
    const tombstone = store.getTombstone(owner);
    if (tombstone?.reason !== 'legacy' || tombstone.heir !== from) return refuse(403, 'Только наследник');
    if (now() - tombstone.at > LEGACY_FIX_MS) {
      return refuse(409, 'Прошло больше 30 дней — дату теперь меняет только администратор сервера');
    }
    const wrong = validDiedOn(diedOn, store.getLastSeen(owner), now());
    if (wrong) return refuse(400, wrong);
    store.putTombstone(owner, { ...tombstone, diedOn: String(diedOn) });
    const record = legacyOf(store.getAccount(owner));
    if (record) save(owner, { ...record, proc: { ...procedureOf(record), diedOn: String(diedOn) } });
    return ok({ diedOn });
  }

  return {
    async legacyRespond(owner: string, from: string, action: string, diedOn?: unknown): Promise<Reply> {
      if (!rules.isLocal(owner)) return refuse(400, 'Владелец не на этом сервере');
      const record = legacyOf(store.getAccount(owner));
      if (!record && !store.getTombstone(owner)) return refuse(404, 'Наследство не настроено');
      if (action === 'fix-died-on') return fixDiedOn(owner, from, diedOn);

      const trustee = record?.trustees.find(({ userId }) => userId === from);
      if (!record || !trustee) return refuse(403, 'Вы не доверенное лицо этого человека');
      if (action === 'accept' || action === 'decline') {
        return agree(action === 'accept' ? 'accepted' : 'declined')({ owner, record, trustee, diedOn });
      }
      if (!isAccepted(trustee)) return refuse(409, 'Сначала примите роль доверенного лица');
      const answer = Object.hasOwn(ACTIONS, action) ? ACTIONS[action] : undefined;
      if (!answer) return refuse(400, 'Неизвестное действие');
      // The hourly clock alone would let an owner who came back five minutes ago be declared dead.
      const isBack = (action === 'confirm' || action === 'execute') && clock.cancelIfActive(owner, record);
      const current = isBack ? legacyOf(store.getAccount(owner)) : record;
      return answer({ owner, record: current ?? record, trustee, diedOn });
    },

    /** After a deletion the letter lies in the tombstone; null when there is none for this reader. */
    legacySealedFromTomb(owner: string, from: string): Reply | null {
      const { reason, heir, legacySealed } = store.getTombstone(owner) ?? {};
      if (reason !== 'legacy' || heir !== from || !legacySealed) return null;
      const { sealed = null, driveManifest = null } = legacySealed as Record<string, unknown>;
      return new Reply(200, { sealed, driveManifest });
    },
  };
}

export type LegacyResponder = ReturnType<typeof createResponder>;
