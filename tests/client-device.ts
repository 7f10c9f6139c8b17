/** A host with one device: what it shows is lost when it is killed, and what it has stored comes back. */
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
  /** False: a client of an earlier version, which knows pairwise sessions only. */
  readonly epochKeys?: boolean;
  /** Its disk, which may fail. */
  readonly beforeWrite?: () => unknown;
  /** What the host does first when it starts from its stored state. */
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

/** What others or the other own devices wrote, in the order given. */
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
  /** How many of those that are shown came before the last start. */
  let before = 0;
  let isOver = false;
  let isKilled = false;
  const said = new Map<string, { peer: string; text: string; sts: number }>();

  /** As hosts do it: what was on its way while a session was renewed is lost unless they send it again. */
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
      // Many people sign up at once here, and who got no answer has an account without knowing it.
      started.net.timeoutMs = () => PATIENCE_MS;
      await started.init();
      await (isFirst ? started.register(PASSWORD) : started.login(PASSWORD));
      await started.publishDevice();
      started.net.timeoutMs = timeoutMs;
    }
    // A connection that is opened now would keep the process from ending.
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
    /** Killed after storing its texts and before the state, a host gets them once more, and knows them by their ids. */
    get eventsSinceStart(): readonly ClientEvent[] {
      return shown.slice(before);
    },
    texts: (): string[] => textsOf(shown),
    /** As hosts do it: the same message again until a homeserver has taken it. */
    async say(peer: string, text: string): Promise<string> {
      const msgId = randomHex(8);
      said.set(msgId, { peer, text, sts: Date.now() });
      const send = () => client.sendTextWithId(peer, msgId, text).catch(() => null);
      await eventually(send, (result) => result);
      return msgId;
    },
    kill,
    /** Once more, as hosts may at any moment. */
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
