/** The digital legacy: who is asked when an owner has been silent for long, and what then becomes of the account. */
import { refusal } from '@tarvesk/basics';
import { numberFromEnv } from '../config/sources.ts';
import { createClock } from './clock.ts';
import { createLegacySettings } from './configure.ts';
import { createDuties } from './duties.ts';
import { createExecutor } from './execute.ts';
import { legacyOf, procedureOf } from './record.ts';
import { createResponder } from './respond.ts';
import { createTrusteeSide } from './trustee.ts';
import type { LegacyNeeds, LegacyRecord } from './types.ts';

const MONTH_MS = 30 * 86_400_000;

export function createLegacy(needs: LegacyNeeds) {
  const { store, now } = needs;
  const monthMs = numberFromEnv('TARVESK_LEGACY_MONTH_MS', MONTH_MS, 50);
  const waitMs = numberFromEnv('TARVESK_LEGACY_WAIT_MS', MONTH_MS, 50);
  const save = (owner: string, record: LegacyRecord | null): void => {
    store._updateAccount(owner, { legacy: record && { ...record, updatedAt: now() } });
  };

  const duties = createDuties(needs);
  const shared = { ...needs, duties, save };
  const clock = createClock({ ...shared, monthMs, resume: (owner) => executor.resume(owner) });
  const executor = createExecutor({ ...shared, clock });
  const responder = createResponder({
    ...shared,
    clock,
    waitMs,
    execute: executor.execute,
  });

  return {
    ...createLegacySettings({ ...shared, monthMs }),
    ...createTrusteeSide({ ...shared, responder }),
    /** Looks at every owner: counts the silence, and goes on with hand-overs that a crash has interrupted. */
    runLegacy: clock.runLegacy,

    /** An administrator stops the hand-over of another administrator's rights. The rest of the procedure goes on. */
    veto(target: unknown, admin: string): void {
      const owner = typeof target === 'string' && needs.rules.isLocal(target) ? target : '';
      const record = owner === admin ? null : legacyOf(store.getAccount(owner));
      if (!record) throw refusal('Нет такой процедуры', 404);
      const proc = procedureOf(record);
      if (proc.stage !== 'waiting') throw refusal('Отменить можно только в 30 дней ожидания', 409);
      const vetoed: LegacyRecord = { ...record, proc: { ...proc, adminVetoed: { by: admin, at: now() } } };
      save(owner, vetoed);
      duties.pushAccepted(owner, vetoed, 'update');
      duties.note(owner, `админ ${admin} отменил передачу прав администратора`);
    },
  };
}

export type Legacy = ReturnType<typeof createLegacy>;
