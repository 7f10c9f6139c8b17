/**
 * Simulates the lines between clients and a homeserver in the same process, on a virtual clock. They carry requests and the
 * live link.
 */
import { registerHooks } from 'node:module';
import { fieldsOf } from '@tarvesk/wire';
import type { OpenSocket } from '../server-core/packages/client/src/client/realtime/types.ts';
import { during } from '../server-core/packages/client/test/support/threads.ts';
import { type App, apps } from '../server-core/packages/client/test/support/virtual-time.ts';
import type { HomeInMemory } from '../server-core/packages/server/test/home-in-memory.ts';

// Replaces the WebSocket of clients that are loaded after this module.
const SOCKET = 'data:text/javascript,export const openSocket = (...line) => globalThis.openLine(...line)';
registerHooks({
  resolve: (name, context, next) =>
    name === '#socket' ? { url: SOCKET, shortCircuit: true } : next(name, context),
});

/**
 * Replaces `fetch` and WebSockets by simulated lines. `carry` resolves once something has passed the line of an app, and fails
 * when it was lost.
 */
export function layLines(home: HomeInMemory, carry: (app: App | undefined) => Promise<void>): void {
  /** The app whose code runs now, and a function that runs an answer as that app. The app may be frozen or dead by then. */
  function asker() {
    const app = apps.getStore();
    return { app, back: (job: () => void) => apps.run(app, () => void setTimeout(job, 1)) };
  }

  const fetch = (url: string, { method = 'GET', body = '', headers, signal }: RequestInit = {}) =>
    new Promise<Response>((resolve, reject) => {
      const { app, back } = asker();
      signal?.addEventListener('abort', () => reject(signal.reason));
      const ask = async () => {
        await carry(app);
        const token = String(fieldsOf(headers).authorization).slice('Bearer '.length);
        const [status, text] = await during(home.answer(method, new URL(url), token, String(body)));
        await carry(app);
        const length = { 'content-length': `${Buffer.byteLength(text)}` };
        back(() => resolve(new Response(text, { status, headers: length })));
      };
      apps.run(undefined, ask).catch((error) => back(() => reject(error)));
    });

  const openLine: OpenSocket = (url, handlers) => {
    const { app, back } = asker();
    let [arrived, open, isOver] = [Promise.resolve(), false, false];
    const send = (text: unknown) => inOrder(() => handlers.message(String(text)));
    const far = { readyState: 1, bufferedAmount: 0, send } as const;
    function discard(): void {
      [open, isOver] = [false, true];
      home.live.remove(far as never);
    }
    function terminate(): void {
      if (!isOver) back(handlers.down);
      discard();
    }
    function inOrder(job: () => void): void {
      arrived = apps.run(undefined, () => arrived.then(() => carry(app)));
      arrived.then(() => back(() => isOver || job()), terminate);
    }
    inOrder(() => {
      open = true;
      handlers.open();
      apps.run(undefined, () => home.connect(far as never, new URL(url).searchParams));
    });
    const line = { pings: true, backlogBytes: 0, send() {}, ping: () => inOrder(handlers.pong) };
    return Object.defineProperty({ ...line, open, terminate, discard }, 'open', { get: () => open });
  };

  Object.assign(globalThis, { fetch, openLine });
}
