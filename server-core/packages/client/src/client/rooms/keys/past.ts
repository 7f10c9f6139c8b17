/**
 * Whether newcomers get a group's older keys. Who changes that says so under the oldest key he holds, which no newcomer has:
 * at the homeserver's word alone nobody hands them out.
 */
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { cutOr, type Fields, fieldsOf, numberOr, textOr } from '@tarvesk/wire';
import { boundTo, misplaced } from '../../inbound/binding.ts';
import { HOMES_CLOCKS_MS } from '../../net/server-clock.ts';
import type { Client } from '../../types/client.ts';
import { epochOf, keyHoldersOf, type RoomView } from '../room-view.ts';
import { openObject, type SealedObject, sealObject } from './sealed-object.ts';

/** More would weigh too much in every saved state: whoever stands behind them counts as a newcomer. */
const MAX_MEMBERS = 2000;
/** Homeservers store a word of 2 KB. In larger groups everybody counts as there since the past was hidden. */
const MAX_WITNESSES = 250;
const TRACE = /.{6}/g;
const TRACE_LENGTH = 6;

/** Of a member, as only those can compute it who hold the key. */
const traceOf = (hex: string, userId: string): string =>
  bytesToHex(sha256(utf8(`${hex} ${userId}`))).slice(0, TRACE_LENGTH);

/** The latest word on a group's past, and the epoch of the key that proved it. */
export interface PastRule {
  readonly isVisible: boolean;
  readonly at: number;
  readonly epoch: number;
  /** The traces of those who were there when it was hidden. */
  readonly witnesses?: string;
  /** While it is hidden: members to the epoch since which they are there. 0: they were there before. */
  readonly members?: Readonly<Record<string, number>>;
}

export interface PastKeys {
  /** Null while this device holds no key. */
  sealPastRule(before: RoomView, isVisible: boolean): SealedObject | null;
  takePastRule(roomId: string, sealed: unknown): void;
  withPastRule(room: RoomView): RoomView;
  /** The first epoch whose key the member may have. */
  readsSince(room: RoomView, userId: string): number;
}

export function pastKeys(c: Client): PastKeys {
  /** A homeserver that names an old epoch would make newcomers members of that time. */
  const newestEpoch = (room: RoomView): number =>
    Math.max(epochOf(room), c.rooms.keys.proven(room.id).at(-1)?.epoch ?? 0);

  function open(roomId: string, sealed: Fields): (Fields & { epoch: number }) | null {
    const epoch = numberOr(sealed.epoch, 0);
    const key = c.rooms.keys.get(roomId, epoch);
    const rule = key && openObject(key, textOr(sealed.nonce, ''), textOr(sealed.ct, ''));
    return rule && 'visible' in rule && !misplaced(rule, { past: roomId }) ? { ...rule, epoch } : null;
  }

  function noteMembers(room: RoomView, rule: PastRule): void {
    const everybody = keyHoldersOf(room);
    // A view without its lists doesn't say that anybody has left.
    if (!everybody.includes(c.userId)) return;
    const holders = everybody.slice(0, MAX_MEMBERS);
    const known = new Map(Object.entries(rule.members ?? {}));
    if (holders.length === known.size && holders.every((user) => known.has(user))) return;
    // A new device knows the rule before it has the keys.
    const hex = c.rooms.keys.get(room.id, rule.epoch);
    if (!hex) return;
    // Who comes back is a newcomer, too.
    const witnesses = new Set(rule.members ? [] : rule.witnesses?.match(TRACE));
    const epoch = newestEpoch(room);
    const since = (user: string): number => (witnesses.has(traceOf(hex, user)) ? 0 : epoch);
    const members = Object.fromEntries(holders.map((user) => [user, known.get(user) ?? since(user)]));
    c.pastRules.set(room.id, { ...rule, members });
    c.delivery.track({});
  }

  return {
    sealPastRule(before, isVisible) {
      const known = c.pastRules.get(before.id);
      const epoch = known?.epoch ?? c.rooms.keys.proven(before.id)[0]?.epoch ?? 0;
      const hex = c.rooms.keys.get(before.id, epoch);
      if (!hex) return null;
      const there = before.historyVisible === false ? [] : keyHoldersOf(before);
      const traces = there.length > MAX_WITNESSES ? '' : there.map((user) => traceOf(hex, user)).join('');
      const witnesses = isVisible ? '' : traces || known?.witnesses;
      // Later than the last one, whatever the clocks say.
      const at = Math.max(c.nowMs(), (known?.at ?? 0) + 1);
      const rule = { visible: isVisible, at, ...(witnesses && { witnesses }) };
      return sealObject(boundTo(rule, { past: before.id }), { epoch, hex });
    },

    takePastRule(roomId, sealed) {
      const rule = open(roomId, fieldsOf(sealed));
      const known = c.pastRules.get(roomId);
      const at = numberOr(rule?.at, 0);
      const last = known?.at ?? 0;
      // After a word from the end of time none would ever count again.
      if (!rule || at <= last || at > Math.max(c.nowMs(), last) + HOMES_CLOCKS_MS) return;
      const { epoch } = rule;
      if (
        known &&
        epoch !== known.epoch &&
        !(epoch < known.epoch && c.rooms.keys.proven(roomId).some((key) => key.epoch === epoch))
      )
        return;
      const isVisible = rule.visible === true;
      const witnesses = cutOr(rule.witnesses, MAX_WITNESSES * TRACE_LENGTH, '');
      const kept = !isVisible && known?.isVisible === false && known.members;
      const newest = {
        isVisible,
        at,
        epoch,
        ...(witnesses && { witnesses }),
        ...(kept && { members: kept }),
      };
      c.pastRules.set(roomId, newest);
      // The user's later devices have to know it too.
      c.epoch.backupSoon();
      c.delivery.track({});
    },

    withPastRule(room) {
      c.rooms.takePastRule(room.id, room.historyRule);
      const rule = c.pastRules.get(room.id);
      if (rule?.isVisible !== false) return room;
      noteMembers(room, rule);
      return { ...room, historyVisible: false };
    },

    readsSince(room, userId) {
      if (room.historyVisible !== false) return 0;
      // Whoever was seen while the homeserver named too high a number still gets the present key.
      const newest = newestEpoch(room);
      return Math.min(c.pastRules.get(room.id)?.members?.[userId] ?? newest, newest);
    },
  };
}
