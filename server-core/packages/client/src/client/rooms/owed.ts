/**
 * Messages to a group that some members don't have yet: their homeserver was down, and this device had no keys for
 * them. The messages are sealed and sent once it answers.
 */
import { DAY_MS, inParallel } from '@tarvesk/basics';
import { isGoneCode } from '@tarvesk/wire';
import { mayHave } from '../messages/own-copy.ts';
import { EDIT_PATH } from '../net/paths.ts';
import type { Client } from '../types/client.ts';
import type { Inner } from '../types/inner.ts';

export interface OwedMessage {
  readonly roomId: string;
  readonly inner: Inner;
  /** The members who don't have the message yet. */
  readonly to: readonly string[];
  readonly at: number;
}

export interface OwedMessages {
  /** Keeps a message for absent members. Resolves once the host has stored it, or has failed to for a while. */
  owe(roomId: string, to: readonly string[], inner: Inner): Promise<void>;
  /** Sends the waiting messages. Resolves with the number that still wait, counted for each member. */
  sendOwed(): Promise<number>;
  /** The members who don't have the message yet. They need it before its edit. */
  stillOwed(msgId: string): string[];
  /** Seals and sends a message to one member. Resolves with the number of envelopes, 0 when he can't be reached now. */
  sendToMember(roomId: string, userId: string, inner: Inner): Promise<number>;
}

const MAX = 500;
const GIVE_UP_MS = 30 * DAY_MS;
const WORKERS = 6;

/** Whether two entries are for one message or one edit. An entry is replaced when a member has got it. */
const isSame = (a: OwedMessage, b: OwedMessage): boolean => a.inner.msgId === b.inner.msgId && a.at === b.at;

/** Puts an edit into the waiting message. If it came much later, the homeserver would refuse it. */
function edited(inner: Inner, edit: Inner): Inner | null {
  if (inner.msgId !== edit.msgId || edit.t !== 'text' || !edit.edit) return null;
  if (inner.t === 'att') return { ...inner, caption: edit.body };
  if (inner.t !== 'text') return null;
  const { preview: _preview, ...kept } = inner;
  const { edit: _edit, ...changed } = edit;
  return { ...kept, ...changed };
}

export function owedMessages(c: Client): OwedMessages {
  function keep(owed: OwedMessage[]): void {
    c.owed = owed.filter(({ to }) => to.length > 0);
    c.delivery.track({});
  }

  function settle(sent: OwedMessage, userId: string): void {
    keep(
      c.owed.map((owed) =>
        isSame(owed, sent) ? { ...owed, to: owed.to.filter((user) => user !== userId) } : owed,
      ),
    );
  }

  /** Sends a message to one member. False when a later try may succeed. */
  async function deliver({ roomId, inner }: OwedMessage, userId: string): Promise<boolean> {
    try {
      // If the member has left the group, the room's homeserver drops the message.
      if ((await c.rooms.sendToMember(roomId, userId, { ...inner })) > 0) return true;
      return isGoneCode((await c.peerState(userId, { fresh: true })).state);
    } catch (error) {
      return !c.net.mayPassLater(error);
    }
  }

  return {
    async owe(roomId, to, inner) {
      if (to.length === 0) return;
      const waiting = c.owed.map((owed) => {
        const changed = edited(owed.inner, inner);
        // A member who has left the group gets no new words, so the whole message no longer goes to him.
        return changed ? { ...owed, inner: changed, to: owed.to.filter((user) => to.includes(user)) } : owed;
      });
      keep([...waiting, { roomId, inner, to, at: Date.now() }].slice(-MAX));
      c.duties.doSoon('roomMessages');
      await c.delivery.commits.saved();
    },

    async sendOwed() {
      const silent = new Set<string>();
      for (const message of c.owed) {
        const asked = message.to.filter((userId) => !silent.has(userId));
        await inParallel(asked, WORKERS, async (userId) => {
          // The user may have deleted the message while it was sent to other members.
          if (!c.owed.some((owed) => isSame(owed, message))) return;
          const may = await mayHave(c, userId, message.inner, message.roomId).catch(() => false);
          const isSent = may && (await deliver(message, userId));
          // Old messages are dropped only after one more try. This device may have been off since they were written.
          if (isSent || Date.now() - message.at > GIVE_UP_MS) settle(message, userId);
          // If a member's homeserver is silent, his other messages wait for the next round.
          if (may && !isSent) silent.add(userId);
        });
      }
      return c.owed.reduce((left, { to }) => left + to.length, 0);
    },

    stillOwed: (msgId) => c.owed.flatMap(({ inner, to }) => (inner.msgId === msgId ? to : [])),

    async sendToMember(roomId, userId, inner) {
      const { msgId, envs } = await c.messages.envelopesFor(userId, inner, { roomId });
      if (envs.length === 0) return 0;
      if ('edit' in inner && inner.edit) await c._post(EDIT_PATH, { msgId, envelopes: envs });
      else {
        const again = envs.map((envelope) => ({ ...envelope, redeliver: true }));
        await c.rooms.post('send', { roomId, envelopes: again });
      }
      return envs.length;
    },
  };
}
