/** A homeserver that was restored from an older copy has forgotten what the user has said since to it alone: this device repeats it. */
import {
  CLIENT,
  type Fields,
  fieldsOf,
  type Gap,
  homeOf,
  isFields,
  isInGap,
  listOf,
  numberOr,
  textOr,
} from '@tarvesk/wire';
import { withoutToken } from '../links.ts';
import type { Client } from '../types/client.ts';
import type { UnsentRequest } from './outbox.ts';
import {
  CHAT_PERIOD_PATH,
  DELETE_CHAT_PATH,
  DELETE_PATH,
  END_OTHERS_PATH,
  PHRASE_PATH,
  SCHEDULE_PATH,
  UNSCHEDULE_PATH,
} from './paths.ts';
import type { Net } from './types.ts';

/** Once more, they change nothing. */
const REPEATED: ReadonlySet<string> = new Set([SCHEDULE_PATH, UNSCHEDULE_PATH, DELETE_PATH, END_OTHERS_PATH]);
/** In a room of the restored homeserver. */
const ROOM_WORDS = new Set([
  'join',
  'invite',
  'leave',
  'kick',
  'unban',
  'role',
  'transfer',
  'retention',
  'keep',
  'sec-update',
  'sec-delete',
  'comments/delete',
]);
const ROOMS = `${CLIENT}rooms/`;
/** Who is in a room: the last word counts, also a removal, which `rooms/removals` says again. */
const MEMBERSHIP = new Set(['join', 'invite', 'leave', 'kick', 'ban'].map((word) => ROOMS + word));
/** Of every saved state. A scheduled text takes some 2000. */
const MAX_CHARS = 64 * 1024;

/** `at`: by the homeserver's clock. */
export type Said = Pick<UnsentRequest, 'path' | 'body'> & { readonly at: number };

/** What of a request is said again; null: nothing. */
function partOf(c: Client, path: string, sent: Fields): object | null {
  const { roomId, op, rule, settings, peer, everyone, more, madeAt = c.net.serverNow() } = sent;
  if (REPEATED.has(path)) return sent;
  // It is refused, and so the user hears that his new phrase is void.
  if (path === PHRASE_PATH) return {};
  // To an older homeserver, which would erase what was written since as well, `more` names nothing.
  if (path === DELETE_CHAT_PATH)
    return peer && (sent.madeAt || !more) ? { peer, everyone, more: true, madeAt } : null;
  if (!path.startsWith(ROOMS) || homeOf(withoutToken(textOr(roomId, ''))) !== homeOf(c.userId)) return null;
  const { privacy } = fieldsOf(settings);
  if (privacy) return { roomId, settings: { privacy } };
  const word = textOr(op, path.slice(ROOMS.length));
  // A group's keys change with it, so `rooms/removals` says it again.
  if (word === 'kick' && c._groups.has(textOr(roomId, ''))) return null;
  return ROOM_WORDS.has(word) && (rule || word !== 'sec-update') ? sent : null;
}

/** Of several words on the same thing the last one counts. */
function subjectOf({ path, body }: Pick<Said, 'path' | 'body'>): string {
  const { roomId, userId, id, msgId, peer } = fieldsOf(body);
  if (MEMBERSHIP.has(path)) return JSON.stringify([withoutToken(textOr(roomId, '')), userId]);
  return JSON.stringify([path, roomId, userId, id, msgId, peer]);
}

export function afterRestore(c: Client): Pick<Net, 'noteDone' | 'sayAgain'> {
  return {
    noteDone(path, sent, reply) {
      const body = partOf(c, path, fieldsOf(sent));
      // A text with a large picture would push out all others.
      const isKept = body !== null && JSON.stringify(body).length <= MAX_CHARS / 4;
      if (!isKept && !MEMBERSHIP.has(path)) return;
      // The clock is known to the second: who hands a room on at once would seem to have done so before he had it.
      const handedOverAt = path === `${ROOMS}transfer` && reply.transferredAt;
      const said = { path, body: body ?? sent, at: numberOr(handedOverAt, c.net.serverNow()) };
      const others = c.said.filter((earlier) => subjectOf(earlier) !== subjectOf(said));
      c.said = isKept ? [...others, said] : others;
      while (JSON.stringify(c.said).length > MAX_CHARS) c.said = c.said.slice(1);
      c.delivery.track({});
    },

    async sayAgain(restores) {
      const gaps = listOf(restores).map((gap): Gap => {
        const [from, until] = listOf(gap);
        return [numberOr(from, 0), numberOr(until, 0)];
      });
      const last = gaps.at(-1)?.[1] ?? 0;
      if (last === c.restoredAt) return;
      // What was scheduled for a chat goes with it, and another device may have said first that it is erased.
      await c.loadPurges();
      const isUndone = ({ at }: { at: number }): boolean => isInGap(gaps, at);
      const periods = Object.entries(c.dmRetention)
        .filter(([peer, { owner }]) => owner !== peer)
        .map(([peer, { ttl, at }]) => ({ path: CHAT_PERIOD_PATH, body: { peer, ttl }, at }));
      // Whoever isn't in the room any more is in no view that would have `rooms/removals` judge him.
      const bans = [...c._removed].flatMap(([name, removal]) => {
        const [roomId = '', userId] = name.split(' ');
        const isBan = isFields(removal) && removal.ban && homeOf(roomId) === homeOf(c.userId);
        return isBan ? [{ path: `${ROOMS}ban`, body: { roomId, userId }, at: removal.at }] : [];
      });
      // Other devices repeat what they have said: the latest counts, whoever connects first.
      const again = [...c.said, ...periods, ...bans].filter(isUndone).map(({ path, body, at }) => ({
        path,
        body: { madeAt: at, ...body },
        ...(path === PHRASE_PATH && { orTell: 'phrase-refused' }),
      }));
      // They are noted anew when they are answered.
      c.said = c.said.filter((request) => !isUndone(request));
      await c.net.outbox.add(...again);
      for (const [peer, mark] of c.purged) if (isUndone(mark)) await c.scanPurgeLeftovers(peer);
      // New devices find no contact's key in a history that has lost it.
      c.epoch.backupSoon();
      c.restoredAt = last;
      c.delivery.track({});
    },
  };
}
