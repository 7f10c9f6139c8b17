/**
 * Whether newcomers get a group's older keys. Who changes that says so under the oldest key he holds, which no newcomer has:
 * at the homeserver's word alone nobody hands them out.
 */
import { type Fields, fieldsOf, numberOr, textOr } from '@tarvesk/wire';
import { setNewest } from '../../../util/newest.ts';
import { boundTo, misplaced } from '../../inbound/binding.ts';
import type { Client } from '../../types/client.ts';
import type { RoomView } from '../room-view.ts';
import { openObject, type SealedObject, sealObject } from './sealed-object.ts';

const MAX_KNOWN = 1000;

/** The latest word on a group's past, and the epoch of the key that proved it. */
export interface PastRule {
  readonly isVisible: boolean;
  readonly at: number;
  readonly epoch: number;
}

export interface PastKeys {
  /** Null while this device holds no key. */
  sealPastRule(roomId: string, isVisible: boolean): SealedObject | null;
  takePastRule(roomId: string, sealed: unknown): void;
  withPastRule(room: RoomView): RoomView;
}

export function pastKeys(c: Client): PastKeys {
  function open(roomId: string, sealed: Fields): (Fields & { epoch: number }) | null {
    const epoch = numberOr(sealed.epoch, 0);
    const key = c.rooms.keys.get(roomId, epoch);
    const rule = key && openObject(key, textOr(sealed.nonce, ''), textOr(sealed.ct, ''));
    return rule && 'visible' in rule && !misplaced(rule, { past: roomId }) ? { ...rule, epoch } : null;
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
      setNewest(c.pastRules, roomId, { isVisible: rule.visible === true, at, epoch }, MAX_KNOWN);
      // The user's later devices have to know it too.
      c.epoch.backupSoon();
      c.delivery.track({});
    },

    withPastRule(room) {
      c.rooms.takePastRule(room.id, room.historyRule);
      return c.pastRules.get(room.id)?.isVisible === false ? { ...room, historyVisible: false } : room;
    },
  };
}
