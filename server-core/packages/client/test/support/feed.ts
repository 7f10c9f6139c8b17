/** A homeserver's feed of one device in memory, and a host whose storage survives when its client is killed. */
import { setImmediate } from 'node:timers/promises';
import { type ClientState, TarveskClient } from '@tarvesk/client/inside';
import { RatchetSession, randomBytes, serializeMessage } from '@tarvesk/crypto';
import { x25519Pair } from '@tarvesk/crypto/primitives';
import type { Fields } from '@tarvesk/wire';
import type { ReceivedEnvelope } from '../../src/client/types/envelope.ts';
import type { ClientEvent } from '../../src/client/types/events.ts';

export const ANNA = 'anna:x.org';
const PUSH_CAP = 300;

export interface Row {
  envelope: ReceivedEnvelope;
  seq: number;
  at: number;
}

/** Writes real ratchet messages, so that a saved state that ran ahead of the texts shows as a lost message. */
export class Correspondent {
  readonly session: RatchetSession;
  readonly #own: RatchetSession;
  readonly userId: string;
  #sent = 0;

  constructor(userId: string) {
    this.userId = userId;
    const { privateKey: priv, publicKey: pub } = x25519Pair();
    const secret = randomBytes(32);
    this.#own = RatchetSession.initiator(secret, pub);
    this.session = RatchetSession.responder(secret, { priv, pub });
  }

  write(): ReceivedEnvelope {
    const msgId = `m${this.#sent++}`;
    const inner = JSON.stringify({ t: 'text', msgId, body: msgId });
    const payload = serializeMessage(this.#own.encrypt(inner));
    return { type: 'message', msgId, from: this.userId, fromDevice: 'd', to: ANNA, toDevice: 'd1', payload };
  }
}

export class Feed {
  readonly rows: Row[] = [];
  /** What the device has acknowledged. */
  ack = 0;
  #live: TarveskClient | null = null;

  add(envelope: ReceivedEnvelope): void {
    const seq = (this.rows.at(-1)?.seq ?? 0) + 2;
    const row = { envelope, seq, at: Date.now() };
    this.rows.push(row);
    if (this.#live) push(this.#live, { type: 'message', ...row });
  }

  after(since: number, limit: number): Row[] {
    const start = this.rows.findIndex(({ seq }) => seq > since);
    return start < 0 ? [] : this.rows.slice(start, start + limit);
  }

  /** What the homeserver sends first: a part of the backlog, and whether there is more. */
  connect(client: TarveskClient): void {
    client._get = async (path) => {
      await setImmediate();
      const query = new URL(path, 'http://x').searchParams;
      return structuredClone({
        messages: this.after(Number(query.get('since')), Number(query.get('limit'))),
      });
    };
    client.delivery.markConnecting();
    const rows = this.after(Math.min(client.delivery.firstWanted(), this.ack), PUSH_CAP);
    for (const row of rows) push(client, { type: 'message', ...row });
    if (rows.length === PUSH_CAP) push(client, { type: 'backlog', more: true });
    this.#live = client;
  }

  disconnect(): void {
    this.#live?.disconnectRealtime();
    this.#live = null;
  }
}

export const push = (client: TarveskClient, frame: Fields): void =>
  client.link.handleFrame(JSON.stringify(frame));

/** A client that has sessions with its correspondents, and saved nothing but its login. */
export async function login(correspondents: readonly Correspondent[]): Promise<ClientState> {
  const client = new TarveskClient({ name: 'Анна', userId: ANNA, baseUrl: 'http://x', deviceId: 'd1' });
  await client.init();
  for (const { userId, session } of correspondents) client.sessions.set(`${userId}|d`, session);
  return JSON.parse(JSON.stringify(client.serializeState()));
}

export const textOf = (event: ClientEvent): string =>
  event.kind === 'text' ? `${event.from} ${event.text}` : `(${event.error ?? event.kind})`;
