/** Frames of groups and channels: some are events at once, others need a room key first. */
import { errorMessage, joinedAfreshByName } from '@tarvesk/basics';
import { type Fields, fieldsOf, isFields, mayPassLater, numberOr, textOr, textsOf } from '@tarvesk/wire';
import { after } from '../../util/timers.ts';
import type { RoomView } from '../rooms/room-view.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { FrameTable } from './frames.ts';

const ANSWER_AGAIN_MS = 2000;
/** The longest pause before a key request is answered again. Later, the member has asked again or got the key elsewhere. */
const LONGEST_PAUSE_MS = 600_000;

const idOf = (value: unknown): string => textOr(value, '');
const countOf = (frame: Fields): { count?: number } =>
  frame.count === undefined ? {} : { count: numberOr(frame.count, 0) };

/** Whether a post is as it was first written: an edited one says when it was edited. */
const isFirstForm = ({ editedAt, error }: ClientEvent): boolean => !editedAt && !error;

/** Work that fails here is tried again by the room's features when the room is opened. */
const inBackground = (work: Promise<unknown>): void => void work.catch(() => {});

export function roomFrames(c: Client) {
  const once = joinedAfreshByName<void>();

  const emits =
    (toEvent: (frame: Fields, roomId: string) => ClientEvent) =>
    (frame: Fields): void =>
      void c.delivery.emit(toEvent(frame, idOf(frame.roomId)));

  const isLatestForm = ({ error, editedAt, msgId, from }: ClientEvent): boolean =>
    Boolean(error || (editedAt && msgId && from && c.messages.stamps.noteEdit(msgId, editedAt, from)));

  const comment = (kind: 'comment' | 'comment-edit') => (frame: Fields) => {
    const roomId = idOf(frame.roomId);
    const thread = idOf(frame.thread);
    const open = async () => {
      const opened = await c.rooms.openComment(roomId, thread, frame.post);
      if (!opened || (kind === 'comment-edit' && !isLatestForm(opened))) return;
      const more = { kind, ckind: opened.kind ?? '', roomId, thread, ...countOf(frame) };
      c.delivery.emit({ ...opened, ...more } as ClientEvent);
    };
    inBackground(open());
  };

  async function answerKeyRequest(roomId: string, from: string): Promise<void> {
    const room = await c.getRoom(roomId);
    // A request names only the room, even if the member lacks the key of a closed section. So both keys are given.
    await c.secHeal(roomId, room, from);
    await c.grantKeysTo(roomId, from, room);
  }

  /** Answers a request for a room's key. A failed answer is repeated in the background: maybe nobody else has the key. */
  async function answerWhenOnline(roomId: string, from: string, pauseMs = ANSWER_AGAIN_MS): Promise<void> {
    try {
      await answerKeyRequest(roomId, from);
    } catch (error) {
      c._log(`[gk] запрос ключа ${roomId} от ${from}: ${errorMessage(error)}`);
      if (mayPassLater(error) && pauseMs < LONGEST_PAUSE_MS)
        after(pauseMs, () => answerWhenOnline(roomId, from, 2 * pauseMs));
    }
  }

  async function fetchGrantedKeys(roomId: string, sec: string): Promise<void> {
    // The room's view tells whether it is a group. It is read first, so that a frame about a made-up room leaves
    // nothing behind.
    if (!c.isGkRoom(roomId)) await c.getRoom(roomId);
    await c.rooms.circleOf(roomId, sec || null).load();
    c.delivery.emit({ kind: 'gk-key', roomId, ...(sec && { sec }) });
    c.rooms.lookForNews(0);
  }

  return {
    'channel-post': ({ roomId, post }) =>
      inBackground(c.rooms.takePost(idOf(roomId), post, c.rooms.showPost)),

    'channel-edit'(frame) {
      const roomId = idOf(frame.roomId);
      const showEdit = (event: ClientEvent) => {
        if (frame.moved) c.rooms.showMoved(event);
        else if (!isFirstForm(event)) c.rooms.showEdit(event);
      };
      inBackground(c.rooms.takePost(roomId, frame.post, showEdit));
    },

    'channel-comment': comment('comment'),
    'channel-comment-edit': comment('comment-edit'),
    'channel-comment-del': emits((frame, roomId) => ({
      kind: 'comment-del',
      roomId,
      thread: idOf(frame.thread),
      msgId: textOr(frame.msgId, null),
      ...countOf(frame),
    })),
    'channel-reaction': emits(({ msgId, counts, paid }, roomId) => ({
      kind: 'channel-reaction',
      roomId,
      msgId: textOr(msgId, null),
      counts: Object.fromEntries(
        Object.entries(fieldsOf(counts)).filter(
          (entry): entry is [string, number] => typeof entry[1] === 'number',
        ),
      ),
      paid,
    })),

    role: emits(({ role }, roomId) => ({ kind: 'role', roomId, role: idOf(role) })),
    owner: emits((_frame, roomId) => ({ kind: 'owner', roomId })),
    kicked: emits((_frame, roomId) => ({ kind: 'kicked', roomId })),

    'room-pruned'({ roomId, upTo, before, msgIds }) {
      if (!idOf(roomId)) return;
      const ids = Array.isArray(msgIds) ? textsOf(msgIds) : null;
      c.delivery.emit({
        kind: 'room-pruned',
        roomId: idOf(roomId),
        upTo: numberOr(upTo, 0),
        before: numberOr(before, 0),
        msgIds: ids,
      });
    },

    'room-settings'({ roomId, room }) {
      const id = idOf(roomId);
      if (!id || !isFields(room) || room.id !== id) return;
      const view = c.rooms.viewOf(id, room);
      const show = (room: RoomView) => c.delivery.emit({ kind: 'room-settings', roomId: id, room });
      const whole = c.rooms.withPicture(view);
      if (whole) show(whole);
      else void once(id, async () => void show(await c.getRoom(id))).catch(c.rooms.lookAgain);
    },

    'group-lock-req': emits(({ from, appPw }, roomId) => ({
      kind: 'group-lock-req',
      roomId,
      from: textOr(from, null),
      appPw: Boolean(appPw),
    })),
    'group-lock-reset': emits(({ seq, by }, roomId) => ({
      kind: 'group-lock-reset',
      roomId,
      seq: numberOr(seq, 0),
      by: textOr(by, null),
    })),

    'channel-keyreq'(frame) {
      const answered = answerWhenOnline(idOf(frame.roomId), idOf(frame.from));
      // Requests for keys are in no inbox. After a gap the homeserver pushes the missed ones again, in order. Until
      // then a newer one stays unconfirmed, since it would confirm those as well.
      const isAhead = c.delivery.gaps.isOpen('keyReq') && !frame.repush;
      c.delivery.track({ qkind: 'keyReq', qid: isAhead ? 0 : numberOr(frame.qid, 0), p: answered });
    },

    'channel-keys-granted'({ roomId, sec }) {
      const fetch = () => fetchGrantedKeys(idOf(roomId), idOf(sec));
      if (idOf(roomId)) inBackground(once(`${idOf(roomId)} ${idOf(sec)}`, fetch));
    },
  } satisfies Partial<FrameTable>;
}
