/** What the key backup holds: all that a new device needs to read what was written before, and to know whose keys are whose. */
import { type Fields, textsOf } from '@tarvesk/wire';
import { addAuthors, authorsIn } from '../devices/contacts/saved.ts';
import { backupOf, backupWords } from '../devices/contacts/words.ts';
import type { Client } from '../types/client.ts';
import type { EkStore } from '../types/state.ts';
import { addKeys } from './keyring.ts';

/** The smallest part of each list that is tried. If the backup is still too long then, the lists are not the reason. */
const LEAST = 0.001;

const firstOf = <Item>(part: number, items: readonly Item[]): readonly Item[] =>
  items.slice(0, Math.ceil(part * items.length));

/** The newest keys that contacts have given, as many as `part` of all. New devices find the others in the history. */
function newestOfPeers(c: Client, part: number): EkStore['peers'] {
  const all = Object.entries(c.ek.peers);
  const times = all.flatMap(([, keys]) => Object.values(keys).map(({ createdAt }) => createdAt));
  const oldest =
    firstOf(
      part,
      times.sort((one, other) => other - one),
    ).at(-1) ?? 0;
  return Object.fromEntries(
    all.flatMap(([owner, keys]) => {
      const present = c.devices.rootOf(owner);
      const newer = Object.entries(keys).flatMap(([id, { root, ...key }]) =>
        // A contact's present root key stands once, in `roots`. Repeated in each key it would make up a quarter of the
        // backup.
        key.createdAt >= oldest ? [[id, root === present ? key : { ...key, root }]] : [],
      );
      return newer.length > 0 ? [[owner, Object.fromEntries(newer)]] : [];
    }),
  );
}

function partOf(c: Client, part: number) {
  const peers = newestOfPeers(c, part);
  return {
    mine: c.ek.mine,
    peers,
    roots: backupOf(c.contacts, new Set(Object.keys(peers))),
    // When the list of groups has to be cut, the oldest ones stay. Anybody can add the user to new ones.
    groups: firstOf(part, [...c._groups]),
    authors: firstOf(part, authorsIn(c)),
    at: c.epoch.now(),
  };
}

/**
 * The contents of a backup that has at most `room` characters. When it is too long, the same part of each list is left out:
 * the homeserver refuses a longer one.
 */
export function contentsOf(c: Client, room: number): Fields {
  for (let part = 1; ; ) {
    const contents = partOf(c, part);
    const { length } = JSON.stringify(contents);
    if (length <= room || part < LEAST) return contents;
    part *= (0.95 * room) / length;
  }
}

export function merge(c: Client, contents: Fields): void {
  for (const roomId of textsOf(contents.groups)) c._groups.add(roomId);
  addAuthors(c.contacts, textsOf(contents.authors));
  addKeys(c, contents);
  for (const [userId, word] of backupWords(contents.roots)) c.devices.hear(userId, word);
}
