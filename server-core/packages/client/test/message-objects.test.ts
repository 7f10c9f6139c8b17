import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { fwdRef, replyRef, syncInnerFwd } from '../src/client/messages/references.ts';

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';
const ROOM = '!12345678:x.org';
const LONG = 'x'.repeat(1_000_000);

const anna = new TarveskClient({ name: 'Анна', userId: ANNA, baseUrl: 'http://x' });
anna.mediaRefused = (from) => from !== ANNA;
const notes: unknown[] = [];
anna.chats.noteRetention = (...note) => notes.push(note);

const read = (obj: object, env: { from: string; roomId?: string } = { from: BORIS }) =>
  anna.inbound.toEvent({ ...obj }, env);
const anim = { h: 'a'.repeat(40), t: 'gif' };
const blob = { t: 'att', mediaId: 'i', key: 'k', nonce: 'n', mime: 'image/png' };

for (const [name, obj, env, wanted] of [
  [
    'a text with damaged members',
    { t: 'text', body: 7, tl: { u: 0 }, fw: { from: 5 }, mn: [null, '*', 'a@b', ANNA, ANNA], sts: 'x' },
    undefined,
    { text: '', tl: null, fwdFrom: undefined, mentions: ['*', ANNA], sts: null, silent: false, reply: null },
  ],
  [
    'a text from no time',
    { t: 'text', body: 'x', sts: -9e15, editedAt: 9e15, tl: { u: 1e300 } },
    undefined,
    { sts: null, editedAt: null, tl: null },
  ],
  [
    'a time lock on a forwarded text',
    { t: 'text', body: 'x', tl: { u: 5 }, fw: { from: 'f'.repeat(300) } },
    undefined,
    { tl: { u: 5, c: 0 }, fwdFrom: 'f'.repeat(200), fwdChat: null },
  ],
  ['a refused picture', blob, undefined, { kind: 'media-refused', mk: 'photo', attachment: undefined }],
  [
    'a picture in a group',
    blob,
    { from: BORIS, roomId: ROOM },
    { kind: 'attachment', roomId: ROOM, attachment: { ...blob, _origin: 'y.org' } },
  ],
  [
    'a picture with another origin',
    { ...blob, origin: 'z.org', _origin: 'evil' },
    { from: ANNA },
    { attachment: { ...blob, origin: 'z.org', _origin: 'z.org' } },
  ],
  [
    'a program that looks like a document',
    { ...blob, filename: 'Invoice_\u202Efdp.exe' },
    { from: BORIS, roomId: ROOM },
    { attachment: { ...blob, filename: 'Invoice_fdp.exe', _origin: 'y.org' } },
  ],
  [
    'a drawing with a script',
    { ...blob, mime: 'image/svg+xml' },
    { from: BORIS, roomId: ROOM },
    { attachment: { ...blob, mime: 'application/octet-stream', _origin: 'y.org' } },
  ],
  [
    'a card of an address as people type it',
    { t: 'text', body: 'x', preview: { url: 'www.example.org/a', title: 'Photos' } },
    undefined,
    { preview: { url: 'www.example.org/a', title: 'Photos' } },
  ],
  [
    'a card that leads to a script',
    { t: 'text', body: 'x', preview: { url: 'javascript:steal()', title: 'Photos' } },
    undefined,
    { preview: { title: 'Photos' } },
  ],
  [
    'a gift',
    { t: 'gift', anim },
    undefined,
    { gift: { emoji: undefined, name: undefined, price: undefined, msg: '', anon: false, anim } },
  ],
  [
    'a gift with a foreign animation',
    { t: 'gift', emoji: '🎁', name: 'x', price: 1, anim: { ...anim, t: 'png' } },
    undefined,
    { gift: { emoji: '🎁', name: 'x', price: 1, msg: '', anon: false } },
  ],
  [
    'a pin',
    { t: 'pin', target: 'm', on: 1, from: {}, at: 5 },
    undefined,
    { peer: BORIS, by: BORIS, on: true, author: null, at: 5 },
  ],
  [
    'an own alias of another',
    { t: 'alias', peer: ANNA },
    undefined,
    { kind: 'foreign-self', _ignore: true, peer: undefined },
  ],
  [
    'an own alias',
    { t: 'alias', peer: BORIS },
    { from: ANNA },
    { kind: 'alias', peer: BORIS, name: '', from: ANNA },
  ],
  [
    'a forged sign-out',
    { t: 'session-revoked' },
    undefined,
    { kind: 'unknown', data: { t: 'session-revoked' } },
  ],
  ['an opened time lock with an endless id', { t: 'tl-open', ref: LONG }, undefined, { ref: null }],
  [
    'a call with an endless id',
    { t: 'call', event: 'hangup', callId: LONG },
    undefined,
    { call: { t: 'call', event: 'hangup', callId: '', media: 'audio' } },
  ],
  ['a forged attachment event', { t: 'attachment' }, undefined, { kind: 'unknown' }],
  ['a tag from the prototype', { t: 'constructor' }, undefined, { kind: 'constructor' }],
  ['no tag', { msgId: 'm' }, undefined, { kind: 'unknown', msgId: 'm', from: BORIS, roomId: null }],
] as const) {
  test(`${name} as an event`, () => {
    const event = read(obj, env);
    const found = Object.fromEntries(Object.keys(wanted).map((key) => [key, Reflect.get(event, key)]));
    assert.deepEqual(found, wanted);
  });
}

test('only a direct notice changes the period of a chat', () => {
  const notice = { t: 'sys', sys: 'retention', ttl: '1d', at: 5 };
  read(notice, { from: BORIS, roomId: ROOM });
  read({ t: 'sync-sent', roomId: ROOM, to: BORIS, inner: notice }, { from: ANNA });
  read({ t: 'sync-sent', to: 'clara:x.org', inner: notice });
  assert.deepEqual(notes, []);
  read(notice);
  read({ t: 'sync-sent', to: BORIS, inner: notice }, { from: ANNA });
  assert.deepEqual(notes, [
    [BORIS, { ttl: '1d', by: BORIS, at: 5 }],
    [BORIS, { ttl: '1d', by: ANNA, at: 5, isOwn: true }],
  ]);
});

test('what a peer calls his messages does not fill the saved state', () => {
  notes.length = 0;
  for (const obj of [
    { t: 'reaction', target: LONG, emoji: 'x', on: true, at: 5 },
    { t: 'reaction', target: 'm', emoji: LONG, on: true, at: 5 },
    { t: 'text', msgId: LONG, editedAt: 5 },
    { t: 'sys', sys: 'retention', ttl: LONG, at: 5 },
  ])
    read(obj);
  assert.ok(JSON.stringify([...anna.editedAt, notes]).length < 1000);
});

test('references are cut into shape before they are sent', () => {
  const src = { room: ROOM, name: ' a \n b ', kind: 'other' };
  assert.deepEqual(replyRef({ id: 'i'.repeat(70), from: '', text: ` a\n\n${'b'.repeat(200)}`, src }), {
    id: 'i'.repeat(64),
    text: `a ${'b'.repeat(158)}`,
    src: { room: ROOM, name: 'a b' },
  });
  assert.equal(replyRef({ text: 'x' }), null);
  assert.deepEqual(fwdRef({ from: BORIS, chat: ' ' }), { from: BORIS });
  assert.equal(fwdRef({ chat: 'x' }), null);
  const empty = { fw: { from: '' } };
  assert.equal(syncInnerFwd(empty), empty);
});
