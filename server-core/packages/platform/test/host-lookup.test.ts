import assert from 'node:assert/strict';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { type TestContext, test } from 'node:test';
import { createHostLookup } from '@tarvesk/platform';

/** A name server that knows "good.test" and is silent about every other name. */
function answerTo(query: Buffer): Buffer | null {
  if (!query.includes('good')) return null;
  const isIpv4 = query.readUInt16BE(query.indexOf('test') + 5) === 1;
  const end = query.indexOf('test') + 9;
  const header = Buffer.from([...query.subarray(0, 2), 0x81, 0x80, 0, 1, 0, isIpv4 ? 1 : 0, 0, 0, 0, 0]);
  const record = Buffer.from([0xc0, 12, 0, 1, 0, 1, 0, 0, 0, 60, 0, 4, 93, 184, 216, 34]);
  return Buffer.concat([header, query.subarray(12, end), isIpv4 ? record : Buffer.alloc(0)]);
}

async function nameServer(t: TestContext, asked: string[] = []): Promise<string> {
  const server = createSocket('udp4');
  server.on('message', (query, { port, address }) => {
    asked.push(query.subarray(13, 13 + (query[12] ?? 0)).toString());
    const answer = answerTo(query);
    if (answer) server.send(answer, port, address);
  });
  server.bind(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  return `127.0.0.1:${server.address().port}`;
}

test('silent name servers hold up nobody else, and are not asked again at once', async (t) => {
  const asked: string[] = [];
  const servers = [await nameServer(t, asked)];
  const lookup = createHostLookup({ servers, tryMs: 1000, now: () => 0 });

  let given = 0;
  const silent = Array.from({ length: 40 }, (_, n) =>
    assert.rejects(lookup(`s${n}.test`)).then(() => given++),
  );
  assert.deepEqual(await lookup('good.test'), [{ address: '93.184.216.34', family: 4 }]);
  assert.equal(given, 0, 'while forty others wait');
  await Promise.all(silent);

  const questions = () => asked.filter((name) => name === 's1').length;
  const before = questions();
  await assert.rejects(lookup('S1.test'));
  assert.equal(questions(), before);
  assert.deepEqual(await lookup('10.0.0.1'), [{ address: '10.0.0.1', family: 4 }]);
  assert.ok((await lookup('localhost')).length > 0);
});

test('after a change of network the name servers of the new one are asked', async (t) => {
  let now = 0;
  const servers = ['127.0.0.1:1'];
  const lookup = createHostLookup({ servers, tryMs: 1000, now: () => now });
  await assert.rejects(lookup('good.test'));
  servers[0] = await nameServer(t);
  now = 25_000;
  assert.equal((await lookup('good.test'))[0]?.address, '93.184.216.34');
});
