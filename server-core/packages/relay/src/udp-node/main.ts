/** A small server of its own for calls over UDP: the reflector, the UDP relay, and its registration at homeservers. */
import { createRequire } from 'node:module';
import { errorMessage, every } from '@tarvesk/basics';
import { portSetting, quietLog, runProgram } from '@tarvesk/service';
import { REFLECTOR_PORT, UDP_RELAY_PORT } from '@tarvesk/transport';
import { measure } from '@tarvesk/transport/server';
import { startAutoUpdate, UDP_RELAY } from '@tarvesk/updates/node';
import { runUntil } from '../programs.ts';
import { createRendezvous } from '../rendezvous.ts';
import { startWhenFree } from '../start-when-free.ts';
import { createUdpRelay } from '../udp-relay.ts';
import { ANNOUNCE_MS, createAnnouncer } from './announce.ts';
import { parseTargets } from './targets.ts';

const HELP = `
UDP-реле: помогает собеседникам соединиться напрямую, а где это не выходит, передаёт их зашифрованный звонок.

  URT_SERVERS               серверы, которым реле служит, и их токены: адрес|токен;адрес|токен
  URT_SERVER, URT_TOKEN     ещё один сервер и его токен
  URT_PUBLIC_HOST           адрес реле снаружи (тот, с которого его видит сервер)
  URT_COUNTRY               код страны из двух букв
  URT_AUTOUPDATE=0          не обновляться самому
  TARVESK_RENDEZVOUS_PORT   порт UDP, на котором собеседники узнают свои адреса (${REFLECTOR_PORT})
  TARVESK_UDP_RELAY_PORT    порт UDP для самих звонков (${UDP_RELAY_PORT})

Подробнее: docs/call-relays.md
`;

const log = quietLog((line) => console.log(`[udp-relay] ${line}`), Date.now);
/**
 * Goes straight to stderr, past `quietLog`, through which the ordinary lines pass.
 */
const warn = (line: string) => console.error(`[udp-relay] ${line}`);

const { version } = createRequire(import.meta.url)('../../package.json');

/**
 * Reduces the setting to at most two Latin capitals: "de-1" becomes "DE", "deu" also "DE". A
 * missing setting, or one without Latin letters, gives an empty string.
 */
const countryCode = (text = ''): string =>
  text
    .toUpperCase()
    .replace(/[^A-Z]/g, '')
    .slice(0, 2);

const ANSWER_MS = 2000;
/**
 * Each function ends one thing that was started. They are called bare, without their object, so
 * they must not depend on `this`.
 */
type Ends = (() => void)[];

const PORT_SETTINGS = 'TARVESK_RENDEZVOUS_PORT и TARVESK_UDP_RELAY_PORT';

/** Starts both services. The node goes on without one whose port is taken, and starts it once the port is free. */
async function startServices(rzPort: number, relayPort: number) {
  // `startWhenFree` resolves after the first try whether or not it succeeded. A failure here
  // therefore doesn't keep the relay below from being tried.
  const reflector = await startWhenFree(() => createRendezvous({ port: rzPort }), {
    up: ({ port }) => log(`rendezvous (наш STUN) слушает UDP :${port}`),
    down: (error) => warn(`rendezvous НЕ запущен: ${errorMessage(error)}`),
  });
  const relay = await startWhenFree(() => createUdpRelay({ port: relayPort }), {
    up: ({ port }) => log(`UDP-реле звонков слушает UDP :${port}`),
    down: (error) => warn(`UDP-реле НЕ запущено: ${errorMessage(error)}`),
  });
  const ends = [reflector.close, relay.close];
  // With neither service up, the node gives up, even if both ports are merely taken. Closing comes
  // before the throw because it also cancels the waiting tries, which could otherwise start a
  // service a minute after the failure.
  if (!reflector.service && !relay.service) {
    for (const end of ends) end();
    throw new Error(`ни одна служба не запущена; другие порты задают ${PORT_SETTINGS}`);
  }
  /**
   * Whether the node works, so that an update is kept. Only the reflector answers: without it, the node counts as
   * working.
   */
  const answers = async () => {
    // `service` is a getter and is read anew at each call, so a reflector that came up in a later
    // try is probed from then on.
    if (!reflector.service) return true;
    // The probe goes over the loopback address to the port that was really opened. An answer
    // within ANSWER_MS gives a numeric `rtt`; anything else means that the reflector is silent.
    const [own] = await measure([{ host: '127.0.0.1', rzPort: reflector.service.port }], ANSWER_MS);
    return typeof own?.rtt === 'number';
  };
  return { ends, answers };
}

/**
 * Announces the node to its homeservers and keeps doing so. Returns what must be ended later,
 * which is nothing if no homeserver is set.
 */
async function register(rzPort: number, relayPort: number): Promise<Ends> {
  const targets = parseTargets();
  if (targets.length === 0) {
    log(
      'серверы не заданы (URT_SERVERS / URT_SERVER+URT_TOKEN) — работаю без саморегистрации (впишите адрес ноды вручную в настройках сервера)',
    );
    return [];
  }
  const host = (process.env.URT_PUBLIC_HOST ?? '').trim();
  const country = countryCode(process.env.URT_COUNTRY);
  const announcer = createAnnouncer(targets, { host, rzPort, relayPort, version, country }, log);
  // The first announcement is awaited before the timer is set up. It can't reject, since
  // `announce` logs its failures, so an unreachable homeserver delays the start by its timeout but
  // doesn't prevent it.
  await announcer.announceAll();
  const job = every('регистрация', ANNOUNCE_MS, announcer.announceAll, { log });
  const urls = targets.map(({ url }) => url).join(', ');
  const seen = `${host || '<по входящему IP>'}:${rzPort}/${relayPort}`;
  log(`прицеплена к ${targets.length} сервер(ам): ${urls} как ${seen} (анонс раз в 60 c)`);
  // The timer is stopped before the HTTP client is closed, so that no new round begins on a closed
  // client.
  return [job.stop, announcer.close];
}

function startUpdates(entry: string, answers: () => Promise<boolean>): Ends {
  // Exactly "0" switches updates off. Any other value, such as "false", leaves them on.
  if (process.env.URT_AUTOUPDATE === '0') {
    log('автообновление выключено (URT_AUTOUPDATE=0)');
    return [];
  }
  const updates = startAutoUpdate(UDP_RELAY, { entry, version, log, answers });
  if (updates) return [updates.stop];
  log('запуск из монорепо (не бандл) — автообновление не активно');
  return [];
}

/** `entry` is the URL of the started script, by which the updater finds the release's folder. */
export const runUdpNode = (entry: string): Promise<void> =>
  runProgram({
    name: 'udp-relay',
    help: HELP,
    async start() {
      const rzPort = portSetting('TARVESK_RENDEZVOUS_PORT', REFLECTOR_PORT);
      const relayPort = portSetting('TARVESK_UDP_RELAY_PORT', UDP_RELAY_PORT);
      const services = await startServices(rzPort, relayPort);
      // The order matters: the services run before the node announces their ports, and the updater
      // gets `answers` only after the first try of both services. The ends are later called in
      // this same order, services first.
      const ends = [
        ...services.ends,
        ...(await register(rzPort, relayPort)),
        ...startUpdates(entry, services.answers),
      ];
      log(`готова, версия ${version}.`);
      return runUntil(() => {
        for (const end of ends) end();
      });
    },
  });
