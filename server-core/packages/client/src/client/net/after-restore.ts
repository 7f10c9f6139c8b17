/** A homeserver that was restored from an older copy has forgotten what the user has said since to it alone: this device repeats it. */
import {
  CLIENT,
  type Fields,
  fieldsOf,
  type Gap,
  homeOf,
  isInGap,
  listOf,
  numberOr,
  textOr,
  textsOf,
} from '@tarvesk/wire';
import { withoutToken } from '../links.ts';
import type { Client } from '../types/client.ts';
import type { UnsentRequest } from './outbox.ts';
import {
  CHAT_PERIOD_PATH,
  DELETE_CHAT_PATH,
  DELETE_PATH,
  END_OTHERS_PATH,
  FORGET_PATH,
  PASSWORD_PATH,
  PHRASE_PATH,
  POINTER_PATH,
  RECOVERY_PATH,
  SCHEDULE_PATH,
  UNSCHEDULE_PATH,
} from './paths.ts';
import type { Net } from './types.ts';

/** Once more, they change nothing. */
const REPEATED: ReadonlySet<string> = new Set([SCHEDULE_PATH, UNSCHEDULE_PATH, DELETE_PATH, END_OTHERS_PATH]);
/** All that is said of rooms, by what becomes of it after a restore: a word that isn't here can't be sent. */
const ROOM_WORDS = {
  again: ['unban', 'role', 'transfer', 'retention', 'keep', 'comments/delete', 'sec-delete'],
  /** On one user the last word counts, also a removal, which stands in `_removed`. */
  coming: ['join', 'invite', 'leave'],
  removal: ['kick', 'ban'],
  /** What `partOf` and `noteDone` take of them. */
  partly: ['settings', 'sec-update', 'sec-delete-all'],
  /** Gone or undone, as the guide for operators says. */
  anew: ['create', 'readonly', 'tag', 'pin', 'profile', 'reactions/settings', 'sec-off', 'sec-create'],
  texts: ['send', 'edit', 'channel/post', 'comments/post', 'comments/edit', 'channel-move', 'gk-convert'],
  reactions: ['channel/react', 'channel/react-paid'],
  /** Devices give them to whoever lacks them. */
  keys: ['channel/request-keys', 'channel/grant', 'channel/rotate', 'channel/set-secret'],
  sectionKeys: ['sec-keys', 'sec-missing', 'sec-grant', 'sec-rotate'],
  questions: ['removal-undone', 'channel/heads', 'comments/counts'],
  passwords: ['lock-req', 'lock-reset', 'lock-req-dismiss'],
} as const;
export type RoomWord = (typeof ROOM_WORDS)[keyof typeof ROOM_WORDS][number];
const AGAIN: ReadonlySet<string> = new Set([...ROOM_WORDS.again, ...ROOM_WORDS.coming]);
const ROOMS = `${CLIENT}rooms/`;
const MEMBERSHIP = new Set([...ROOM_WORDS.coming, ...ROOM_WORDS.removal].map((word) => ROOMS + word));
/** Of each kind in every saved state. A scheduled text takes some 2000, and with a thousand Cyrillic letters 14,000. */
const MAX_CHARS = 64 * 1024;

/** `at`: by the homeserver's clock. */
export type Said = Pick<UnsentRequest, 'path' | 'body'> & { readonly at: number };

/** What of a request is said again; null: nothing. */
function partOf(c: Client, path: string, sent: Fields): object | null {
  const { roomId, op, rule, settings, peer, everyone, more, madeAt = c.net.serverNow() } = sent;
  if (REPEATED.has(path)) return sent;
  // It is refused, and so the user hears that his new phrase is void.
  if (path === PHRASE_PATH) return {};
  // The whole chat would go with what was archived since.
  if (path === FORGET_PATH) return sent.msgIds ? sent : null;
  // The Favourites that the copy leads to are released as soon as others take their place.
  if (path === POINTER_PATH) return sent.slot === 'fav' ? { ...sent, replaces: undefined } : null;
  // To an older homeserver, which would erase what was written since as well, `more` names nothing.
  if (path === DELETE_CHAT_PATH)
    return peer && (sent.madeAt || !more) ? { peer, everyone, more: true, madeAt } : null;
  if (!path.startsWith(ROOMS) || homeOf(withoutToken(textOr(roomId, ''))) !== homeOf(c.userId)) return null;
  const { privacy } = fieldsOf(settings);
  if (privacy) return { roomId, settings: { privacy } };
  const word = textOr(op, path.slice(ROOMS.length));
  return AGAIN.has(word) || (rule && word === 'sec-update') ? sent : null;
}

/** Of several words on the same thing the last one counts. */
function subjectOf({ path, body }: Pick<Said, 'path' | 'body'>): string {
  const { roomId, userId, id, msgId, msgIds, peer } = fieldsOf(body);
  if (MEMBERSHIP.has(path)) return JSON.stringify([withoutToken(textOr(roomId, '')), userId]);
  return JSON.stringify([path, roomId, userId, id, msgId, msgIds, peer]);
}

/** Whatever else pushes out the word that ended it, a scheduled text that was cancelled or deleted must not go out. */
function isEnded({ path, body }: Said, by: Pick<Said, 'path' | 'body'>): boolean {
  if (path !== SCHEDULE_PATH || !REPEATED.has(by.path)) return false;
  const [text, { id, msgId }] = [fieldsOf(body), fieldsOf(by.body)];
  return Boolean((id && id === text.id) || (msgId && msgId === text.msgId));
}

export function afterRestore(c: Client): Pick<Net, 'noteDone' | 'sayAgain'> {
  return {
    noteDone(path, sent, reply) {
      const { op, roomId, revokeOthers } = fieldsOf(sent);
      // The former password is back then, and who was thrown out with it.
      if (path === RECOVERY_PATH || (path === PASSWORD_PATH && revokeOthers))
        c.net.noteDone(END_OTHERS_PATH, {}, {});
      // Those that were made since stay.
      if (op === 'sec-delete-all')
        for (const id of textsOf(reply.deleted)) c.net.noteDone(path, { roomId, op: 'sec-delete', id }, {});
      const body = partOf(c, path, fieldsOf(sent));
      // A text with a large picture would push out all others.
      const isKept = body !== null && JSON.stringify(body).length <= MAX_CHARS * 0.9;
      if (!body && !MEMBERSHIP.has(path)) return;
      // The clock is known to the second: who hands a room on at once would seem to have done so before he had it.
      const handedOverAt = path === `${ROOMS}transfer` && reply.transferredAt;
      const said = { path, body: body ?? sent, at: numberOr(handedOverAt, c.net.serverNow()) };
      const others = c.said.filter(
        (earlier) => subjectOf(earlier) !== subjectOf(said) && !isEnded(earlier, said),
      );
      c.said = isKept ? [...others, said] : others;
      // For hundreds of deleted messages, who was thrown out since would be in again.
      const isAlike = (one: Said): boolean => one.path === path;
      while (JSON.stringify(c.said.filter(isAlike)).length > MAX_CHARS) {
        const oldest = c.said.find(isAlike);
        c.said = c.said.filter((one) => one !== oldest);
      }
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
      // A group's keys change with a kick, so `rooms/removals` says that again.
      const removals = [...c._removed].flatMap(([name, removal]) => {
        const [roomId = '', userId] = name.split(' ');
        if (removal.ban === false || homeOf(roomId) !== homeOf(c.userId)) return [];
        return [{ path: ROOMS + (removal.ban ? 'ban' : 'kick'), body: { roomId, userId }, at: removal.at }];
      });
      // Other devices repeat what they have said: the latest counts, whoever connects first.
      const again = [...c.said, ...periods, ...removals].filter(isUndone).map(({ path, body, at }) => ({
        path,
        body: { madeAt: at, ...body },
        ...(path === PHRASE_PATH && { orTell: 'phrase-refused' }),
      }));
      // The user hears of his phrase now. The next one he may make on another device.
      c.said = c.said.filter((request) => request.path !== PHRASE_PATH || !isUndone(request));
      // Others are noted anew when they are done. What this copy doesn't know is still to be said if a newer one takes its place.
      await c.net.outbox.add(...again);
      for (const [peer, mark] of c.purged) if (isUndone(mark)) await c.scanPurgeLeftovers(peer);
      // New devices find no contact's key in a history that has lost it.
      c.epoch.backupSoon();
      c.restoredAt = last;
      c.delivery.track({});
    },
  };
}
