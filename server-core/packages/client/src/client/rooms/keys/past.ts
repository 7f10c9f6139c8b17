/**
 * Whether newcomers get a group's older keys. Who changes that says so under the oldest key he holds, which no newcomer has:
 * at the homeserver's word alone nobody hands them out.
 */
import { type Fields, fieldsOf, numberOr, textOr } from '@tarvesk/wire';
import { setNewest } from '../../../util/newest.ts';
import { boundTo, misplaced } from '../../inbound/binding.ts';
import type { Client } from '../../types/client.ts';
import { epochOf, keyHoldersOf, type RoomView } from '../room-view.ts';
import { openObject, type SealedObject, sealObject } from './sealed-object.ts';

const MAX_KNOWN = 1000;

/** More would weigh too much in every saved state: whoever stands behind them counts as a newcomer. */
const MAX_MEMBERS = 2000;

/** The latest word on a group's past, and the epoch of the key that proved it. */
export interface PastRule {
  readonly isVisible: boolean;
  readonly at: number;
  readonly epoch: number;
  /**
   * While it is hidden: members to the epoch since which this device has seen them there. 0: they were there before.
   */
  readonly members?: Readonly<Record<string, number>>;
}

export interface PastKeys {
  /** Null while this device holds no key. */
  sealPastRule(roomId: string, isVisible: boolean): SealedObject | null;
  takePastRule(roomId: string, sealed: unknown): void;
  withPastRule(room: RoomView): RoomView;
  /** The user hides the past: whoever was in the group until then may read all of it. */
  noteWitnesses(before: RoomView): void;
  /** The first epoch whose key the member may have. */
  readsSince(room: RoomView, userId: string): number;
}

export function pastKeys(c: Client): PastKeys {
  function open(roomId: string, sealed: Fields): (Fields & { epoch: number }) | null {
    const epoch = numberOr(sealed.epoch, 0);
    const key = c.rooms.keys.get(roomId, epoch);
    const rule = key && openObject(key, textOr(sealed.nonce, ''), textOr(sealed.ct, ''));
    return rule && 'visible' in rule && !misplaced(rule, { past: roomId }) ? { ...rule, epoch } : null;
  }

  function noteMembers(room: RoomView, rule: PastRule, since: number): void {
    const known = new Map(Object.entries(rule.members ?? {}));
    const holders = keyHoldersOf(room).slice(0, MAX_MEMBERS);
    if (holders.length === known.size && holders.every((user) => known.has(user)) && since > 0) return;
    const members = Object.fromEntries(holders.map((user) => [user, since && (known.get(user) ?? since)]));
    c.pastRules.set(room.id, { ...rule, members });
    c.delivery.track({});
  }

  return {
    sealPastRule(roomId, isVisible) {
      const proven = c.rooms.keys.proven(roomId);
      const epoch = c.pastRules.get(roomId)?.epoch ?? proven[0]?.epoch ?? 0;
      const hex = c.rooms.keys.get(roomId, epoch);
      if (!hex) return null;
      // Later than the last one, whatever the clocks say.
      const at = Math.max(c.nowMs(), (c.pastRules.get(roomId)?.at ?? 0) + 1);
      return sealObject(boundTo({ visible: isVisible, at }, { past: roomId }), { epoch, hex });
    },

    takePastRule(roomId, sealed) {
      const rule = open(roomId, fieldsOf(sealed));
      const known = c.pastRules.get(roomId);
      const at = numberOr(rule?.at, 0);
      if (!rule || at <= (known?.at ?? 0)) return;
      const { epoch } = rule;
      if (
        known &&
        epoch !== known.epoch &&
        !(epoch < known.epoch && c.rooms.keys.proven(roomId).some((key) => key.epoch === epoch))
      )
        return;
      const isVisible = rule.visible === true;
      const members = isVisible || known?.isVisible ? {} : { members: known?.members ?? {} };
      setNewest(c.pastRules, roomId, { isVisible, at, epoch, ...members }, MAX_KNOWN);
      // The user's later devices have to know it too.
      c.epoch.backupSoon();
      c.delivery.track({});
    },

    withPastRule(room) {
      c.rooms.takePastRule(room.id, room.historyRule);
      const rule = c.pastRules.get(room.id);
      if (rule?.isVisible !== false) return room;
      // A homeserver that names an old epoch would make newcomers members of that time.
      noteMembers(room, rule, Math.max(epochOf(room), ...Object.keys(c.rooms.keys.of(room.id)).map(Number)));
      return { ...room, historyVisible: false };
    },

    noteWitnesses(before) {
      const rule = c.pastRules.get(before.id);
      if (rule?.isVisible === false) noteMembers(before, rule, 0);
    },

    readsSince(room, userId) {
      if (room.historyVisible !== false) return 0;
      return c.pastRules.get(room.id)?.members?.[userId] ?? epochOf(room);
    },
  };
}
