/**
 * Bounds what the saved state holds of other people. All strangers together have a small part of it. When that is full, the
 * homeserver whose users take most loses its oldest strangers. They are known again with their next message.
 */
import { heaviestOf, type Weighed } from '@tarvesk/basics';
import { homeOf, isUserId } from '@tarvesk/wire';
import { userAt } from '../messages/sessions.ts';
import { ownerOf } from '../net/other-homes.ts';
import { dropSession } from '../repair/rebuild.ts';
import type { Client } from '../types/client.ts';
import { sizeOf } from './excess.ts';

/** Characters of the saved state for all strangers together. */
const OF_STRANGERS = 3 * 2 ** 20;
/** Characters for all friends. A friend's homeserver, too, may send device lists and keys without end. */
const OF_FRIENDS = 2 ** 25;
/**
 * Characters for strangers' root keys and newest epoch keys, which stay longer than all else. So a changed root is noticed,
 * and a stranger's next message can be read.
 */
const KNOWN_OF_STRANGERS = 6 * 2 ** 20;
/** How many epoch keys stay of each stranger: the one in use and the next one. */
const NEWEST_KEYS = 2;

/** About how many characters each of these takes. */
const [ROOT, SESSION, CHAIN_KEY, EPOCH_KEY] = [100, 700, 80, 200];

const keyCount = (c: Client, user: string): number => Object.keys(c.ek.peers[user] ?? {}).length;

function weighed(c: Client): Map<string, number> {
  const weights = new Map<string, number>();
  const add = (user: string, weight: number) => weights.set(user, (weights.get(user) ?? 0) + weight);
  // Contacts stand in the order in which they were met, so that the oldest go first.
  for (const [user, { learnt }] of c.contacts)
    if (isUserId(user)) add(user, learnt.list ? sizeOf(learnt.list) : 0);
  for (const [addr, { skipped, recent }] of c.sessions)
    add(userAt(addr), SESSION + CHAIN_KEY * (skipped.size + recent.size));
  for (const user in c.ek.peers) add(user, EPOCH_KEY * Math.max(0, keyCount(c, user) - NEWEST_KEYS));
  for (const [user, ids] of c._lost) add(user, JSON.stringify([...ids.keys()]).length);
  for (const [user, ids] of c.untold) add(user, JSON.stringify(ids).length);
  weights.delete(c.userId);
  return weights;
}

/** Forgets what the devices of these users can send again. What the user has said of them stays. */
function letGo(c: Client, users: ReadonlySet<string>): void {
  if (users.size === 0) return;
  for (const addr of [...c.sessions.keys()]) if (users.has(userAt(addr))) dropSession(c, addr);
  for (const user of users) {
    const keys = Object.entries(c.ek.peers[user] ?? {});
    if (keys.length > NEWEST_KEYS) c.ek.peers[user] = Object.fromEntries(keys.slice(-NEWEST_KEYS));
    c._lost.delete(user);
    c.untold.delete(user);
    const learnt = c.contacts.get(user)?.learnt;
    delete learnt?.list;
    delete learnt?.devices;
    delete learnt?.account;
    learnt?.senders.clear();
  }
}

const tooMuch = (items: readonly Weighed<string>[], max: number): string[] =>
  heaviestOf(items, max).map(({ item }) => item);

/** To be called before each save, since the state grows with every message. */
export function makeRoom(c: Client): void {
  const weights = weighed(c);
  const unknown = c.epoch.strangersAmong(weights.keys());
  const all = Array.from(weights, ([item, weight]) => ({ item, weight, owner: ownerOf(item) }));
  const friends = all.filter(({ item }) => !unknown.has(item));
  const strangers = all
    .filter(({ item }) => unknown.has(item))
    .map((stranger) => ({ ...stranger, owner: ownerOf(homeOf(stranger.item)) }));
  const known = strangers.map((stranger) => ({
    ...stranger,
    weight: ROOT + EPOCH_KEY * Math.min(NEWEST_KEYS, keyCount(c, stranger.item)),
  }));
  const forgotten = tooMuch(known, KNOWN_OF_STRANGERS);
  letGo(c, new Set([...forgotten, ...tooMuch(strangers, OF_STRANGERS), ...tooMuch(friends, OF_FRIENDS)]));
  for (const user of forgotten) {
    c.contacts.delete(user);
    delete c.ek.peers[user];
  }
}
