/** Shows on this machine what traffic inspection sees of a call: `node demo.ts`. */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { type AddressInfo, connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { connect as connectTls } from 'node:tls';
import { ensureOwnCert, tlsPair } from '@tarvesk/platform/tls-cert';
import { connectStealth, type StealthLink } from '@tarvesk/transport';
import { classify } from '@tarvesk/transport/dpi-analyzer';
import { createStealthServer } from '@tarvesk/transport/server';

const HOST = '127.0.0.1';
const PSK = 'показ туннеля на этой машине';
const COVER_NAME = 'img.edge-static.example';
const FRAMES = 5;

const say = (...words: unknown[]) => console.log(...words);
const line = () => say('─'.repeat(64));

function verdictOn(bytes: Uint8Array): string {
  const { protocol, flagged, reason } = classify(bytes);
  return `${flagged ? '🚫' : '✅'} ${protocol}: ${reason}`;
}

async function open(server: Server): Promise<number> {
  await once(server.listen(0, HOST), 'listening');
  return (server.address() as AddressInfo).port;
}

function showOpenProtocols(): void {
  say('1) КЛАССИЧЕСКИЙ WebRTC-ЗВОНОК ГЛАЗАМИ DPI (ТСПУ):');
  const stun = Buffer.alloc(20);
  stun.writeUInt16BE(1);
  stun.writeUInt32BE(0x2112a442, 4);
  say('   STUN binding request →', verdictOn(stun));
  say('   DTLS media handshake →', verdictOn(Buffer.from([22, 0xfe, 0xfd, 0, 0])));
  say('   ⇒ ТСПУ дропает такие пакеты, звонок не устанавливается.');
}

async function startServer(received: string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'tunnel-demo-'));
  const tls = tlsPair(ensureOwnCert(folder) ?? undefined);
  rmSync(folder, { recursive: true });
  const server = createStealthServer({
    psk: PSK,
    tls,
    onFrame(payload, reply) {
      const text = Buffer.from(payload).toString();
      received.push(text);
      reply(Buffer.from(`ACK:${text}`));
    },
    onProbe: () => say('   [server] активное зондирование без токена → отдал обманку'),
  });
  return { server, port: await open(server) };
}

/** Stands for a censor's device on the line: passes everything on, and looks at how each connection begins. */
async function startTap(target: number) {
  const seen: Buffer[] = [];
  const tap = createServer((client) => {
    client.once('data', (chunk) => seen.push(chunk));
    const onward = connect(target, HOST);
    for (const socket of [client, onward]) socket.on('error', () => socket.destroy());
    client.pipe(onward).pipe(client);
  });
  return { tap, port: await open(tap), first: () => seen[0] ?? Buffer.alloc(0) };
}

async function call(port: number): Promise<StealthLink> {
  const onFrame = (payload: Uint8Array) =>
    say('   [client] получил от сервера:', Buffer.from(payload).toString());
  const link = await connectStealth({ host: HOST, port, servername: COVER_NAME, psk: PSK, onFrame });
  for (let i = 0; i < FRAMES; i++) link.sendFrame(Buffer.from(`audio-frame-${i}`));
  await new Promise((answered) => setTimeout(answered, 200));
  return link;
}

async function probe(port: number): Promise<void> {
  const prober = connectTls({ port, host: HOST, rejectUnauthorized: false });
  await once(prober, 'secureConnect');
  prober.write(`GET / HTTP/1.1\r\nHost: ${COVER_NAME}\r\n\r\n`);
  const [reply] = await once(prober, 'data');
  const [status] = String(reply).split('\r\n');
  say('   Цензор получил в ответ:', status, '→ выглядит как обычный CDN');
  prober.end();
}

line();
showOpenProtocols();
line();

const received: string[] = [];
const { server, port } = await startServer(received);
const { tap, port: tapPort, first } = await startTap(port);
say('2) ЗВОНОК ЧЕРЕЗ STEALTH-ТУННЕЛЬ TARVESK:');
const link = await call(tapPort);
say('   Сервер принял медиакадры:', received);
say('   Первые байты на ПРОВОДЕ (то, что видит DPI):', first().subarray(0, 8).toString('hex') || '(нет)');
say('   DPI-вердикт по проводу →', verdictOn(first()));
line();

say('3) АКТИВНОЕ ЗОНДИРОВАНИЕ (цензор проверяет, что за сервер):');
await probe(port);
line();

const hidden = first().length > 0 && !classify(first()).flagged;
say(hidden ? '✅ Stealth-трафик неотличим от HTTPS — DPI/ТСПУ его пропускает.' : '❌ Провод спалился DPI');
link.close();
server.close();
tap.close();
