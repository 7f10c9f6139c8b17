import { test } from 'node:test';
import { PROGRAMS } from '../build/programs.ts';
import { emptyFolder, install, releases, service } from './installed-release.ts';
import { freePorts } from './ports.ts';

/** What each says once it serves. */
const READY = {
  'tarvesk-server': /слушает порты/,
  'tarvesk-node': /слушает http/,
  'tarvesk-udp-relay': /готова, версия/,
};

for (const { name, entry } of PROGRAMS) {
  test(`${name} runs from its archive, with Node and nothing else`, async (t) => {
    const { archive } = await releases(t).make(name, '0.1.0');
    const app = await install(archive, emptyFolder(t, 'installed'), name);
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
