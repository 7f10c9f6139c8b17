/** Changes the text of a sent message for everyone. Homeservers say who may, and until when. */
import { AppError } from '@tarvesk/basics';
import { type Fields, ownCopyOfEdit, ownCopyOfPost } from '@tarvesk/wire';
import { EDIT_PATH } from '../net/paths.ts';
import { postSealed } from '../rooms/journal/post-sealed.ts';
import { assertInside, isSharedKeyGroup, type RoomView, recipientsOf } from '../rooms/room-view.ts';
import type { Client } from '../types/client.ts';
import type { EventOf } from '../types/events.ts';
import type { LinkPreviewCard, TextInner } from '../types/inner.ts';
import { editedForm } from './edited-form.ts';
import { hasGot, noteForm, ownCopyOf, sentForm } from './own-copy.ts';
import { notSent, whySilent } from './send.ts';
import { textInner } from './text-inner.ts';

interface EditOptions {
  /** The section that the message stands in. */
  readonly sec?: string | null;
  /** When the user made the edit. A repeated try names that time, since a newer edit may have been made elsewhere by now. */
  readonly editedAt?: number | undefined;
}

interface Edited {
  readonly msgId: string;
  readonly editedAt: number;
}

type EditIn<Chat, Result = Edited> = (
  chat: Chat,
  msgId: string,
  newText: string,
  preview?: unknown,
  options?: EditOptions | null,
) => Promise<Result>;
type EditInRoom = EditIn<string, Edited & { roomId: string }>;

export interface EditingMembers {
  /** Edits a message in a direct chat. Homeservers allow that for `EDIT_WINDOW_MS`. */
  editText: EditIn<string>;
  editRoom: EditInRoom;
  editChannel: EditInRoom;
  /** Edits a message in any sort of chat. The chat is the host's own object for it. */
  editMessage: EditIn<{ id: string; kind?: string; type?: string }>;
}

/** One new form of a message. */
interface Edit extends Edited {
  readonly body: string;
  readonly preview: LinkPreviewCard | null;
  readonly sec: string | null;
  /** When the message was written, as long as this device knows. */
  readonly sts?: number | undefined;
}

const ownCopy = ({ sec, ...edit }: Edit) => ({ ...edit, ...(sec && { sec }) });

export function editing(c: Client): EditingMembers {
  async function newEdit(
    msgId: string,
    text: unknown,
    preview: unknown,
    options?: EditOptions | null,
  ): Promise<Edit> {
    // The time is noted before anything is asked: the user's last words win, however long each request takes.
    const editedAt = c.messages.stamps.ofEdit(msgId, options?.editedAt || undefined);
    // The edit waits until its message is sent. A contact who got the edit first would never get the file.
    await c.messages.afterSending(msgId);
    const sec = options?.sec ? String(options.sec) : null;
    const card = (preview || null) as LinkPreviewCard | null;
    return { msgId, body: String(text), editedAt, preview: card, sec, sts: c.writtenAt.get(msgId) };
  }

  /** The whole message in its new form, for devices that have never read the old one. */
  const objectOf = ({ msgId, body, editedAt, preview, sts }: Edit, old: Fields | null): TextInner =>
    editedForm(
      c.userId,
      { ...(sts && { sts }), ...old },
      { ...textInner(body, { preview }), msgId, editedAt },
    );

  const postDirect = (msgId: string, envelopes: readonly object[]) =>
    c._post(EDIT_PATH, { msgId, envelopes });

  /** Whether anybody has to hear of the edit. In Favourites this may be the only device. */
  async function hasReaders(peerId: string): Promise<boolean> {
    if (peerId !== c.userId) return true;
    return (await c.messages.targetsFor(peerId)).some(({ deviceId }) => deviceId !== c.deviceId);
  }

  /** The error when the own copy of a message is missing: only that tells what was in the message and who has got it. */
  const withoutCopy = (msgId: string): Error =>
    new AppError('Нет копии сообщения: неизвестно, что в нём и кто его получил', {
      code: c.net.outbox.holds(msgId) ? 'offline' : 'not-found',
    });

  /** Replaces a post of the room's journal. */
  const replacePost = async (room: RoomView, edit: Edit): Promise<void> => {
    const { msgId, editedAt, sec } = edit;
    const sent = isSharedKeyGroup(room) && (await sentForm(c, room.id, msgId, ownCopyOfPost(msgId)));
    const old = sent || (await c.rooms.postObject(room.id, msgId));
    // Texts from before the group had a shared key went to its members of that time. Edited as a post, such a text
    // would go to all present members.
    if (!old && room.type !== 'channel') throw withoutCopy(msgId);
    const inner = { ...objectOf(edit, old), ...(sec && { sec }) };
    await postSealed(c, room, { path: 'edit', body: { msgId, editedAt }, inner, sec, thread: '' });
    c.rooms.noteOwn(room.id, { msgId, editedAt });
  };

  async function editPairwise(room: RoomView, edit: Edit, sent: EventOf<'sync-sent'> | null): Promise<void> {
    assertInside(room, c.userId);
    if (!sent) throw withoutCopy(edit.msgId);
    const object: TextInner = { ...objectOf(edit, sent.inner), edit: true };
    const recipients = recipientsOf(room, c.userId).filter((userId) => hasGot(sent, userId));
    const unread = c.rooms.stillOwed(edit.msgId).filter((userId) => recipients.includes(userId));
    const { envelopes, missed } = await c.rooms.envelopesFor(room.id, recipients, object);
    if (envelopes.length > 0) await postDirect(edit.msgId, envelopes);
    await c.rooms.owe(room.id, [...new Set([...unread, ...missed])], object);
  }

  return {
    async editText(peerId, msgId, newText, preview, options) {
      const edit = await newEdit(msgId, newText, preview, options);
      if (await hasReaders(peerId)) {
        const note = peerId === c.userId ? await noteForm(c, msgId) : null;
        const old = note ?? (await sentForm(c, peerId, msgId));
        // An older homeserver can't look up a single message. This one may be a photo, and an edit would leave only its
        // caption.
        if (!old && (await c.getHistoryPage({ around: msgId })).legacy) throw withoutCopy(msgId);
        const object: TextInner = { ...objectOf(edit, old), edit: true };
        const { envs } = await c.messages.envelopesFor(peerId, object);
        if (envs.length === 0) throw notSent(await whySilent(c, peerId));
        await postDirect(msgId, envs);
        // Copies of the old text that still wait in the outbox would arrive after the new one.
        c.net.outbox.forget(msgId, ({ to, selfsync }) => to === peerId && !selfsync);
      }
      const copy = { t: 'sync-edit', to: peerId, inner: ownCopy(edit) } as const;
      await c.sync.broadcast(copy, { ...c.sync.spOf(peerId), msgId: ownCopyOfEdit(msgId, edit.editedAt) });
      return { msgId, editedAt: edit.editedAt };
    },

    async editRoom(roomId, msgId, newText, preview, options) {
      const edit = await newEdit(msgId, newText, preview, options);
      const { editedAt } = edit;
      const room = await c.getRoom(roomId);
      if (room.type === 'channel') {
        // The user's other devices read the channel, and get the new post there.
        await replacePost(room, edit);
        return { roomId, msgId, editedAt };
      }
      // A group with a shared key may have texts from before it had one. Of those each member has got a copy.
      const sent = await ownCopyOf(c, room.id, msgId);
      // If this device has keys of the group, the message is a post, even if the homeserver calls it a group without a
      // shared key. Sent as copies, the text of a closed section would reach all members.
      const isPost = !sent && (isSharedKeyGroup(room) || c.rooms.keys.has(roomId));
      await (isPost ? replacePost(room, edit) : editPairwise(room, edit, sent));
      const copyId = ownCopyOfEdit(msgId, editedAt);
      await c.sync.broadcast({ t: 'sync-edit', roomId, inner: ownCopy(edit) }, { roomId, msgId: copyId });
      return { roomId, msgId, editedAt };
    },

    editChannel: (...edit) => c.editRoom(...edit),

    editMessage: (chat, msgId, newText, preview, options) =>
      chat.kind === 'dm' || chat.type === 'dm'
        ? c.editText(chat.id, msgId, newText, preview, options)
        : c.editRoom(chat.id, msgId, newText, preview, options),
  };
}
