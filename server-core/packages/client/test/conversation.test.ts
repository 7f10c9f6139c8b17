/** People write to each other while requests fail, answers get lost and devices crash: every text reaches every device. */
import assert from 'node:assert/strict';
import { randomInt } from 'node:crypto';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { type ClientEvent, type ClientState, TarveskClient } from '@tarvesk/client/inside';
import { seededChoice } from '../../../../tests/random.ts';
import { pass } from './support/clock.ts';
import { PostOffice, refused } from './support/post-office.ts';

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';
const STEPS = 250;
/** Afterwards nothing fails any more, and an hour must be enough for all repeats. */
const QUIET_STEPS = 720;

interface Written {
  readonly id: string;
  readonly body: string;
  isOut: boolean;
}

/** A device with a host that keeps the library's rules, and whose disk survives a crash. */
class Device {
  client: TarveskClient;
  readonly id: string;
  readonly peer: string;
  readonly written: Written[] = [];
  readonly #office: PostOffice;
  readonly #fails: () => boolean;
  #texts = new Map<string, string>();
  #disk: { texts: Map<string, string>; state: ClientState };
  #read = 0;
  #isSending = false;

  constructor(office: PostOffice, client: TarveskClient, fails: () => boolean) {
    this.#office = office;
    this.#fails = fails;
    this.client = client;
    this.id = client.deviceId ?? '';
    this.peer = client.userId === ANNA ? BORIS : ANNA;
    this.#disk = { texts: new Map(), state: JSON.parse(JSON.stringify(client.serializeState())) };
    client.delivery.position.signIn('new');
    this.#start(client);
  }

  lacks({ id, body }: Written): boolean {
    return this.#texts.get(id) !== body;
  }

  crash(): void {
    const client = TarveskClient.fromState(structuredClone(this.#disk.state));
    this.#office.connect(client);
    this.#texts = new Map(this.#disk.texts);
    this.#read = client.ackSeq ?? 0;
    this.#isSending = false;
    this.#start(client);
    void client.duties.do('requests');
  }

  /** A killed process neither sends nor stores, and never hears of an answer. */
  async #whileAlive(client: TarveskClient): Promise<void> {
    await setImmediate();
    if (client !== this.client) await new Promise(() => {});
  }

  #start(client: TarveskClient): void {
    const { _post: post, _get: get } = client;
    client._post = async (...request) => {
      await this.#whileAlive(client);
      if (this.#fails()) throw refused(502);
      const reply = request[0].endsWith('/ack') ? {} : await post(...request);
      if (this.#fails()) throw refused();
      return reply;
    };
    client._get = async (...request) => {
      await this.#whileAlive(client);
      if (this.#fails()) throw refused(502);
      return get(...request);
    };
    client.persistHook = {
      saveMessages: async () => {
        const texts = new Map(this.#texts);
        await this.#whileAlive(client);
        this.#disk.texts = texts;
      },
      saveState: async () => {
        const state = JSON.parse(JSON.stringify(client.serializeState()));
        await this.#whileAlive(client);
        this.#disk.state = state;
      },
    };
    client.link.onEvent = (event) => (client === this.client ? this.#take(event) : undefined);
    client.delivery.markConnecting();
    client.delivery.endCatchUp();
    this.client = client;
    client.epoch.start().catch(() => {});
  }

  #take(event: ClientEvent): void {
    if (event.kind === 'text' && event.msgId) this.#texts.set(event.msgId, event.text);
    if (event.kind === 'sync-sent') this.#texts.set(String(event.inner?.msgId), String(event.inner?.body));
    const wanted = event.kind === 'resend' ? event.msgIds : event.kind === 'hs' ? event.want : [];
    for (const { id, body } of this.written.filter(({ id }) => wanted?.includes(id))) {
      this.client.resendText(this.peer, id, body, null, { redeliver: true }).catch(() => {});
    }
  }

  receive(): void {
    const feed = this.#office.accounts.get(this.client.userId)?.feed ?? [];
    for (const envelope of feed.slice(this.#read)) {
      this.#read++;
      if (envelope.toDevice && envelope.toDevice !== this.id) continue;
      const row = { envelope: structuredClone(envelope), seq: this.#read, at: Date.now() };
      this.client.delivery.takeRow(row);
    }
  }

  write(): void {
    const id = `${this.id}-${this.written.length}`;
    this.written.push({ id, body: `текст ${id}`, isOut: false });
  }

  /** Sends the texts in order, and each again until it is out. */
  async send(): Promise<void> {
    if (this.#isSending) return;
    this.#isSending = true;
    const { client } = this;
    for (const message of this.written.filter(({ isOut }) => !isOut)) {
      const isSent = client.sendTextWithId(this.peer, message.id, message.body).then(
        () => true,
        () => false,
      );
      message.isOut = await isSent;
      if (!message.isOut) break;
    }
    if (client === this.client) this.#isSending = false;
  }
}

for (const [name, caps] of [
  ['epoch keys', undefined],
  ['pairwise sessions', []],
] as const) {
  test(`every text reaches every device by ${name}`, async (t) => {
    const seed = Number(process.env.SEED) || randomInt(2 ** 31);
    const random = seededChoice(seed);
    const office = new PostOffice();
    office.knowsSenders = false;
    let isCalm = false;
    const fails = (): boolean => !isCalm && random(15) === 0;
    t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: Date.now() });
    const clients: TarveskClient[] = [];
    for (const [userId, deviceId] of [
      [ANNA, 'a1'],
      [BORIS, 'b1'],
      [BORIS, 'b2'],
    ] as const) {
      clients.push(await office.device(userId, { deviceId, ...(caps && { caps: [...caps] }) }));
    }
    const devices = clients.map((client) => new Device(office, client, fails));
    t.after(() => {
      for (const { client } of devices) client.disconnectRealtime();
    });
    const missing = (): string[] =>
      devices.flatMap((device) =>
        devices
          .filter((other) => other !== device)
          .flatMap(({ written }) => written.filter((message) => device.lacks(message)))
          .map(({ id }) => `${id} at ${device.id}`),
      );

    for (let step = 0; step < STEPS; step++) {
      const device = devices[random(devices.length)] as Device;
      const choice = random(20);
      if (choice < 7) device.write();
      if (choice < 10) void device.send();
      else if (choice < 16) device.receive();
      else if (choice === 16) device.crash();
      else await pass(t, random(3000));
    }
    isCalm = true;
    for (let step = 0; step < QUIET_STEPS && missing().length > 0; step++) {
      for (const device of devices) {
        void device.send();
        device.receive();
      }
      await pass(t, 5000);
    }
    assert.deepEqual(missing(), [], `SEED=${seed}`);
  });
}
