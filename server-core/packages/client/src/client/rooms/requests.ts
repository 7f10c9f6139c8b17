/** Reads and changes rooms, one request each. */
import { AppError, BoundedMap } from '@tarvesk/basics';
import type { GroupLockRecord } from '@tarvesk/crypto';
import { MAX_PICTURES, pictureTag } from '@tarvesk/crypto/picture-tag';
import {
  CLIENT,
  type Fields,
  isFields,
  isRoomId,
  listOf,
  numberOr,
  textOr,
  textsOf,
  withQuery,
} from '@tarvesk/wire';
import type { PermKey } from '../../room-rights/index.ts';
import { attempt } from '../../util/attempt.ts';
import { withoutToken } from '../links.ts';
import { blobIds } from '../media/record.ts';
import { wholeForm } from '../messages/edited-form.ts';
import type { Client } from '../types/client.ts';
import type { AttachmentRecord } from '../types/inner.ts';
import { type RoomView, roomView } from './room-view.ts';

export interface FoundGroup {
  readonly roomId: string;
  readonly name: string;
  readonly description: string;
  readonly members: number;
  readonly type: string;
  readonly [field: string]: unknown;
}

/** Requests about rooms. The user's homeserver passes them on to the homeserver of the room. */
export interface RoomPaths {
  /** Adds the picture to a view that only names it. Null: this device has another one, and must ask again. */
  withPicture(view: RoomView): RoomView | null;
  get(path: string, query: Fields): Promise<Fields>;
  post(path: string, body: Fields): Promise<Fields>;
  /** Sends a change of a room. Resolves with the changed room. */
  change(path: string, body: Fields & { readonly roomId: string }): Promise<RoomView>;
}

export interface RoomRequests {
  getRoom(roomId: string): Promise<RoomView>;
  /** The user's rooms on his own homeserver. */
  listRooms(): Promise<RoomView[]>;
  /** Joins a room. For a private room, the id carries the join token of its invite link. */
  join(roomId: string): Promise<RoomView>;
  leave(roomId: string): Promise<Fields>;
  /** Gives a member a role: "admin", "moderator" or "member". */
  setRoomRole(roomId: string, userId: string, role: string): Promise<RoomView>;
  unbanMember(roomId: string, userId: string): Promise<RoomView>;
  setRoomReadOnly(roomId: string, readOnly: boolean): Promise<RoomView>;
  /** Sets a member's label, or the user's own when `userId` is missing. An empty label is removed. */
  setMemberTag(roomId: string, userId?: string | null, tag?: string | null): Promise<RoomView>;
  /** Gives one member other rights than all members have. Null ends the exception. */
  setMemberPerms(
    roomId: string,
    userId: string,
    perms: Partial<Record<PermKey, boolean>> | null,
  ): Promise<RoomView>;
  /** Pins a message for everybody in the room. `from` is its author. */
  pinRoomMessage(
    roomId: string,
    msgId: string,
    options?: { unpin?: boolean; from?: string | null },
  ): Promise<RoomView>;
  /**
   * Keeps auto-delete from removing a message with its files. `mediaIds` are the files of a message in a group without
   * a journal, where the library can't find them by itself.
   */
  keepRoomMessage(
    roomId: string,
    msgId: string,
    options?: { off?: boolean; mediaIds?: readonly string[] },
  ): Promise<RoomView>;
  /** Hides a section from this user alone. */
  setSecOff(roomId: string, secId: string, off?: boolean): Promise<Fields>;
  /** Sets the room's auto-delete: the name of a period, or "forever" to keep all messages. */
  setRoomRetention(roomId: string, retention: string): Promise<Fields>;
  setRoomProfile(roomId: string, fields: Fields): Promise<RoomView>;
  roomShare(roomId: string): Promise<Fields>;
  roomDiag(roomId: string): Promise<Fields>;
  /** Searches the public rooms of all homeservers that use the same registry. Take a result's `roomId` to `join`. */
  searchGroups(q: string): Promise<FoundGroup[]>;

  // A member can lock a group with a password on his own devices. The homeserver only passes on requests to reset it.
  lockRequestReset(roomId: string, appPw?: boolean): Promise<Fields>;
  lockResetMember(roomId: string, userId: string): Promise<Fields>;
  lockDismissRequest(roomId: string, userId: string): Promise<Fields>;
  /** Gives the record of a group's password to the user's other devices. Null removes it there. */
  syncGroupLock(roomId: string, record: GroupLockRecord | null): Promise<void>;
  /** Has the user's other devices lock the app now. */
  syncAppLock(): Promise<void>;
}

/** Adds the held picture to a view that only names one. Null when the view names another picture. */
function withHeld<View extends Fields>(view: View, held: unknown): View | null {
  if (!view.avatarTag) return view;
  return view.avatarTag === pictureTag(held) ? { ...view, avatar: held } : null;
}

export function roomRequests(c: Client): RoomRequests & { rooms: RoomPaths } {
  /** Pictures of the latest rooms. Each text asks for its room first, and would wait for the picture. */
  const pictures = new BoundedMap<string, unknown>({ max: MAX_PICTURES });

  return {
    async getRoom(roomId) {
      const id = withoutToken(roomId);
      const held = pictures.get(id);
      const avatarTag = pictureTag(held);
      const reply = await c.rooms.get('get', { roomId, ...(avatarTag && { avatarTag }) });
      const room = c.rooms.viewOf(roomId, withHeld(reply, held) ?? reply);
      if (room.avatar) pictures.set(id, room.avatar);
      else pictures.delete(id);
      c.rooms.showReaders(room);
      return room;
    },

    async listRooms() {
      const { rooms } = await c._get(`${CLIENT}rooms`);
      return listOf(rooms)
        .filter(isFields)
        .filter(({ id }) => isRoomId(id))
        .map(roomView);
    },

    async join(roomId) {
      const room = await c.rooms.change('join', { roomId });
      c.rooms.noteJoined(room);
      c.rooms.lookForNews(0);
      void c.rooms.tellOwnDevices(room.id, []);
      return room;
    },
    leave: (roomId) => c.rooms.leaving(roomId, () => c.rooms.post('leave', { roomId })),
    async setRoomRole(roomId, userId, role) {
      const room = await c.rooms.change('role', { roomId, userId, role });
      // With a new role the member may read more sections, and needs their keys.
      void attempt(() => c.secHeal(roomId, room));
      return room;
    },

    unbanMember: (roomId, userId) => c.rooms.change('unban', { roomId, userId }),
    setRoomReadOnly: (roomId, readOnly) => c.rooms.change('readonly', { roomId, readOnly }),

    setMemberTag: (roomId, userId, tag) =>
      c.rooms.change('tag', { roomId, userId: userId || c.userId, tag: String(tag ?? '') }),

    setMemberPerms: (roomId, userId, perms) =>
      c.setRoomSettings(roomId, { permException: { userId, perms } }),

    pinRoomMessage: (roomId, msgId, { unpin = false, from = null } = {}) =>
      c.rooms.change('pin', { roomId, msgId, unpin, from }),

    async keepRoomMessage(roomId, msgId, { off = false, mediaIds } = {}) {
      const post = off || mediaIds ? null : await c.rooms.postObject(roomId, msgId);
      const files = post ? textsOf(blobIds(wholeForm(post) as unknown as AttachmentRecord)) : mediaIds;
      return c.rooms.change('keep', { roomId, msgId, off, ...(files && { mediaIds: files }) });
    },
    async setSecOff(roomId, secId, off = true) {
      const reply = await c.rooms.post('sec-off', { roomId, secId, off });
      c.rooms.lookForNews(0);
      return reply;
    },
    setRoomRetention: (roomId, retention) => c.rooms.post('retention', { roomId, retention }),
    setRoomProfile: (roomId, fields) => c.rooms.change('profile', { roomId, ...fields }),
    roomShare: (roomId) => c.rooms.get('share', { roomId }),
    roomDiag: (roomId) => c.rooms.get('diag', { roomId }),

    async searchGroups(q) {
      const { results, registry } = await c._get(withQuery(`${CLIENT}groups/search`, { q }));
      // Without a registry nothing can be found. An empty list would look as if there were no such group.
      if (registry === null)
        throw new AppError('Сервер не подключён к реестру групп', { code: 'no-registry' });
      return listOf(results).flatMap((found) =>
        isFields(found) && isRoomId(found.roomId)
          ? {
              ...found,
              roomId: found.roomId,
              name: textOr(found.name, ''),
              description: textOr(found.description, ''),
              members: numberOr(found.members, 0),
              type: textOr(found.type, ''),
            }
          : [],
      );
    },

    lockRequestReset: (roomId, appPw = false) =>
      c.rooms.sectionRequest(roomId, 'lock-req', { appPw: Boolean(appPw) }),
    lockResetMember: (roomId, userId) => c.rooms.sectionRequest(roomId, 'lock-reset', { userId }),
    lockDismissRequest: (roomId, userId) => c.rooms.sectionRequest(roomId, 'lock-req-dismiss', { userId }),
    syncGroupLock: (roomId, record) => c.sync.broadcast({ t: 'gk-lock', roomId, rec: record ?? null }),
    syncAppLock: () => c.sync.broadcast({ t: 'app-lock' }),

    rooms: {
      withPicture(view) {
        if (view.avatar) pictures.set(view.id, view.avatar);
        return withHeld(view, pictures.get(view.id));
      },
      get: (path, query) =>
        c.net.askHomeOf(textOr(query.roomId, ''), () => c._get(withQuery(`${CLIENT}rooms/${path}`, query))),
      post: (path, body) => c._post(`${CLIENT}rooms/${path}`, body),
      change: async (path, body) => c.rooms.viewOf(body.roomId, await c.rooms.post(path, body)),
    },
  };
}
