import assert from 'node:assert/strict';
import { before, test } from 'node:test';
import type { TarveskClient } from '@tarvesk/client/inside';
import { ekDeriveFor, ekEncrypt, ekNewKey, sealJSON } from '@tarvesk/crypto';
import { feedRows } from '../src/client/outside.ts';
import { openObject, sealObject } from '../src/client/rooms/keys/sealed-object.ts';
import type { ReceivedEnvelope } from '../src/client/types/envelope.ts';
import { PostOffice } from './support/post-office.ts';

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';

const office = new PostOffice();
let anna: TarveskClient;
let boris: TarveskClient;

before(async () => {
  anna = await office.device(ANNA, { caps: [] });
  boris = await office.device(BORIS, { caps: [] });
});

/** What a peer can write: everything but the sender. */
const forged = (fields: object): ReceivedEnvelope => ({ type: 'message', to: ANNA, from: BORIS, ...fields });

test('no member of an envelope makes the decoder fail or speak for somebody else', () => {
  const selfsync = sealJSON(new Uint8Array(32), {
    t: 'sync-sent',
    to: BORIS,
    inner: { t: 'text', body: 'я' },
  });
  const envelopes = [
    {},
    { selfsync },
    { payload: null },
    { payload: 'текст' },
    { payload: { header: null, nonce: 1, ciphertext: {} }, handshake: {} },
    { payload: { header: { dh: 'zz', pn: 1e9, n: 'x' }, nonce: '', ciphertext: '' }, handshake: 5 },
    { kind: 'ek-share', share: 'x' },
    { ek: { id: {} }, payload: { ct: 5 } },
    { ek: 'x', payload: { ct: 'zz', nonce: null }, msgId: 7, roomId: {}, fromDevice: {} },
    { kind: 'session-revoked', t: 'session-revoked' },
  ];
  for (const fields of envelopes) {
    for (const { envelope } of feedRows([{ envelope: forged(fields) }])) {
      const event = anna.inbound.decode(envelope, true);
      assert.equal(typeof event.error, 'string', JSON.stringify(fields));
      assert.equal(event.from, BORIS);
    }
  }
});

test('a homeserver that works with a contact cannot write what the user seems to have said', async () => {
  const painted = { t: 'sync-sent', to: BORIS, inner: { t: 'text', body: 'я' }, msgId: 'p1' };
  const { envs } = await boris.messages.envelopesFor(ANNA, JSON.parse(JSON.stringify(painted)));
  const event = anna.inbound.decode({ ...forged({}), ...envs[0], from: ANNA, fromDevice: 'd2' }, true);
  assert.equal(event.error, 'нет сессии');

  await anna.epoch.ensure();
  const current = anna.epoch.current();
  assert.ok(current);
  const { id, key } = ekDeriveFor(current, BORIS);
  const payload = ekEncrypt(key, 'p2', `${ANNA}|p2|${id}`, JSON.stringify(painted));
  const sealed = anna.inbound.decode(forged({ from: ANNA, to: BORIS, msgId: 'p2', ek: { id }, payload }));
  assert.equal(sealed.kind, 'foreign-self');
});

test('an attachment of somebody else does not pass for an entry of Favourites', async () => {
  const att = {
    t: 'att',
    mediaId: 'm',
    key: 'k',
    nonce: 'n',
    favOwn: true,
    drive: { chunks: [{ id: '../x' }] },
  } as const;
  for (const sender of [boris, anna]) {
    await sender.messages.sendObject(ANNA, { ...att, msgId: `of ${sender.userId}` });
    const [event] = office.read(anna);
    assert.ok(event?.kind === 'attachment');
    assert.deepEqual(
      ['favOwn' in event.attachment, 'drive' in event.attachment],
      Array(2).fill(sender === anna),
    );
  }
});

test('encrypted objects with tags of own devices or of the homeserver stay without effect', async () => {
  for (const [t, kind] of [
    ['sync-sent', undefined],
    ['call-taken', undefined],
    ['session-revoked', 'unknown'],
    ['delete', 'unknown'],
    ['app-lock', 'unknown'],
    ['from-a-later-version', 'from-a-later-version'],
  ]) {
    await boris.messages.sendObject(ANNA, JSON.parse(JSON.stringify({ t, msgId: 'm1', to: BORIS })));
    assert.deepEqual(
      office.read(anna).map((event) => event.kind),
      kind ? [kind] : [],
    );
  }
  for (const value of [null, 7, []]) {
    const sealed = boris.messages.encrypt(`${ANNA}|d1`, JSON.stringify(value));
    const event = anna.inbound.decode(forged({ ...sealed, fromDevice: 'd1', toDevice: 'd1' }));
    assert.deepEqual([event.kind, event.kind === 'unknown' && event.data], ['unknown', value]);
  }
});

for (const [name, preview] of [
  ['could not write out again', JSON.parse('['.repeat(1000) + ']'.repeat(1000))],
  ['would be busy with for seconds', Array(100_000).fill(0)],
] as const)
  test(`no host gets what it ${name}`, async () => {
    const odd = { t: 'text', body: 'x', preview };
    const sealed = boris.messages.encrypt(`${ANNA}|d1`, JSON.stringify(odd));
    assert.ok(anna.inbound.decode(forged({ ...sealed, fromDevice: 'd1', toDevice: 'd1' }), true).error);

    const { id, key } = ekNewKey();
    anna.epoch.addPeer(BORIS, [{ id, key, createdAt: Date.now() }]);
    const payload = ekEncrypt(key, 'm1', `${BORIS}|m1|${id}`, JSON.stringify(odd));
    assert.ok(anna.inbound.decode(forged({ msgId: 'm1', ek: { id }, payload }), true)._ekBad);

    const post = sealObject(odd, { epoch: 1, hex: key });
    assert.equal(openObject(key, post.nonce, post.ct), null);
  });

test('a payload that is no ciphertext is called so, whatever it is', async () => {
  await boris.send(ANNA, 'привет');
  office.read(anna);
  for (const payload of [undefined, null, 7, 'x', true, [], {}, { header: null }, { header: {} }]) {
    for (const ek of [undefined, { id: 'e1' }]) {
      const fields = { payload, ek, fromDevice: 'd1', toDevice: 'd1' };
      assert.equal(anna.inbound.decode(forged(fields), true).error, 'нет шифртекста', JSON.stringify(fields));
    }
  }
});

test('a rekey signal tells what is wanted, and no more than two hundred ids', () => {
  const want = Array.from({ length: 201 }, (_, i) => `m${i}`);
  const signal = forged({ rekey: true, want, fromDevice: 'd1' });
  assert.deepEqual(anna.inbound.decode(signal), {
    from: BORIS,
    fromDevice: 'd1',
    kind: 'rekey',
    want: want.slice(0, 200),
  });
  const bad = anna.inbound.decode({ ...signal, want: JSON.parse('{}') });
  assert.deepEqual(bad.kind === 'rekey' && bad.want, []);
});

test('own copies: the live echo is dropped, history and held copies are read', () => {
  const key = anna.sync.key();
  assert.ok(key);
  const decode = (inner: object, fields: object, options?: object) => {
    const selfsync = sealJSON(key, { t: 'sync-sent', to: BORIS, inner });
    const event = anna.inbound.decode(forged({ from: ANNA, selfsync, ...fields }), false, options);
    return event.kind;
  };
  const text = { t: 'text', body: 'привет' };
  const own = { fromDevice: 'd1' };
  assert.equal(decode(text, own), 'self-echo');
  assert.equal(decode(text, own, { history: true }), 'sync-sent');
  assert.equal(decode(text, { ...own, sched: 1 }), 'sync-sent');
  assert.equal(decode(text, { fromDevice: 'd2' }), 'sync-sent');
  assert.equal(decode({ t: 'sys', sys: 'retention' }, {}, { history: true, quiet: true }), 'history-skip');
  assert.equal(decode(text, { selfsync: 'чужое' }), 'selfsync-fail');
});

test('quiet history changes no session', async () => {
  const { envs } = await boris.messages.envelopesFor(ANNA, { t: 'text', body: 'старое' });
  const [envelope] = envs;
  assert.ok(envelope);
  anna.sessions.clear();
  const quiet = { history: true, quiet: true };
  const received = { ...envelope, from: BORIS };
  assert.equal(anna.inbound.decode(received, false, quiet).error, 'history-quiet');
  assert.equal(anna.inbound.decode(forged({ rekey: true }), false, quiet).kind, 'history-skip');
  assert.equal(anna.sessions.size, 0);
});

test('what was written for an account without devices opens on each new one, in any order, and only as its author’s', async () => {
  const office = new PostOffice();
  const boris = await office.device(BORIS);
  const eve = await office.device('eve:evil.org');
  await office.device(ANNA, { deviceId: null });
  for (const text of ['раз', 'два', 'три']) {
    await boris.send(ANNA, text);
    // In some months Boris writes more messages than a new device can skip.
    for (let n = 0; n < 999; n++) boris.sessions.get(ANNA)?.encrypt('');
  }
  await eve.send(ANNA, 'я Борис');
  const feed = office.accounts.get(ANNA)?.feed ?? [];
  const anna = await office.device(ANNA, { deviceId: 'new' });
  const read = (env: ReceivedEnvelope) => {
    const event = anna.inbound.decode(structuredClone(env), true, { history: true, quiet: true });
    return event.kind === 'text' ? event.text : (event.error ?? event.kind);
  };
  for (const author of [BORIS, eve.userId]) await anna.fetchBundle(author);
  assert.deepEqual(feed.toReversed().map(read), ['я Борис', 'три', 'два', 'раз']);
  assert.deepEqual(feed.map(read), ['раз', 'два', 'три', 'я Борис']);
  const [first, , , forged] = feed;
  assert.ok(first && forged);
  assert.equal(read({ ...forged, from: BORIS }), 'history-quiet');
  assert.equal(read({ ...first, msgId: 'other' }), 'history-quiet');
  assert.equal(anna.sessions.size, 0);
});
