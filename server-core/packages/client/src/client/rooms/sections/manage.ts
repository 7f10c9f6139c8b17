/** Makes, changes and removes sections, and moves messages between them. */
import { CLIENT, type Fields, isFields, listOf, nonEmpty, withQuery } from '@tarvesk/wire';
import { canReadSec, type SectionRule, secById, secOpen } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import { messageOf } from '../../../util/errors.ts';
import type { Client } from '../../types/client.ts';
import { NOT_SIGNED } from '../journal/open.ts';
import { readPost } from '../journal/post-record.ts';
import { openObject } from '../keys/opening.ts';
import { type RoomView, roomView } from '../room-view.ts';
import { sealObject } from '../shared-key/sending.ts';
import { authorOf, isSignedBy } from '../shared-key/signed-object.ts';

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
  /** Changes only what is given. */
  secUpdate(roomId: string, sec: string, changes: SectionChoice & { order?: number }): Promise<Fields>;
  /** With everything below it, and with all posts there. */
  secDelete(roomId: string, sec: string): Promise<Fields>;
  secDeleteAll(roomId: string): Promise<Fields>;
  /** Switching them off only hides them. */
  setSectionsOn(roomId: string, on: boolean): Promise<RoomView>;
  /** `seq` is the message's place in the journal; null moves it to the main chat. */
  moveToSection(roomId: string, msgId: string, seq: number, sec: string | null): Promise<Fields>;
}

type Needs = Pick<
  Client,
  | '_encSecMeta'
  | '_get'
  | '_log'
  | '_noteSecRoom'
  | '_secKeyFor'
  | '_secOp'
  | 'getRoom'
  | 'rooms'
  | 'secHeal'
  | 'setRoomSettings'
  | 'userId'
>;

const isClosed = (room: RoomView, sec: string): boolean => secById(room, sec) !== null && !secOpen(room, sec);
const writers = (write: unknown): Fields => (write === 'owners' || write === 'all' ? { write } : {});

export function sectionManaging(c: Needs): SectionManagingMembers {
  /** A change may have let readers in or shut them out. */
  async function followUp(roomId: string, sec: string): Promise<void> {
    const room = await c.getRoom(roomId);
    if (!secById(room, sec)) return;
    if (isClosed(room, sec) && canReadSec(room, sec, c.userId)) await c._secKeyFor(room, sec);
    else await c.secHeal(roomId, room);
  }

  /** The post as its author wrote it. */
  async function openPost(roomId: string, msgId: string, seq: number) {
    const query = { roomId, since: Math.max(0, seq - 1), limit: 1 };
    const { posts } = await c._get(withQuery(`${CLIENT}rooms/channel/history`, query));
    const found = listOf(posts)
      .filter(isFields)
      .find((post) => post.msgId === msgId);
    if (!found) throw new Error('Сообщение не найдено');
    await c.rooms.loadKeysFor(roomId, [found]);
    const post = readPost(roomId, found);
    const key = c.rooms.keys.get(post.keyRoom, post.epoch);
    const object = key && openObject(key, post.nonce, post.ct);
    if (!object) throw new Error('Нет ключа, чтобы перенести это сообщение');
    // A homeserver that answers with another text would have it shown to other readers.
    if (object.msgId && object.msgId !== msgId) throw new Error('Сообщение не найдено');
    const author = authorOf(object);
    // Nobody can sign in the author's name: readers check the signature by the epoch that it was made for.
    const sigEp = author && (post.sigEp ?? post.epoch);
    if (author && !isSignedBy(author.pub, roomId, sigEp ?? 0, object)) throw new Error(NOT_SIGNED);
    return { object, sigEp };
  }

  return {
    async secCreate(roomId, { name, icon, parentId = null, rule, owners, comments, write }) {
      const meta = await c._encSecMeta(await c.getRoom(roomId), { name, icon });
      const reply = await c._secOp(roomId, 'sec-create', {
        parentId,
        meta,
        rule: rule ?? { minRole: 'member', allow: [] },
        ...(owners?.length && { owners }),
        ...(comments && { comments: true }),
        ...writers(write),
      });
      const id = nonEmpty(reply.id);
      const room = isFields(reply.room) ? roomView(reply.room) : null;
      if (room) c._noteSecRoom(room);
      if (!id || !room || !isClosed(room, id)) return reply;
      try {
        // Its key should exist before anybody writes.
        await c._secKeyFor(room, id);
      } catch (error) {
        c._log(`[sec] ключ новой подпапки: ${messageOf(error)}`);
      }
      return reply;
    },

    async secUpdate(roomId, sec, { name, icon, owners, comments, write, rule, parentId, order }) {
      const meta = name !== undefined && (await c._encSecMeta(await c.getRoom(roomId), { name, icon }));
      const given = { rule, parentId, order };
      const reply = await c._secOp(roomId, 'sec-update', {
        id: sec,
        ...writers(write),
        ...(owners !== undefined && { owners: listOf(owners) }),
        ...(comments !== undefined && { comments: Boolean(comments) }),
        ...(meta && { meta }),
        ...Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined)),
      });
      await attempt(() => followUp(roomId, sec));
      return reply;
    },

    secDelete: (roomId, sec) => c._secOp(roomId, 'sec-delete', { id: sec }),
    secDeleteAll: (roomId) => c._secOp(roomId, 'sec-delete-all'),
    setSectionsOn: (roomId, on) => c.setRoomSettings(roomId, { sectionsOn: Boolean(on) }),

    async moveToSection(roomId, msgId, seq, sec) {
      const room = await c.getRoom(roomId);
      const { object, sigEp } = await openPost(roomId, msgId, seq);
      const toClosed = sec !== null && isClosed(room, sec);
      const key = toClosed ? await c._secKeyFor(room, sec) : await c.rooms.rootKey(room);
      if (!key) throw new Error('Нет ключа подпапки');
      return c._secOp(roomId, 'channel-move', {
        msgId,
        sec,
        ...sealObject(object, key),
        sk: toClosed ? 1 : 0,
        ...(sigEp !== null && { sigEp }),
      });
    },
  };
}
