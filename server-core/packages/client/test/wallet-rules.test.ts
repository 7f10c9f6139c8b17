import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BANK_CHECK_CONFIRM_MS, BANK_CHECK_RETRY_MS, bankCheckDue, bankCheckMark } from '@tarvesk/client';
import { giftMatches, giftQueryStems } from '@tarvesk/client/gift-search';
import { TarveskClient } from '@tarvesk/client/inside';

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';

/** On record at the wallet service. */
function newClient(): TarveskClient {
  const client = new TarveskClient({ name: 'Анна', userId: ANNA, baseUrl: 'http://x' });
  client.bank.ensureRegistered = async () => {};
  return client;
}

const DAY = BANK_CHECK_RETRY_MS;
const NOW = 1000 * DAY;

test('an account registers once, tries again daily and confirms monthly', () => {
  const record = { userId: ANNA, registeredAt: 0, firstAt: 0, lastTry: 0, fails: 0 };
  for (const [name, rec, due] of [
    ['no record', null, true],
    ['another account', { ...record, userId: 'b:x.org', registeredAt: NOW }, true],
    ['registered', { ...record, registeredAt: NOW - BANK_CHECK_CONFIRM_MS + 1 }, false],
    ['registered long ago', { ...record, registeredAt: NOW - BANK_CHECK_CONFIRM_MS }, true],
    ['tried today', { ...record, lastTry: NOW - DAY + 1 }, false],
    ['tried yesterday', { ...record, lastTry: NOW - DAY }, true],
  ] as const)
    assert.equal(bankCheckDue(rec, ANNA, NOW), due, name);

  const first = bankCheckMark(null, ANNA, true, 5);
  const failed = bankCheckMark(first, ANNA, false, 9);
  assert.deepEqual(failed, { userId: ANNA, registeredAt: 0, firstAt: 5, lastTry: 9, fails: 1 });
});

test('gifts are found in whatever form the word is', () => {
  for (const [query, stems] of [
    ['розы', ['роз']],
    ['Ёлку!', ['елк']],
    ['roses кот', ['rose', 'кот']],
    ['иями', []],
    ['🌹', []],
  ] as const)
    assert.deepEqual(giftQueryStems(query), stems);
  const rose = { name: 'Роза', nameEn: 'Rose', emoji: '🌹' };
  assert.deepEqual(
    ['розами', 'roses', '🌹', 'тюльпан'].map((query) => giftMatches(rose, query)),
    [true, true, true, false],
  );
});

test('a history that nobody could read is not taken for an empty one', async () => {
  const anna = newClient();
  const unsigned = Response.json({ balance: 3, ops: [{ id: 1 }] });
  for (const [signed, answer, count, error] of [
    ['fetch failed', unsigned, 0, /fetch failed/],
    ['history: 404', Response.json({}, { status: 404 }), 0, /404/],
    ['history: 404', unsigned, 1, /^$/],
  ] as const) {
    anna.bank.signed = async () => Promise.reject(new Error(signed));
    anna.bank.fetch = async () => answer;
    const history = await anna.bankHistory();
    assert.equal(history.ops.length, count);
    assert.match(history.error ?? '', error);
  }
});

test('a gift is told in the chat; its animation is fetched once', async () => {
  const anna = newClient();
  const ordered: unknown[] = [];
  anna.bank.signed = async (_path, fields) => {
    ordered.push(fields);
    const anim = { h: 'AB'.repeat(20), t: 'gif' };
    return { balance: 5, gift: { emoji: '🌹', name: 'Роза', price: 10, nameEn: 'Rose', anim } };
  };
  const told: string[] = [];
  anna.messages.sendObject = async (_to, inner) => {
    told.push(JSON.stringify(inner));
    return { msgId: 'm1', delivered: false, queued: false };
  };
  const note = 'я'.repeat(200);
  const { balance, msgId } = await anna.sendGift(BORIS, { giftId: 7, msg: `${note}я` });
  assert.deepEqual([balance, msgId], [5, 'm1']);
  assert.deepEqual(ordered, [{ to: BORIS, giftId: 7, msg: note, anon: false }]);
  const gift = { t: 'gift', emoji: '🌹', name: 'Роза', price: 10, msg: note, anon: false, nameEn: 'Rose' };
  assert.deepEqual(told, [JSON.stringify(gift)]);
  anna.messages.sendObject = () => Promise.reject(new Error('нет ключей'));
  assert.equal((await anna.sendGift(BORIS, { giftId: 7 })).msgId, null);

  let asked = 0;
  anna.bank.fetch = async () => {
    if (asked++ === 0) throw new Error('нет сети');
    return new Response(Uint8Array.of(1, 2), { headers: { 'content-type': 'image/gif; x' } });
  };
  const hash = 'ab'.repeat(20);
  await assert.rejects(anna.giftMedia(hash));
  const [file] = await Promise.all([anna.giftMedia(hash), anna.giftMedia(hash)]);
  assert.deepEqual(file, { type: 'gif', mime: 'image/gif', bytes: Uint8Array.of(1, 2), b64: 'AQI=' });
  assert.equal(asked, 2);
  await assert.rejects(anna.giftMedia(hash.toUpperCase()), /bad gift media id/);
});

test('a node is bound with a code that was made for this account', async () => {
  const anna = newClient();
  anna.bank.signed = async (_path, fields) => fields;
  const code = (claim: unknown) => Buffer.from(JSON.stringify(claim)).toString('base64url');
  const relayId = 'Ab'.repeat(32);
  const bound = await anna.bindNode(` ${code({ relayId, userId: ANNA, sig: 's' })}\n`);
  assert.deepEqual(bound, { ok: true, relayId });
  for (const [claim, refusal] of [
    [{ relayId, userId: 'b:x.org', sig: 's' }, /другого аккаунта \(b:x\.org\)/],
    [{ relayId }, /Некорректный код/],
    [[relayId], /Некорректный код/],
  ] as const)
    await assert.rejects(anna.bindNode(code(claim)), refusal);
  await assert.rejects(anna.bindNode('?!'), /Некорректный код/);
});
