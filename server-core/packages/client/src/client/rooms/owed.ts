/**
 * Messages to members of a group whose keys nobody could tell when it was written to: their homeserver was down, and this
 * device had never asked it before. They are sealed and sent once it answers.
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
  /** Who has not got it yet. */
  readonly to: readonly string[];
  readonly at: number;
}

export interface OwedMessages {
  /** Returns once the host has stored it, or has not for a while. */
  owe(roomId: string, to: readonly string[], inner: Inner): Promise<void>;
  /** Resolves with how many are left. */
  sendOwed(): Promise<number>;
  /** Who has not got the message yet: an edit has to follow it. */
  stillOwed(msgId: string): string[];
  /** Resolves with the number of envelopes; 0: the user cannot be reached now. */
  sendToMember(roomId: string, userId: string, inner: Inner): Promise<number>;
}

const MAX = 500;
const GIVE_UP_MS = 30 * DAY_MS;
const WORKERS = 6;

/** Entries are replaced when somebody has got the message. The edits of one are entries of their own. */
const isSame = (a: OwedMessage, b: OwedMessage): boolean => a.inner.msgId === b.inner.msgId && a.at === b.at;

/** The homeserver refuses edits after a while: a text that waits longer has to be the new one already. */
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

  /** True also when there is nothing more to wait for. */
  async function deliver({ roomId, inner }: OwedMessage, userId: string): Promise<boolean> {
    try {
      // The room's home knows who has left since: the writer may have, too, and is not told.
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
        // Whoever has left the group since must not read the new words.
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
          // It may have been deleted while others were asked.
          if (!c.owed.some((owed) => isSame(owed, message))) return;
          const may = await mayHave(c, userId, message.inner, message.roomId).catch(() => false);
          const isSent = may && (await deliver(message, userId));
          // Never without a try: this device may have been off since.
          if (isSent || Date.now() - message.at > GIVE_UP_MS) settle(message, userId);
          // One that he may not have holds up none of the later ones.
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
