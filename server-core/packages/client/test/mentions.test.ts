import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  insertMention,
  memberIndex,
  mentionCandidates,
  mentionQuery,
  mentionsMe,
  mentionsRef,
  mentionText,
  resolveMentions,
  splitMentions,
} from '../src/mentions.ts';

const members = [
  'anna:one.example',
  'boris:one.example',
  'boris:two.example',
  'вера:one.example',
  'dot.:one.example',
];
const index = memberIndex(members);

const ids60 = Array.from({ length: 60 }, (_, i) => `u${i}:h`);
for (const [name, list, expected] of [
  ['no list', 'anna:h', null],
  ['nothing usable', ['anna', 'anna:', ':h', 'a@b:h', 'a b:h', null, {}], null],
  [
    'everyone, blanks, repeats, several colons',
    ['*', ' anna:h ', 'anna:h', 'a:b:c', '*'],
    ['*', 'anna:h', 'a:b:c'],
  ],
  ['more than 50', ids60, ids60.slice(0, 50)],
] as const)
  test(`a mention list: ${name}`, () => assert.deepEqual(mentionsRef(list), expected));

for (const [text, expected] of [
  ['hi @anna, @ANNA and @Вера', ['anna:one.example', 'вера:one.example']],
  ['mail anna@anna or @@anna', null],
  ['@boris is not clear, @Boris:TWO.example is', ['boris:two.example']],
  ['a full stop belongs to the name: @anna. @dot.', ['dot.:one.example']],
  ['@ALL @here:any.where @все', ['*']],
  [`@${'x'.repeat(64)}anna`, null],
] as const)
  test(`whom a text mentions: ${text.slice(0, 50)}`, () =>
    assert.deepEqual(resolveMentions(text, index), expected));

for (const [text, caret, expected] of [
  ['hi @', undefined, { q: '', start: 3, end: 4 }],
  ['hi @an there', 6, { q: 'an', start: 3, end: 6 }],
  ['hi @an there', undefined, null],
  ['anna@', undefined, null],
  ['😀@anna:one', 99, { q: 'anna:one', start: 2, end: 11 }],
] as const)
  test(`what is being typed: ${text} at ${caret}`, () =>
    assert.deepEqual(mentionQuery(text, caret), expected));

test('candidates: first those that start with the typed text, and everyone before them', () => {
  const rows = (q: string) =>
    mentionCandidates(q, members, (id) => (id.startsWith('anna') ? 'Tabor' : 'boris'), {
      me: 'вера:one.example',
      allLabel: 'Everyone',
    }).map(({ id, name, rank }) => [id, name, rank]);
  assert.deepEqual(rows('bor'), [
    ['boris:one.example', '', 0],
    ['boris:two.example', '', 0],
    ['dot.:one.example', 'boris', 0],
    ['anna:one.example', 'Tabor', 1],
  ]);
  assert.equal(rows('')[0]?.[0], '*');
  assert.deepEqual(mentionCandidates('a', [], null, { allLabel: 'Everyone' }), [
    { id: '*', local: 'all', name: 'Everyone', token: '@all', all: true, rank: -1 },
  ]);
});

test('the chosen mention replaces what was typed, in full where the short name is not clear', () => {
  const query = mentionQuery('hi @bo there', 6);
  assert.ok(query);
  assert.deepEqual(insertMention('hi @bo there', query, 'boris:two.example', index), {
    text: 'hi @boris:two.example  there',
    caret: 22,
  });
  assert.deepEqual([mentionText('anna:one.example', index), mentionText('*', index)], ['@anna', '@все']);
});

test('a message mentions me by its list, by my name or by everyone', () => {
  const me = 'anna:one.example';
  for (const message of [{ mentions: ['*'] }, { mentions: [], text: 'hey @Anna' }, { text: '@everyone' }]) {
    assert.equal(mentionsMe(message, me), true);
  }
  assert.equal(mentionsMe({ mentions: ['boris:one.example'], text: 'anna' }, me), false);
});

test('a text is cut into plain and highlighted pieces, also with an index that lost its map', () => {
  const text = 'a @anna b @nobody c @boris';
  const pieces = [
    { t: 'text', s: 'a ' },
    { t: 'mention', s: '@anna', userId: 'anna:one.example' },
    { t: 'text', s: ' b @nobody c ' },
    { t: 'mention', s: '@boris', userId: 'boris:two.example' },
  ];
  assert.deepEqual(splitMentions(text, index, ['boris:two.example']), pieces);
  const broken = JSON.parse(JSON.stringify(index));
  assert.deepEqual(splitMentions(text, broken), [{ t: 'text', s: text }]);
  assert.deepEqual(splitMentions('', index), []);
});
