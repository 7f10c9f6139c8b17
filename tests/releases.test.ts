import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PROGRAMS } from '../build/programs.ts';
import { assertNoneLower } from '../build/release.ts';
import { clientDevice } from './client-device.ts';
import { emptyFolder } from './folder.ts';
import { eventually } from './homeserver-process.ts';
import { install, mirror, releases, service } from './installed-release.ts';
import { freePort, freePorts } from './ports.ts';

/** The line that each program writes once it serves. */
const READY = {
  'tarvesk-server': /слушает порты/,
  'tarvesk-node': /слушает порт/,
  'tarvesk-udp-relay': /готова, версия/,
};

for (const { name, entry } of PROGRAMS) {
  test(`${name} runs from its archive, with Node and nothing else`, async (t) => {
    const { archive } = await releases(t).make(name, '0.1.0');
    const app = await install(archive, emptyFolder(t), name);
    const [port, second] = (await freePorts(2)).map(String) as [string, string];
    const ports = {
      TARVESK_PORTS: port,
      DD_PORT: port,
      TARVESK_RENDEZVOUS_PORT: port,
      TARVESK_UDP_RELAY_PORT: second,
    };
    const program = service(t, { app, entry, env: { ...ports, DD_BOOT: '0' } });
    await program.says(READY[name as keyof typeof READY]);
  });
}

test('no program is released under a version that its installations would not take', async (t) => {
  const folder = emptyFolder(t);
  assert.throws(() => assertNoneLower({ folder, version: '0.0.1' }), /tarvesk-server has version/);
  assertNoneLower({ folder });
  const { served } = await releases(t).make('tarvesk-udp-relay', '99.0.0');
  assert.throws(() => assertNoneLower({ folder: served }), /tarvesk-udp-relay has version 99\.0\.0/);
  assertNoneLower({ folder: served, version: '99.0.0' });
});

const health = (port: number) =>
  fetch(`http://127.0.0.1:${port}/health`).then(
    (response) => response.json() as Promise<Record<string, unknown>>,
    () => ({}) as Record<string, unknown>,
  );

test('an installed homeserver updates itself, and its people notice nothing', async (t) => {
  const { make } = releases(t);
  const [old, next] = [await make('tarvesk-server', '0.1.0'), await make('tarvesk-server', '0.2.0')];
  const app = await install(old.archive, emptyFolder(t), 'tarvesk-server');
  const port = await freePort();
  const base = await mirror(t, next.served);
  const server = service(t, {
    app,
    entry: old.program.entry,
    env: {
      TARVESK_PORTS: String(port),
      TARVESK_UPDATE_FEEDS: JSON.stringify([`${base}/update/api/${old.program.manifest}`]),
      TARVESK_UPDATE_NOW: '1',
    },
  });
  await eventually(
    () => health(port),
    ({ version }) => version === '0.1.0',
  );

  const baseUrl = `http://127.0.0.1:${port}`;
  const device = (name: string) =>
    clientDevice(t, { userId: `${name}:localhost`, deviceId: `${name}-phone`, baseUrl });
  const [alice, bob] = [await device('alice'), await device('bob')];
  const said: string[] = [];
  for (let count = 0; (await health(port)).version !== '0.2.0'; count++) {
    said.push(`message ${count}`);
    await alice.say(bob.userId, `message ${count}`);
  }
  await alice.say(bob.userId, 'after the update');
  await eventually(
    async () => bob.texts(),
    (texts) => texts.includes('after the update'),
  );
  assert.deepEqual(bob.texts(), [...said, 'after the update']);
  assert.deepEqual(server.exits, [0]);
});
