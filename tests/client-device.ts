/** An app with one device. When it is killed, it loses all that it hasn't stored. */
import type { TestContext } from 'node:test';
import { type ClientEvent, type ClientState, TarveskClient } from '@tarvesk/client/inside';
import { randomHex } from '@tarvesk/crypto/bytes';
import { eventually } from './homeserver-process.ts';
import { PATIENCE_MS } from './patience.ts';

export interface DeviceOptions {
  readonly userId: string;
  readonly deviceId: string;
  readonly baseUrl: string;
  /** The first device registers the account, the others log in. */
  readonly isFirst?: boolean;
  /** False: a client of an earlier version, which has no epoch keys. */
  readonly epochKeys?: boolean;
  /** Called before each write to the disk. May throw, like a full disk. */
  readonly beforeWrite?: () => unknown;
  /** Called after each start from the stored state, before the client connects. */
  readonly beforeConnect?: (client: TarveskClient) => unknown;
}

export type ClientDevice = Awaited<ReturnType<typeof clientDevice>>;

const PASSWORD = 'correct horse';

function forgetEpochKeys(client: TarveskClient): void {
  const post = client._post;
  client.epoch.canRead = () => false;
  client._post = (path, body, ...more) => {
    const bundle = 'bundle' in body && { bundle: { ...Object(body.bundle), caps: ['rk1', 'dm1'] } };
    return post(path, { ...body, ...bundle }, ...more);
  };
}

/** The texts in these events, in their order. */
export const textsOf = (events: readonly ClientEvent[]): string[] =>
  events.flatMap((event) => {
    if (event._ignore) return [];
    if (event.error) return [`(${event.error})`];
    if (event.kind === 'text') return [event.text];
    return event.kind === 'sync-sent' && event.inner?.t === 'text' ? [String(event.inner.body)] : [];
  });

export async function clientDevice(t: TestContext, options: DeviceOptions) {
  const { userId, isFirst = true, epochKeys = true } = options;
  const name = userId.split(':')[0] ?? '';
  let client = new TarveskClient({ ...options, name });
  let shown: ClientEvent[] = [];
  let state: ClientState | null = null;
  let stored: ClientEvent[] = [];
  /** How many of the shown events came before the last start. */
  let before = 0;
  let isOver = false;
  let isKilled = false;
  const said = new Map<string, { peer: string; text: string; sts: number }>();

  /** Sends messages again that the peer asks for. Without that, those sent while a session was renewed would be lost. */
  function sendAgain(event: ClientEvent): void {
    const [peer, wanted] =
      event.kind === 'resend' ? [event.peer, event.msgIds] : [event.from, event.kind === 'hs' && event.want];
    for (const msgId of wanted || []) {
      const message = said.get(msgId);
      if (!message || message.peer !== peer) continue;
      const { text, sts } = message;
      client.resendText(message.peer, msgId, text, null, { sts, redeliver: true }).catch(() => {});
    }
  }

  async function run(started: TarveskClient): Promise<void> {
    client = started;
    isKilled = false;
    const isAlive = () => client === started && !isKilled;
    started.commitMinIntervalMs = 100;
    started.persistHook = {
      async saveMessages() {
        const now = [...shown];
        await options.beforeWrite?.();
        if (!isAlive()) throw new Error('killed');
        stored = now;
      },
      async saveState() {
        const now = structuredClone(started.serializeState());
        await options.beforeWrite?.();
        if (!isAlive()) throw new Error('killed');
        state = now;
      },
    };
    if (!epochKeys) forgetEpochKeys(started);
    if (!started.token) {
      const { timeoutMs } = started.net;
      // Requests get more time here, since many people sign up at once. Who gets no answer has an account without knowing it.
      started.net.timeoutMs = () => PATIENCE_MS;
      await started.init();
      await (isFirst ? started.register(PASSWORD) : started.login(PASSWORD));
      await started.publishDevice();
      started.net.timeoutMs = timeoutMs;
    }
    // A connection that is opened after the end of the test would keep the process from ending.
    if (isOver) throw new Error('the scenario is over');
    await connect();
  }

  async function connect(): Promise<void> {
    const connected = client;
    if (isKilled || isOver) return;
    await connected.connectRealtime((event) => {
      if (client !== connected || isKilled) return;
      shown.push(event);
      sendAgain(event);
    });
  }

  function kill(): void {
    isKilled = true;
    client.disconnectRealtime();
  }

  t.after(() => {
    isOver = true;
    kill();
  });
  await run(client);

  return {
    userId,
    get client() {
      return client;
    },
    get events(): readonly ClientEvent[] {
      return shown;
    },
    /**
     * An app that is killed between storing its texts and its state gets those texts once more. It knows them by their ids.
     */
    get eventsSinceStart(): readonly ClientEvent[] {
      return shown.slice(before);
    },
    texts: (): string[] => textsOf(shown),
    /** Sends a message as apps do: the same one again, until a homeserver has taken it. */
    async say(peer: string, text: string): Promise<string> {
      const msgId = randomHex(8);
      said.set(msgId, { peer, text, sts: Date.now() });
      const send = () => client.sendTextWithId(peer, msgId, text).catch(() => null);
      await eventually(send, (result) => result);
      return msgId;
    },
    kill,
    /** Connects once more. Apps may do that at any moment. */
    connect,
    async restart() {
      if (!state) throw new Error('nothing was stored');
      shown = [...stored];
      before = shown.length;
      const started = TarveskClient.fromState(structuredClone(state));
      await options.beforeConnect?.(started);
      await run(started);
    },
  };
}
