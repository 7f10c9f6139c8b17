/** Takes the frames of the live link: each kind has its entry in one of the tables. */
import { utf8 } from '@tarvesk/crypto/bytes';
import { type Fields, type FrameType, fieldsOf, numberOr, parseJson, textOr } from '@tarvesk/wire';
import { isAboutSomebody } from '../outside.ts';
import type { Client } from '../types/client.ts';
import { historyFrames } from './frames-history.ts';
import { queueFrames } from './frames-queue.ts';
import { roomFrames } from './frames-room.ts';
import type { LiveLink } from './types.ts';

/** One handler for each frame. An area's table `satisfies Partial<FrameTable>`, so that its kinds are known here. */
export type FrameTable = Readonly<Record<FrameType, (frame: Fields) => void>>;

const HEADER_BYTES = 6;
const decoder = new TextDecoder();

function endSession(c: Client, { at, reason }: Fields): void {
  if (c.net.isAuthLost) return;
  c.net.isAuthLost = true;
  const { connection, visit } = c.link;
  visit.end();
  const known = (['account-deleted', 'account-legacy'] as const).find((text) => text === reason);
  c.delivery.emit({
    kind: 'session-revoked',
    at: numberOr(at, Date.now()),
    reason: known ?? 'device-revoked',
  });
  // The host may have connected anew while it handled the event. That new connection stays.
  connection.end();
  if (connection === c.link.connection) c.link.setOnline(false);
}

function accountFrames(c: Client) {
  return {
    'peer-gone'({ userId, state, at }) {
      if (typeof userId !== 'string' || !userId) return;
      const gone = textOr(state, '') || 'user-deleted';
      c.messages.setPeerState(userId, { state: gone, ...(at ? { deletedAt: at } : {}) });
      c.delivery.emit({ kind: 'peer-gone', userId, state: gone, at: numberOr(at, Date.now()) });
    },

    tovels: ({ from, amount, note }) =>
      void c.delivery.emit({
        kind: 'tovels',
        from: textOr(from, null),
        amount: numberOr(amount, 0),
        note: textOr(note, ''),
      }),
    ready(frame) {
      c.delivery.position.compare(frame);
      c.delivery.emit({ kind: 'ready' });
    },
    'self-signal': (frame) => c.sync.takeSignal(frame),

    pong() {
      c.link.connection.answersPings = true;
    },
  } satisfies Partial<FrameTable>;
}

export function frames(c: Client): Pick<LiveLink, 'handleFrame'> {
  // A frame without a handler fails to compile here.
  const queues = queueFrames(c);
  const table: FrameTable = {
    ...accountFrames(c),
    ...historyFrames(c),
    ...queues,
    ...roomFrames(c),
    account: (frame) => (frame.event === 'session-revoked' ? endSession(c, frame) : queues.account(frame)),
  };
  const handlers = new Map(Object.entries(table));

  return {
    handleFrame(raw) {
      const isText = typeof raw === 'string';
      c.traffic.add('app', (isText ? utf8(raw).length : raw.length) + HEADER_BYTES);
      const frame = fieldsOf(parseJson(isText ? raw : decoder.decode(raw)));
      const handle = handlers.get(textOr(frame.type, ''));
      try {
        if (handle && isAboutSomebody(frame)) handle(frame);
      } catch {
        // One frame that cannot be handled must not end the link.
      }
    },
  };
}
