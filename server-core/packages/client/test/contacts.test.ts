import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  accept,
  type Change,
  type Contact,
  compare,
  hear,
  mayStillCount,
  meet,
  unknownContact,
  unverify,
} from '../src/client/devices/contacts/record.ts';
import { addAuthors, loadContacts, saveContacts } from '../src/client/devices/contacts/saved.ts';
import { person } from './support/people.ts';

const NOW = 100;
type Verb = (contact: Contact) => Change;
const told =
  (by: Contact['by'], root: string, at: number, since = 0): Verb =>
  (contact) =>
    hear(contact, { root, by, at, since, former: [] }, NOW);
const after = (...verbs: Verb[]): Contact =>
  verbs.reduce((contact, verb) => verb(contact).contact, unknownContact());
const shown =
  (root: string, now = NOW): Verb =>
  (contact) =>
    meet(contact, root, now);
const accepted =
  (root: string, now = NOW): Verb =>
  (contact) =>
    accept(contact, root, now);
const compared =
  (root: string, now = NOW): Verb =>
  (contact) =>
    compare(contact, root, now);

const BEFORE: Record<string, Contact> = {
  unknown: unknownContact(),
  met: after(shown('R')),
  told: after(told('told', 'R', 0)),
  accepted: after(accepted('R', 50)),
  compared: after(compared('R', 50)),
};

/** The root, how it is known, since when he may read if not everything, and what the user is told. */
const outcome = ({ contact: { root, by, since }, tell }: Change): string =>
  [root, root && by, since, tell && `(${tell})`].filter(Boolean).join(' ');

for (const [name, verb, ...expected] of [
  ['is shown the same root', shown('R'), 'R met 100', 'R met 100', 'R told', 'R accepted', 'R compared'],
  [
    'is shown another root',
    shown('M'),
    ...['M met 100', 'M moved 100 (moved)', 'M moved 100 (moved)'],
    ...['M moved 100 (moved)', 'R compared (blocked)'],
  ],
  [
    'reads the same root in the key backup',
    told('moved', 'R', 0, 7),
    ...['R moved 7', 'R moved 7', 'R told', 'R accepted', 'R compared'],
  ],
  [
    'reads there that another device met him earlier',
    told('told', 'R', 0, 30),
    ...['R told 30', 'R told 30', 'R told', 'R accepted', 'R compared'],
  ],
  [
    'reads another root in the key backup',
    told('moved', 'M', 0, 7),
    ...['M moved 7', 'R moved 100 (moved)', 'R told', 'R accepted', 'R compared'],
  ],
  [
    'hears that the same root was compared later',
    told('compared', 'R', 60),
    ...['R compared', 'R compared', 'R compared', 'R compared', 'R compared'],
  ],
  [
    'hears that the same root was compared earlier',
    told('compared', 'R', 40),
    ...['R compared', 'R compared', 'R compared', 'R accepted', 'R compared'],
  ],
  [
    'hears that another root was compared later',
    told('compared', 'M', 60),
    ...['M compared', 'M compared (moved)', 'M compared (moved)', 'M compared', 'M compared'],
  ],
  [
    'hears that another root was compared earlier',
    told('compared', 'M', 40),
    ...['M compared', 'M compared (moved)', 'M compared (moved)'],
    ...['R accepted (blocked)', 'R compared (blocked)'],
  ],
  [
    'hears that another root was accepted later',
    told('accepted', 'M', 60),
    ...['M accepted', 'M accepted (moved)', 'M accepted (moved)', 'M accepted', 'R compared (blocked)'],
  ],
  [
    'hears that another root was accepted earlier',
    told('accepted', 'M', 40),
    ...['M accepted', 'M accepted (moved)', 'M accepted (moved)', 'R accepted', 'R compared (blocked)'],
  ],
  [
    'is told to accept another root',
    accepted('M'),
    ...['M accepted', 'M accepted', 'M accepted', 'M accepted', 'M compared'],
  ],
  [
    'is told that another root was compared',
    compared('M'),
    ...['M compared', 'M compared (moved)', 'M compared (moved)', 'M compared (moved)', 'M compared (moved)'],
  ],
  [
    'is told that nothing was compared',
    (contact) => unverify(contact, NOW),
    ...['', 'R met 100', 'R told', 'R accepted', 'R accepted'],
  ],
] satisfies [string, Verb, ...string[]][])
  test(`a device that ${name}`, () => {
    const found = Object.values(BEFORE).map((contact) => outcome(verb(contact)));
    assert.deepEqual(found, expected, Object.keys(BEFORE).join(', '));
  });

for (const [name, verbs, expected] of [
  [
    'somebody comes back after the true root was accepted',
    [shown('R'), shown('M'), shown('R'), accepted('R'), shown('M')],
    'M moved 100 (moved)',
  ],
  [
    'an old phone repeats what the user has replaced here',
    [compared('R', 10), shown('M'), accepted('M', 50), told('compared', 'R', 10)],
    'M compared',
  ],
  [
    'an old phone repeats it while a third root is shown',
    [accepted('R', 10), shown('M'), accepted('M', 50), shown('X'), told('accepted', 'R', 10)],
    'X moved 100',
  ],
  [
    'a clock that is ahead has named the time of a comparison',
    [told('compared', 'R', 9e15), (contact) => hear(contact, word('M'), NOW + 2)],
    'M compared',
  ],
  [
    'it repeats that after the user’s later word',
    [told('compared', 'R', 9e15), shown('M'), accepted('M'), told('compared', 'R', 9e15)],
    'M compared',
  ],
  [
    'an acceptance arrives that is older than the next change',
    [shown('R', 10), shown('M', 50), told('accepted', 'R', 20)],
    'M moved 50',
  ],
  [
    'a device that came later hears what was replaced before',
    [(contact) => hear(contact, word('M'), NOW + 2), told('compared', 'O', 10)],
    'M compared',
  ],
  [
    'one device after the other tells since when it knows him',
    [told('told', 'R', 0, 60), told('told', 'R', 0, 80), told('told', 'R', 0, 30)],
    'R told 30',
  ],
  ['a refused root is compared', [compared('R'), shown('M'), compared('M')], 'M compared'],
] satisfies [string, Verb[], string][])
  test(`what stands when ${name}`, () => {
    const last = verbs.pop();
    assert.equal(last && outcome(last(after(...verbs))), expected);
  });

function word(root: string) {
  return { root, by: 'compared', at: NOW + 1, since: 0, former: ['O'] } as const;
}

test('what was learnt under a root goes with it, and keys of others open what is older than the user’s word', () => {
  const first = after(shown('R'));
  first.learnt.senders.set('key', true);
  assert.equal(compare(first, 'R', NOW).contact.learnt.senders.size, 1);
  const moved = meet(first, 'M', NOW).contact;
  assert.equal(moved.learnt.senders.size, 0);
  const settled = accept(moved, 'M', NOW).contact;
  const again = compare(settled, 'M', 2 * NOW).contact;
  const ages = (contact: Contact) => [NOW - 1, NOW].map((at) => mayStillCount(contact, 'X', at));
  assert.deepEqual([moved, settled, again].map(ages), [
    [true, true],
    [true, false],
    [true, false],
  ]);
});

test('what is heard or shown once more changes nothing', () => {
  for (const verbs of [
    [shown('R')],
    [compared('R', 50), shown('M')],
    [told('compared', 'R', 9e15)],
    [told('accepted', 'R', 40)],
    [told('compared', 'R', 40), told('accepted', 'R', 60)],
  ]) {
    const contact = after(...verbs);
    assert.equal(verbs.at(-1)?.(contact).contact, contact);
  }
});

test('contacts survive a restart, and an earlier release that ran meanwhile', async () => {
  const contacts = new Map(Object.entries({ ...BEFORE, blocked: after(compared('R'), shown('M')) }));
  contacts.set('told of', after(told('told', 'R', 0, 30)));
  contacts.set('moved', after(shown('R'), shown('M')));
  contacts.set('renewed', after(compared('R'), accepted('M', 200), compared('M', 300)));
  addAuthors(contacts, ['compared|key|R', 'renewed|key', 'only in rooms|key']);
  contacts.delete('unknown');
  const saved = JSON.parse(JSON.stringify(saveContacts(Object.assign(await person('anna'), { contacts }))));
  assert.deepEqual(loadContacts({ ...saved, ek: { v2At: NOW } }), contacts);
  assert.deepEqual(saved.verified, { compared: 'R', blocked: 'R', renewed: 'M' });

  saved.pins.moved = 'X';
  assert.deepEqual(loadContacts(saved).get('moved')?.former, []);
  const undated = loadContacts({ pins: { old: 'R' }, verified: { old: 'R' } }).get('old');
  assert.ok(undated);
  const ages = [-1000, 1000].map((ms) => mayStillCount(undated, 'X', Date.now() + ms));
  assert.deepEqual(ages, [true, false], 'compared before the time of that was noted');
});
