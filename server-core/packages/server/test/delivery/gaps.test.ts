import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ANN, BOB, message, startLiveServer } from '../realtime/fixture.ts';

/** Copied into plain objects, since the report's objects inherit nothing. */
const plain = (value: unknown): unknown => JSON.parse(JSON.stringify(value));

test('the report tells missing copies from unconfirmed ones', async (t) => {
  const { store, delivery, login } = await startLiveServer(t);
  login(BOB);
  store.putDevice(BOB, 'mob-1', {}, { info: { model: 'Fold', host: 'pocket' } });
  store.putDevice(BOB, 'desk', {});
  store.putDevice(BOB, 'pad', {}, { info: { kind: 'tablet' } });
  store.setAckMode(BOB, 'mob-1');
  store.setAckMode(BOB, 'desk');

  const odd = '__proto__';
  await delivery.deliverLocal(message({ msgId: 'all' }));
  await delivery.deliverLocal(message({ msgId: odd, toDevice: 'desk' }));
  store.ackDevice(BOB, 'mob-1', store.historyHead(BOB));
  store.markPurged(BOB, ['wiped']);
  const devices = store.deviceIdsOf(BOB);
  const report = delivery.localGaps(BOB, ['all', odd, 'lost', 'wiped'], ANN);
  assert.deepEqual(
    plain(report),
    JSON.parse(`{
      "v": 2,
      "devices": ${JSON.stringify(devices)},
      "gaps": { "all": [], "__proto__": ["mob-1", "pad"], "lost": ${JSON.stringify(devices)}, "wiped": [] },
      "acked": { "all": ["mob-1"], "__proto__": [], "lost": [], "wiped": ${JSON.stringify(devices)} },
      "legacy": ["pad"],
      "purged": ["wiped"]
    }`),
  );

  const devList = (requester: string | null) => delivery.localGaps(BOB, ['all'], requester).devList;
  const list = {
    'mob-1': { label: 'Fold', sub: 'pocket', kind: 'phone' },
    desk: { label: 'Компьютер', sub: '', kind: 'computer' },
    pad: { label: 'Телефон', sub: '', kind: 'phone' },
  };
  store.putPrivacy(BOB, { showDevices: true });
  assert.deepEqual(plain(devList(ANN)), list);
  assert.equal(devList('eve:here'), undefined, 'only for who sent the message');
  assert.equal(devList(null), undefined);
  store.putPrivacy(BOB, { showDevices: true, blocked: [ANN] });
  assert.equal(devList(ANN), undefined);
});

test('another server is asked, and its silence shows no gaps', async (t) => {
  const { delivery, elsewhere } = await startLiveServer(t);
  const asked: string[] = [];
  elsewhere.get = async (domain, path) => {
    asked.push(domain + path);
    return { status: 200, data: { v: 2, devices: ['d'] } };
  };
  const ask = () => delivery.deliveryGapsFor('far:away', ['a&b', 'c'], ANN);
  assert.deepEqual(await ask(), { v: 2, devices: ['d'] });
  assert.deepEqual(asked, [
    'away/_tarvesk/federation/v1/delivery-gaps?to=far%3Aaway&msgIds=a%26b%2Cc&from=ann%3Ahere',
  ]);
  elsewhere.get = async () => ({ status: 404, data: { error: 'x' } });
  assert.deepEqual(await ask(), { devices: [], gaps: {} });
});
