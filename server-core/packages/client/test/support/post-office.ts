/** The routes that carry messages between clients, in memory: registry, bundles and one feed for each account. */
import type { ErrorCode } from '@tarvesk/basics';
import { TarveskClient } from '@tarvesk/client/inside';
import { type Fields, fieldsOf, textsOf } from '@tarvesk/wire';
import { offline, type RequestError, refusal } from '../../src/client/net/request-error.ts';
import type { ReceivedEnvelope } from '../../src/client/types/envelope.ts';
import type { ClientEvent } from '../../src/client/types/events.ts';

interface Account {
  bundle: unknown;
  devices: Map<string, Fields>;
  manifest: unknown;
  settings: unknown;
  feed: ReceivedEnvelope[];
}

interface DeviceOptions {
  /** Null: an account without a device registry. */
  deviceId?: string | null;
  caps?: string[];
}

export { until } from '../../../../../tests/patience.ts';

export class PostOffice {
  readonly accounts = new Map<string, Account>();
  /** Every envelope that was accepted, in order. */
  readonly posted: ReceivedEnvelope[] = [];
  readonly paths: string[] = [];
  readonly events = new Map<TarveskClient, ClientEvent[]>();
  /** Refuses or replaces an answer when it returns one. */
  intercept: (path: string, body: Fields) => Fields | undefined = () => undefined;
  /** False for devices that take their rows like the live link, and so wait for the answer by themselves. */
  knowsSenders = true;
  readonly #read = new Map<TarveskClient, number>();

  /** A logged-in device; further devices of an account take over its identity. */
  async device(userId: string, { deviceId = 'd1', caps }: DeviceOptions = {}): Promise<TarveskClient> {
    const client = new TarveskClient({
      name: userId,
      userId,
      baseUrl: 'http://post.test:1',
      ...(deviceId && { deviceId }),
    });
    const first = [...this.events.keys()].find((other) => other.userId === userId);
    if (first) client.account.importSecret(first.account.exportSecret());
    else await client.init();
    const feed = this.#account(userId, client).feed;
    this.connect(client, feed.length);
    if (deviceId) {
      await client.publishDevice();
      const published = fieldsOf(this.accounts.get(userId)?.devices.get(deviceId)?.bundle);
      if (caps) published.caps = caps;
    }
    return client;
  }

  connect(client: TarveskClient, from = 0): void {
    const { userId } = client;
    client.token = userId;
    client._post = async (path, body) => {
      const reply = this.#answer(userId, path, structuredClone(fieldsOf(body)));
      await this.#askAboutSender({ ...fieldsOf(body), from: userId } as ReceivedEnvelope);
      return reply;
    };
    client._get = async (path) => this.#answer(userId, path, {});
    const events: ClientEvent[] = [];
    client.link.onEvent = (event) => events.push(event);
    this.events.set(client, events);
    this.#read.set(client, from);
  }

  /** Decodes what has arrived since the last call, as the live link would. */
  read(client: TarveskClient): ClientEvent[] {
    const feed = this.accounts.get(client.userId)?.feed ?? [];
    const fresh = feed.slice(this.#read.get(client));
    this.#read.set(client, feed.length);
    return fresh
      .filter(({ toDevice }) => !toDevice || toDevice === client.deviceId)
      .map((envelope) => client.inbound.decode(structuredClone(envelope)))
      .filter((event) => !event._ignore);
  }

  texts(client: TarveskClient): string[] {
    return this.read(client).map((event) =>
      event.kind === 'text' ? event.text : `(${event.error ?? event.kind})`,
    );
  }

  /** `read` opens an envelope at once. */
  async #askAboutSender({ to, from, fromDevice, handshake }: ReceivedEnvelope): Promise<void> {
    if (!this.knowsSenders || !handshake || from === to) return;
    for (const { userId, devices } of this.events.keys()) {
      if (userId !== to || devices.isSender(from, fromDevice ?? null, handshake.identityKey)) continue;
      await devices.checkHandshakeSender(from, fromDevice ?? null, handshake.identityKey);
    }
  }

  #account(userId: string, client: TarveskClient): Account {
    const bundle = client.preKeys?.publicBundle;
    const account = this.accounts.get(userId) ?? {
      bundle,
      devices: new Map(),
      manifest: null,
      settings: null,
      feed: [],
    };
    this.accounts.set(userId, account);
    return account;
  }

  #answer(userId: string, url: string, body: Fields): Fields {
    const { pathname, searchParams } = new URL(url, 'http://post.test');
    const path = pathname.replace('/_tarvesk/client/v1/', '');
    this.paths.push(path);
    const instead = this.intercept(path, body);
    if (instead) return structuredClone(instead);
    const own = this.accounts.get(userId);
    const asked = this.accounts.get(searchParams.get('userId') ?? userId);
    if (!own || !asked) throw refused(404, 'no-such-user');
    if (searchParams.has('around')) return copiesOf(own, searchParams.get('around'));
    return structuredClone(this.#route(path, body, userId, own, asked));
  }

  #route(path: string, body: Fields, userId: string, own: Account, asked: Account): Fields {
    switch (path) {
      case 'send':
        return this.#send({ ...body, from: userId } as ReceivedEnvelope);
      case 'devices/publish': {
        const isNew = !own.devices.has(String(body.deviceId));
        own.devices.set(String(body.deviceId), body);
        const manifestIds = own.manifest ? textsOf(fieldsOf(own.manifest).ids) : undefined;
        return {
          ok: true,
          isNew,
          manifest: Boolean(own.manifest),
          manifestIds,
          deviceIds: [...own.devices.keys()],
        };
      }
      case 'devices/manifest':
        own.manifest = body;
        return { ok: true };
      case 'devices':
        return { devices: [...asked.devices.values()], manifest: asked.manifest };
      case 'bundle':
        return fieldsOf(asked.bundle);
      case 'history':
        return { messages: [], oldest: true, newest: true };
      case 'peer-state':
        return { state: 'ok' };
      default:
        throw refused(404);
    }
  }

  #send(envelope: ReceivedEnvelope): Fields {
    const recipient = this.accounts.get(envelope.to);
    if (!recipient) throw refused(404, 'no-such-user');
    recipient.feed.push(envelope);
    this.posted.push(envelope);
    return { ok: true, delivered: true };
  }
}

function copiesOf({ feed }: Account, msgId: string | null): Fields {
  const messages = feed.map((envelope, n) => ({ envelope, seq: n + 1, at: Date.now() }));
  return structuredClone({
    messages: messages.filter(({ envelope }) => envelope.msgId === msgId),
    oldest: true,
  });
}

export const refused = (status?: number, code?: ErrorCode): RequestError =>
  status === undefined ? offline(new Error('fetch failed')) : refusal('', status, { code });
