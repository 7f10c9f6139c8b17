import assert from 'node:assert/strict';
import { test } from 'node:test';
import { better, FROM_SERVER, type HeldKey } from '../src/client/rooms/keys/held-key.ts';

const key = (more: Partial<HeldKey>): HeldKey => ({
  hex: 'a',
  by: 'ann',
  newUntil: 5,
  state: 'new',
  ...more,
});

for (const [name, held, given, kept] of [
  ['a held key stays', {}, { hex: 'b', by: 'bob' }, {}],
  ['also when it is still to be proven', { by: '' }, { by: 'bob' }, { by: '' }],
  ['one that failed gives way to any other', { state: 'doubtful' }, { hex: 'b' }, { hex: 'b' }],
  ['unless somebody else gives the same', { state: 'doubtful' }, { by: 'bob' }, { by: 'bob' }],
  ['the same wrap says nothing new', { state: 'doubtful' }, {}, { state: 'doubtful' }],
  [
    'one that nobody may give, to another wrap',
    { state: 'refused' },
    { hex: 'b', by: 'c' },
    { hex: 'b', by: 'c' },
  ],
  ['and not to its own', { state: 'refused' }, { hex: 'b' }, { state: 'refused' }],
  ['an own device has proven it', {}, { by: undefined, maker: 'bob:x', newUntil: 9 }, { maker: 'bob:x' }],
  [
    'what the homeserver tells everybody may have',
    {},
    { by: FROM_SERVER, newUntil: 1 / 0 },
    { newUntil: 1 / 0 },
  ],
  ['no member makes an old key new', {}, { by: 'bob', newUntil: 9 }, {}],
] satisfies [string, Partial<HeldKey>, Partial<HeldKey>, Partial<HeldKey>][])
  test(`of two keys: ${name}`, () => assert.deepEqual(better(key(held), key(given)), key(kept)));
