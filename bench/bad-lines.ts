/** Signing in, writing and sending files on bad lines, beside the round trips and bytes that each needs at least. */
import { setTimeout as sleep } from 'node:timers/promises';
import { type ClientEvent, TarveskClient } from '@tarvesk/client/inside';
import { randomBytes } from '@tarvesk/crypto';
import { until } from '../tests/patience.ts';
import { DOMAIN, startHomeserver, temporaryFolder } from './homeserver/process.ts';
import { type LineQuality, openLine } from './line.ts';
import { type BenchRow, beside, millisecondsOf } from './row.ts';

const LINES: readonly (LineQuality & { readonly photos: readonly number[] })[] = [
  { rtt: 300, kbits: 256, loss: 0.01, photos: [150, 1500] },
  { rtt: 800, kbits: 64, loss: 0.01, photos: [150] },
];
const TEXT = 'Обычное сообщение средней длины, каких в переписке большинство.';
const TEXTS = 7;
const MISSED = 1000;
const PASSWORD = 'correct horse battery staple';
const KILOBYTE = 1000;
/** Each text follows after this pause, so that the client has to ask for the recipient's devices again. */
const PAUSE_MS = 5100;

/** Bytes on the line: a sealed text with its request, a text in a compressed list, and the data of an account. */
const TEXT_BYTES = 900;
const LISTED_BYTES = 400;
const ACCOUNT_BYTES = 20_000;

async function signUp(name: string, port: number) {
  const client = new TarveskClient({
    name,
    userId: `${name}:${DOMAIN}`,
    baseUrl: `http://127.0.0.1:${port}`,
    deviceId: `${name}-1`,
  });
  client.persistHook = () => {};
  const got = new Set<string | null | undefined>();
  const onEvent = ({ kind, msgId }: ClientEvent): void => {
    if (kind === 'text' || kind === 'attachment') got.add(msgId);
  };
  await client.init();
  const ms = await millisecondsOf(async () => {
    await client.register(PASSWORD);
    await client.publishDevice();
    await client.publishDeviceManifest();
  });
  await client.connectRealtime(onEvent);
  await until(() => client.connState().online);
  return { client, got, onEvent, ms };
}

type Person = Awaited<ReturnType<typeof signUp>>;

const write = async (from: Person, to: Person): Promise<string> =>
  (await from.client.send(to.client.userId, TEXT)).msgId;

async function arrival(from: Person, to: Person): Promise<number> {
  const before = to.got.size;
  const sent = write(from, to);
  const ms = await millisecondsOf(() => until(() => to.got.size > before));
  await sent;
  return ms;
}

async function measure({ photos, ...quality }: (typeof LINES)[number]): Promise<BenchRow[]> {
  const { rtt, kbits } = quality;
  const homeserver = await startHomeserver(temporaryFolder());
  const line = await openLine(homeserver.port, quality);
  const phone = await signUp('anna', line.port);
  const other = await signUp('boris', homeserver.port);
  const rows: BenchRow[] = [];
  const add = (what: string, ms: number | number[], trips: number, bytes: number, aim = '<= 2'): void => {
    const floor = trips * rtt + (bytes * 8) / kbits;
    const seconds = [ms].flat().map((one) => one / 1000);
    rows.push(beside(`${what} at ${rtt} ms and ${kbits} kbit/s`, 's', seconds, floor / 1000, aim));
  };
  add('sign-up', phone.ms, 4, ACCOUNT_BYTES, '');

  const [up, down]: [number[], number[]] = [[], []];
  for (let round = -1; round < TEXTS; round++) {
    await sleep(PAUSE_MS);
    const times = [await arrival(phone, other), await arrival(other, phone)] as const;
    if (round < 0) continue;
    up.push(times[0]);
    down.push(times[1]);
  }
  add('text up', up, 0.5, TEXT_BYTES);
  add('text down', down, 0.5, TEXT_BYTES);

  for (const kilobytes of photos) {
    const bytes = randomBytes(kilobytes * KILOBYTE);
    const ms = await millisecondsOf(async () => {
      const { msgId } = await phone.client.sendAttachment(other.client.userId, bytes, { mime: 'image/jpeg' });
      await until(() => other.got.has(msgId));
    });
    // A photo takes at least 2.5 round trips: one for the file, one to finish the upload, and half of one for the message.
    add(`photo of ${kilobytes} KB`, ms, 2.5, bytes.length);
  }

  phone.client.disconnectRealtime();
  const missed: string[] = [];
  while (missed.length < MISSED) missed.push(await write(other, phone));
  const ms = await millisecondsOf(async () => {
    await phone.client.connectRealtime(phone.onEvent);
    await until(() => missed.every((msgId) => phone.got.has(msgId)));
  });
  add(`${MISSED} missed texts`, ms, 4, MISSED * LISTED_BYTES);

  for (const { client } of [phone, other]) client.disconnectRealtime();
  line.close();
  await homeserver.stop();
  return rows;
}

export async function run(): Promise<BenchRow[]> {
  const rows: BenchRow[] = [];
  for (const line of LINES) rows.push(...(await measure(line)));
  return rows;
}
