/** Makes, changes and removes sections. */
import { AppError, errorMessage, inTurnByName } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { type Fields, isFields, listOf, nonEmpty } from '@tarvesk/wire';
import { canReadSec, type SectionRule, secById, secList, secOpen } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import { changesSince } from '../../sync/with-changes.ts';
import type { Client } from '../../types/client.ts';
import { secKeyRoom } from '../keys/circle.ts';
import { isClosedSection, type RoomView } from '../room-view.ts';

type Writers = 'owners' | 'all';

interface SectionChoice {
  readonly name?: string;
  readonly icon?: string | null;
  readonly parentId?: string | null;
  readonly rule?: Partial<SectionRule> | null;
  readonly owners?: readonly string[] | null;
  readonly comments?: boolean;
  /** Absent: only the owners, when there are any. */
  readonly write?: Writers;
}

export interface SectionManagingMembers {
  secCreate(roomId: string, section: SectionChoice): Promise<Fields>;
  /**
   * Changes only what is given. `read`: the room from which the lists were made. What others have changed in them since then
   * stays.
   */
  secUpdate(
    roomId: string,
    sec: string,
    changes: SectionChoice & { order?: number },
    read?: RoomView,
  ): Promise<Fields>;
  /** With everything below it, and with all posts there. */
  secDelete(roomId: string, sec: string): Promise<Fields>;
  secDeleteAll(roomId: string): Promise<Fields>;
  /** Switching them off only hides them. */
  setSectionsOn(roomId: string, on: boolean): Promise<RoomView>;
}

const writers = (write: unknown): Fields => (write === 'owners' || write === 'all' ? { write } : {});

const definedOf = (fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));

const withSection = (room: RoomView, id: string, change: Fields): RoomView => {
  const others = secList(room).filter((section) => section.id !== id);
  return { ...room, sections: [...others, { ...secById(room, id), id, ...change }] };
};

const peopleOf = (room: RoomView, sec: string): Fields => {
  const { rule, own = [] } = secById(room, sec) ?? {};
  return { rule, owners: own };
};

export function sectionManaging(c: Client): SectionManagingMembers {
  /** Opening a section takes more requests than closing it, which may be the user's next wish. */
  const inTurn = inTurnByName();

  /** A change may have let readers in or shut them out. */
  async function followUp(before: RoomView, sec: string): Promise<void> {
    const room = await c.getRoom(before.id);
    if (!secById(room, sec)) return;
    c.rooms.noteShutOut(before, room);
    if (isClosedSection(room, sec) && canReadSec(room, sec, c.userId)) await c.rooms.groupKeyFor(room, sec);
    await c.secHeal(before.id);
  }

  async function update(
    roomId: string,
    sec: string,
    changes: SectionChoice & { order?: number },
    read?: RoomView,
  ): Promise<{ before: RoomView; reply: Fields }> {
    const { name, icon, comments, write, parentId, order } = changes;
    const before = await c.getRoom(roomId);
    const { rule, owners } = changesSince(peopleOf(before, sec), read ? peopleOf(read, sec) : {}, {
      rule: changes.rule,
      owners: changes.owners,
    });
    const given = definedOf({ rule, parentId, order });
    const after = withSection(before, sec, given);
    const wasClosed = (id: string) => isClosedSection(before, id) && canReadSec(before, id, c.userId);
    const opened = secList(after).filter(({ id }) => wasClosed(id) && secOpen(after, id));
    // The other readers believe it of the names alone, which say it under proven keys.
    if (opened.length > 0) await c.ensureChannelKeys(roomId);
    for (const section of opened) {
      await c.rooms.groupKeyFor(before, section.id);
      if (section.id !== sec) await c.rooms.renewSectionName(after, section);
    }
    const itself = opened.find(({ id }) => id === sec);
    const label = name === undefined ? itself && c.secMeta(roomId, itself) : { name, icon };
    const meta = label && (await c.rooms.sealSectionName(after, sec, label));
    const reply = await c.rooms.sectionRequest(roomId, 'sec-update', {
      id: sec,
      ...writers(write),
      ...(owners !== undefined && { owners: listOf(owners) }),
      ...(comments !== undefined && { comments: Boolean(comments) }),
      ...(meta && { meta }),
      ...given,
    });
    c.rooms.noteOwnChange(after, sec);
    return { before, reply };
  }

  return {
    async secCreate(roomId, { name, icon, parentId = null, rule, owners, comments, write }) {
      const view = await c.getRoom(roomId);
      const chosenId = `s${randomHex(6)}`;
      const meta = await c.rooms.sealSectionName(view, chosenId, { name, icon });
      const reply = await c.rooms.sectionRequest(roomId, 'sec-create', {
        id: chosenId,
        parentId,
        meta,
        rule: rule ?? { minRole: 'member', allow: [] },
        ...(owners?.length && { owners }),
        ...(comments && { comments: true }),
        ...writers(write),
      });
      const id = nonEmpty(reply.id);
      // What is meant for the new one would be read by all who hold the key of the other.
      if (id && c.rooms.keys.has(secKeyRoom(roomId, id)))
        throw new AppError('Сервер прислал другую подпапку', { code: 'untrusted' });
      // An older homeserver chooses the id itself.
      if (id && id !== chosenId) {
        const renamed = await c.rooms.sealSectionName(view, id, { name, icon });
        await c.rooms.sectionRequest(roomId, 'sec-update', { id, meta: renamed });
      }
      if (id) c.rooms.noteOwnChange(withSection(view, id, { parentId, rule }), id);
      const room = isFields(reply.room) ? c.rooms.viewOf(roomId, reply.room) : null;
      if (!id || !room || !isClosedSection(room, id)) return reply;
      try {
        // Its key should exist before anybody writes.
        await c.rooms.groupKeyFor(room, id);
      } catch (error) {
        c._log(`[sec] ключ новой подпапки: ${errorMessage(error)}`);
      }
      return reply;
    },

    async secUpdate(roomId, sec, changes, read) {
      const { before, reply } = await inTurn(secKeyRoom(roomId, sec), () =>
        update(roomId, sec, changes, read),
      );
      await attempt(() => followUp(before, sec));
      return reply;
    },

    secDelete: (roomId, sec) => c.rooms.sectionRequest(roomId, 'sec-delete', { id: sec }),
    secDeleteAll: (roomId) => c.rooms.sectionRequest(roomId, 'sec-delete-all'),
    setSectionsOn: (roomId, on) => c.setRoomSettings(roomId, { sectionsOn: Boolean(on) }),
  };
}
