/** Three devices of a user, and a friend who changes his keys: words arrive late, twice and in any order. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { seededRandom } from '../../../../tests/random.ts';
import {
  accept,
  type Change,
  type Contact,
  compare,
  hear,
  isSpokenFor,
  meet,
  unknownContact,
  unverify,
  type Word,
} from '../src/client/devices/contacts/record.ts';
import { backupOf, backupWords, wordsIn, wordsOf } from '../src/client/devices/contacts/words.ts';

const FRIEND = 'friend:x.org';
const LIVES = 2000;
const clone = <T>(value: T): T => JSON.parse(JSON.stringify(value));

function life(seed: number) {
  const random = seededRandom(seed);
  const devices = [1, 2, 3].map(() => ({ contact: unknownContact(), heard: [] as Word[], questions: 0 }));
  type Device = (typeof devices)[number];
  let [now, root, backup] = [100, 'R0', {}];

  function take(device: Device, verb: (contact: Contact, now: number) => Change): void {
    const { contact, tell } = verb(device.contact, ++now);
    device.contact = contact;
    if (tell && (tell !== 'moved' || !isSpokenFor(contact))) device.questions++;
  }
  const hears = (device: Device, word: Word) => take(device, (contact, at) => hear(contact, word, at));
  function says({ contact }: Device): void {
    const words = wordsIn(clone(wordsOf(new Map([[FRIEND, contact]])))).map(([, word]) => word);
    for (const { heard } of devices) heard.push(...words);
  }
  function wake(device: Device): void {
    for (const word of device.heard.splice(0)) hears(device, word);
    for (const [, word] of backupWords(backup)) hears(device, word);
    backup = clone(backupOf(new Map([[FRIEND, device.contact]]), new Set([FRIEND])));
    take(device, (contact, at) => meet(contact, root, at));
  }
  function answer(device: Device): void {
    const verb = random() < 0.5 ? accept : compare;
    take(device, (contact, at) => verb(contact, root, at));
    says(device);
  }

  for (let step = 0; step < 12; step++) {
    const device = devices[Math.floor(random() * devices.length)];
    const what = random();
    if (!device) continue;
    if (what < 0.15) root = `R${step}`;
    else if (what < 0.6) wake(device);
    else if (what < 0.8) says(device);
    else answer(device);
  }
  for (const device of devices) wake(device);
  const [asked] = devices.filter(({ contact }) => contact.root !== root);
  if (asked) answer(asked);
  for (const device of devices) wake(device);
  for (const device of devices) device.questions = 0;
  for (const device of [...devices, ...devices]) {
    says(device);
    wake(device);
  }
  return devices.map(({ contact, questions }) => [contact.root === root, questions]);
}

test('one answer ends all questions, whatever was said before', () => {
  for (let seed = 1; seed <= LIVES; seed++)
    assert.deepEqual(
      life(seed),
      [
        [true, 0],
        [true, 0],
        [true, 0],
      ],
      `life ${seed}`,
    );
});

test('a new device does not hold on to keys that were compared once, when old messages name them', () => {
  const people = (contact: Contact) => new Map([[FRIEND, contact]]);
  const { contact: compared } = compare(unknownContact(), 'old', 10);
  const { contact } = meet(unverify(compared, 20).contact, 'new', 30);
  const backup = backupWords(clone(backupOf(people(contact), new Set([FRIEND]))));
  const words = [...backup, ...wordsIn(clone(wordsOf(people(compared))))];
  const heard = words.reduce((known, [, word]) => hear(known, word, 40).contact, unknownContact());
  assert.deepEqual([heard.root, heard.by], ['new', 'moved']);
});
