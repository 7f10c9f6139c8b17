import assert from 'node:assert/strict';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { test } from 'node:test';
import { createHostLookup } from '@tarvesk/platform';

/** Answers questions for "good.test", and those for anything else never. */
function answerTo(query: Buffer): Buffer | null {
  if (!query.includes('good')) return null;
  const isIpv4 = query.readUInt16BE(query.indexOf('test') + 5) === 1;
  const end = query.indexOf('test') + 9;
  const header = Buffer.from([...query.subarray(0, 2), 0x81, 0x80, 0, 1, 0, isIpv4 ? 1 : 0, 0, 0, 0, 0]);
  const record = Buffer.from([0xc0, 12, 0, 1, 0, 1, 0, 0, 0, 60, 0, 4, 93, 184, 216, 34]);
  return Buffer.concat([header, query.subarray(12, end), isIpv4 ? record : Buffer.alloc(0)]);
}

test('silent name servers hold up nobody else, and are not asked again at once', async (t) => {
  const server = createSocket('udp4');
  const asked: string[] = [];
  server.on('message', (query, { port, address }) => {
    asked.push(query.subarray(13, 13 + (query[12] ?? 0)).toString());
    const answer = answerTo(query);
    if (answer) server.send(answer, port, address);
  });
  server.bind(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  const servers = [`127.0.0.1:${server.address().port}`];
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
