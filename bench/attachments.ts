/** How fast the client sends and fetches files, beside transfers without encryption, and how much memory that takes. */
import { setTimeout as sleep } from 'node:timers/promises';
import { TarveskClient } from '@tarvesk/client/inside';
import { runPump, splitParts } from '@tarvesk/client/media-pump';
import { randomBytes, randomHex, v2CipherSize } from '@tarvesk/crypto';
import { collectGarbage } from '@tarvesk/platform';
import { addUsers, startHomeserver, temporaryFolder, withStore } from './homeserver/process.ts';
import { type BenchRow, beside, inTurn, perSecond } from './row.ts';

const MEBIBYTE = 2 ** 20;
const SIZE = 300 * MEBIBYTE;
const ROUNDS = 5;
const MEDIA = '/_tarvesk/client/v1/media';

function randomFile(size: number): Uint8Array {
  const bytes = new Uint8Array(size);
  for (let at = 0; at < size; at += 65_536) bytes.set(randomBytes(Math.min(65_536, size - at)), at);
  return bytes;
}

/** How much more memory the process held at the peak of the work than before it. */
async function peakOf(work: () => Promise<unknown>): Promise<number> {
  const used = () => process.memoryUsage().rss;
  collectGarbage('major');
  const base = used();
  let peak = base;
  let running = true;
  const watching = (async () => {
    while (running) {
      peak = Math.max(peak, used());
      await sleep(5);
    }
  })();
  await work();
  running = false;
  await watching;
  return peak - base;
}

/** Uploads with the client's requests, but without sealing. */
async function bareUpload(client: TarveskClient, bytes: Uint8Array): Promise<unknown> {
  const uploadId = randomHex(12);
  const authorization = `Bearer ${client.token}`;
  await runPump(splitParts(bytes.length), async ({ off, len }) => {
    const url = `${client.baseUrl}${MEDIA}/chunk?uploadId=${uploadId}&off=${off}&mode=at`;
    const body = bytes.subarray(off, off + len) as Uint8Array<ArrayBuffer>;
    const response = await fetch(url, { method: 'POST', headers: { authorization }, body });
    await response.arrayBuffer();
  });
  return (await client._post(`${MEDIA}/finish`, { uploadId, size: bytes.length })).mediaId;
}

async function bareDownload(client: TarveskClient, mediaId: string, size: number): Promise<Uint8Array> {
  const whole = new Uint8Array(size);
  const authorization = `Bearer ${client.token}`;
  await runPump(splitParts(size), async ({ off, len }) => {
    const headers = { authorization, range: `bytes=${off}-${off + len - 1}` };
    const response = await fetch(`${client.baseUrl}${MEDIA}/raw?id=${mediaId}`, { headers });
    whole.set(new Uint8Array(await response.arrayBuffer()), off);
  });
  return whole;
}

async function startClient(): Promise<TarveskClient> {
  const folder = temporaryFolder();
  const [user] = withStore(folder, (store) => addUsers(store, 1));
  const homeserver = await startHomeserver(folder);
  const baseUrl = `http://127.0.0.1:${homeserver.port}`;
  const client = new TarveskClient({ name: 'anna', userId: user?.userId ?? '', baseUrl });
  client.token = user?.token ?? null;
  return client;
}

/** The memory of transfers. It is measured first, since later ones would reuse memory that the process already has. */
async function memoryRows(client: TarveskClient, bytes: Uint8Array): Promise<BenchRow[]> {
  let att = { mediaId: '', key: '', nonce: '', size: SIZE };
  const row = async (name: string, work: () => Promise<unknown>): Promise<BenchRow> =>
    beside(name, 'MiB', (await peakOf(work)) / MEBIBYTE, SIZE / MEBIBYTE);
  const up = await row('memory of an upload, beside the size of the file', async () => {
    att = { ...att, ...(await client.uploadBlobChunked(bytes, 'video/mp4')) };
  });
  const down = await row('memory of a download, the file included, beside its size', () =>
    client.fetchAttachmentProgress(att),
  );
  return [up, down];
}

async function speedRows(client: TarveskClient, bytes: Uint8Array): Promise<BenchRow[]> {
  const rate = (work: () => Promise<unknown>) => perSecond(SIZE / MEBIBYTE, work);
  let bare: unknown;
  let blob = { mediaId: '', key: '', nonce: '' };
  const rates = await inTurn(ROUNDS, {
    bareUp: () =>
      rate(async () => {
        bare = await bareUpload(client, bytes);
      }),
    up: () =>
      rate(async () => {
        blob = await client.uploadBlobChunked(bytes, 'video/mp4');
      }),
    bareDown: () => rate(() => bareDownload(client, blob.mediaId, v2CipherSize(SIZE))),
    async down() {
      const figure = await rate(() => client.fetchAttachmentProgress({ ...blob, size: SIZE }));
      await client._post(`${MEDIA}/delete`, { mediaIds: [bare, blob.mediaId] });
      return figure;
    },
  });
  return [
    beside('file of 300 MiB sealed and uploaded', 'MiB/s', rates.up, rates.bareUp),
    beside('file of 300 MiB downloaded and opened', 'MiB/s', rates.down, rates.bareDown),
  ];
}

export async function run(): Promise<BenchRow[]> {
  const client = await startClient();
  const bytes = randomFile(SIZE);
  return [...(await memoryRows(client, bytes)), ...(await speedRows(client, bytes))];
}
