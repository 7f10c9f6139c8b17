import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type TestContext, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { freePorts, serve } from '../../../../tests/ports.ts';
import { parseTargets } from '../src/udp-node/targets.ts';

const ENTRY = fileURLToPath(new URL('../bin/udp-vps.ts', import.meta.url));

test('homeservers are named once each, and only with a token', () => {
  const env = {
    URT_SERVERS: '\n https://a.org/|x ; https://a.org|x;|y;https://b.org|;https://c.org\r\nhttps://d.org|p|q',
    URT_SERVER: 'https://a.org//',
    URT_TOKEN: ' x ',
  };
  assert.deepEqual(parseTargets(env), [
    { url: 'https://a.org', token: 'x' },
    { url: 'https://d.org', token: 'p|q' },
  ]);
  assert.deepEqual(parseTargets({ URT_SERVER: 'https://a.org' }), []);
});

/** The program itself; resolves with everything it has said by the time it is ready. */
async function startNode(t: TestContext, env: Record<string, string>) {
  const child = spawn(process.execPath, [ENTRY], { env });
  t.after(() => child.kill('SIGKILL'));
  const said: string[] = [];
  child.stderr.on('data', (text) => said.push(String(text)));
  for await (const text of child.stdout)
    if (said.push(String(text)) && /готова, версия/.test(String(text))) break;
  return { child, said: said.join('') };
}

test('the node registers where it is known, says where it is not, and ends when asked', async (t) => {
  const heard: unknown[] = [];
  const url = await serve(t, async (req, res) => {
    const body = JSON.parse(Buffer.concat(await req.toArray()).toString());
    heard.push([req.url, body]);
    res.writeHead(body.token === 'good' ? 200 : 401).end('{"error":"bad token"}');
  });
  const [rzPort = 0, relayPort = 0] = await freePorts(2);
  const { child, said } = await startNode(t, {
    TARVESK_RENDEZVOUS_PORT: String(rzPort),
    TARVESK_UDP_RELAY_PORT: String(relayPort),
    URT_SERVERS: `${url}|good;${url}|bad`,
    URT_COUNTRY: 'de-x',
  });
  const version = /версия ([\d.]+)\./.exec(said)?.[1];
  const facts = { host: '', rzPort, relayPort, version, country: 'DE' };
  const both = ['good', 'bad'].map((token) => ['/_tarvesk/udp/announce', { token, ...facts }]);
  assert.deepEqual(
    new Set(heard.map((item) => JSON.stringify(item))),
    new Set(both.map((item) => JSON.stringify(item))),
  );
  assert.match(said, /регистрация отклонена \(401\) {"error":"bad token"}/);
  child.kill('SIGTERM');
  assert.deepEqual(await once(child, 'exit'), [0, null]);
});
