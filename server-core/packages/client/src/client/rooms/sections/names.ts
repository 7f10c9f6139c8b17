/** Names and icons of sections: sealed with the room's key, so that the homeserver sees ids only. */
import { asText, fieldsOf, nonEmpty, numberOr, textOr } from '@tarvesk/wire';
import { isManager, secList } from '../../../room-rights/index.ts';
import type { Client } from '../../types/client.ts';
import { openObject } from '../keys/opening.ts';
import { epochOf, type RoomView, type SectionView } from '../room-view.ts';
import { type RoomKey, type SealedObject, sealObject } from '../shared-key/sending.ts';

const MAX_NAME = 64;
const MAX_ICON = 8;

export interface SectionLabel {
  readonly name: string;
  readonly icon: string | null;
}

export interface SectionNameMembers {
  /** What names are sealed with now. */
  _rootKeyNow(room: RoomView): Promise<RoomKey>;
  _encSecMeta(room: RoomView, label: { name?: unknown; icon?: unknown }): Promise<SealedObject>;
  /** Null as long as the room's key is not loaded. */
  secMeta(roomId: string, section: SectionView): SectionLabel | null;
  secName(roomId: string, section: SectionView): string | null;
  /** Newcomers to a group with hidden history get no older keys: a manager's device seals the names with today's. */
  _renewSecNames(room: RoomView): Promise<void>;
  sectionsOf(roomId: string, room?: RoomView): Promise<(SectionView & { name: string | null })[]>;
}

type Needs = Pick<
  Client,
  | '_encSecMeta'
  | '_rootKeyNow'
  | '_secOp'
  | 'userId'
  | 'ensureChannelKeys'
  | 'getRoom'
  | 'rooms'
  | 'secMeta'
  | 'secName'
>;

export function sectionNames(c: Needs): SectionNameMembers {
  /** Ciphertext to what it says. */
  const opened = new Map<string, SectionLabel>();

  return {
    async _rootKeyNow(room) {
      const key = await c.rooms.rootKey(room);
      if (!key) throw new Error('Нет ключа канала — имя подпапки не зашифровать');
      return key;
    },

    async _encSecMeta(room, { name, icon }) {
      const n = asText(name).trim().slice(0, MAX_NAME);
      const i = asText(icon).slice(0, MAX_ICON);
      return sealObject({ n, ...(i && { i }) }, await c._rootKeyNow(room));
    },

    secMeta(roomId, { meta }) {
      const { ct, nonce, epoch } = fieldsOf(meta);
      if (typeof ct !== 'string' || !ct) return null;
      const known = opened.get(ct);
      if (known) return known;
      const key = c.rooms.keys.get(roomId, numberOr(epoch, 0));
      const object = key && openObject(key, textOr(nonce, ''), ct);
      if (!object) return null;
      const label = { name: textOr(object.n, ''), icon: nonEmpty(object.i) };
      opened.set(ct, label);
      return label;
    },

    secName: (roomId, section) => c.secMeta(roomId, section)?.name ?? null,

    async _renewSecNames(room) {
      if (room.historyVisible !== false || !isManager(room, c.userId)) return;
      for (const section of secList(room)) {
        const label = fieldsOf(section.meta).epoch === epochOf(room) ? null : c.secMeta(room.id, section);
        if (!label) continue;
        const meta = await c._encSecMeta(room, label);
        await c._secOp(room.id, 'sec-update', { id: section.id, meta });
      }
    },

    async sectionsOf(roomId, room) {
      const view = room ?? (await c.getRoom(roomId));
      await c.ensureChannelKeys(roomId);
      return secList(view).map((section) => ({ ...section, name: c.secName(roomId, section) }));
    },
  };
}
