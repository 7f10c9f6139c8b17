/**
 * Tells owners and trustees of a digital legacy how its procedure stands, here and on other servers, and keeps a log of
 * it.
 */
import { FEDERATION, type Fields } from '@tarvesk/wire';
import { queuedAs } from '../realtime/frames.ts';
import { dutySnap, isAccepted } from './record.ts';
import type { LegacyNeeds, LegacyRecord, Trustee } from './types.ts';

const LOG_KEY = 'legacy-log';
const LOG_KEPT = 500;

export function createDuties(needs: LegacyNeeds) {
  const { store, live, rules, federation, delivery, accountEnd, now, log } = needs;

  /** Tells a user of this server of an event. Connected devices hear it at once, and the others when they connect. */
  function legacyEvLocal(userId: string, event: { ev: string } & Fields): void {
    if (delivery.recipientGone(userId)) return;
    const qid = queuedAs(() => store.pushLegacyEv(userId, event));
    live.notifyEvent(userId, { ...event, type: 'legacy', qid });
  }

  function pushDuty(
    owner: string,
    record: LegacyRecord,
    trustee: Trustee,
    ev: string,
    extra: Fields = {},
  ): void {
    const { userId } = trustee;
    const duty = dutySnap(owner, record, trustee, store.getProfile(owner)?.displayName);
    if (rules.isLocal(userId)) {
      // A trustee whose account has ended is told nothing any more.
      if (delivery.recipientGone(userId)) return;
      if (ev === 'removed') store.delDuty(userId, owner);
      else store.putDuty(userId, owner, duty);
      legacyEvLocal(userId, { ev, owner, duty, ...extra });
      return;
    }
    const domain = rules.domainOf(userId);
    // By `from` and `at` this event replaces older ones for the trustee that still wait in the outbox.
    const event = { ...extra, to: userId, from: owner, at: now(), owner, ev, duty };
    if (domain)
      void federation.federationPost(domain, `${FEDERATION}legacy-evt`, event, { isAfterthought: true });
  }

  return {
    legacyEvLocal,
    pushDuty,
    /** Tells all trustees who have accepted their role of an event. */
    pushAccepted(owner: string, record: LegacyRecord, ev: string, extra?: Fields) {
      for (const trustee of record.trustees.filter(isAccepted)) pushDuty(owner, record, trustee, ev, extra);
    },
    /** Tells the other administrators of an event, if the owner's rights as an administrator are to pass on. */
    tellAdmins(owner: string, { give, adminHeir }: LegacyRecord, event: { ev: string } & Fields) {
      if (!give.admin) return;
      for (const admin of accountEnd.otherAdmins(owner).filter(rules.isLocal))
        legacyEvLocal(admin, { ...event, owner, adminHeir });
    },
    note(owner: string, what: string) {
      log(`наследство ${owner}: ${what}`);
      try {
        const kept: unknown = JSON.parse(store._meta(LOG_KEY) ?? '[]');
        const entries = [...(Array.isArray(kept) ? kept : []), { owner, what, at: now() }];
        store._meta(LOG_KEY, JSON.stringify(entries.slice(-LOG_KEPT)));
      } catch {
        // The entry can't be saved, but the server's own log has it in any case.
      }
    },
  };
}

export type Duties = ReturnType<typeof createDuties>;
