/** Tells owners and trustees how a procedure stands, here and on other servers, and keeps the log of it. */
import { OwnerTree } from '@tarvesk/basics';
import { FEDERATION, type Fields } from '@tarvesk/wire';
import { payerOf } from '../delivery/index.ts';
import { queuedAs } from '../realtime/frames.ts';
import { dutySnap, isAccepted } from './record.ts';
import type { LegacyNeeds, LegacyRecord, Trustee } from './types.ts';

const LOG_KEY = 'legacy-log';
const LOG_KEPT = 500;
/** The user's devices read all of it at once. */
const MAX_DUTIES = 200;

export function createDuties(needs: LegacyNeeds) {
  const { store, live, rules, federation, delivery, accountEnd, now, log } = needs;

  /** Waits for the user's devices, and reaches those that are connected at once. */
  function legacyEvLocal(userId: string, event: { ev: string } & Fields): void {
    if (delivery.recipientGone(userId)) return;
    const qid = queuedAs(() => store.pushLegacyEv(userId, event));
    live.notifyEvent(userId, { ...event, type: 'legacy', qid });
  }

  /** Whoever invents owners leaves room for those of other homeservers. */
  function hasRoomFor(userId: string, owner: string): boolean {
    if (store.hasDuty(userId, owner)) return true;
    const held = new OwnerTree();
    for (const other of store.dutyOwners(userId)) held.add(payerOf(rules, other).owner, 1);
    return held.roomFor(payerOf(rules, owner).owner, MAX_DUTIES - held.weight) >= 1;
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
      // Of a trustee who has left nothing may come back.
      if (delivery.recipientGone(userId)) return;
      if (ev === 'removed') store.delDuty(userId, owner);
      else if (hasRoomFor(userId, owner)) store.putDuty(userId, owner, duty);
      else return;
      legacyEvLocal(userId, { ev, owner, duty, ...extra });
      return;
    }
    const domain = rules.domainOf(userId);
    // By sender and time the outbox knows which waiting events this one replaces.
    const event = { ...extra, to: userId, from: owner, at: now(), owner, ev, duty };
    if (domain)
      void federation.federationPost(domain, `${FEDERATION}legacy-evt`, event, { isAfterthought: true });
  }

  return {
    legacyEvLocal,
    pushDuty,
    /** Whether the owner may entrust something to the user. */
    hasRoomFor,
    /** To the trustees who have accepted. */
    pushAccepted(owner: string, record: LegacyRecord, ev: string, extra?: Fields) {
      for (const trustee of record.trustees.filter(isAccepted)) pushDuty(owner, record, trustee, ev, extra);
    },
    /** To the owner's fellow administrators, when his rights are to pass on. */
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
        // The log of the server has the line.
      }
    },
  };
}

export type Duties = ReturnType<typeof createDuties>;
