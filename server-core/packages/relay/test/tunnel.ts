/** A stealth relay on a free port, with legs that remember what they hear. */
import { once } from 'node:events';
import { after, type TestContext } from 'node:test';
import { connect, type TLSSocket } from 'node:tls';
import { ensureOwnCert, tlsPair } from '@tarvesk/platform/tls-cert';
import { createRelay, type RelayOptions } from '@tarvesk/relay';
import { connectStealth, type StealthLink } from '@tarvesk/transport';
import { emptyFolder } from '../../../../tests/folder.ts';
import { until } from '../../../../tests/patience.ts';

export const PSK = 'ключ реле';
const HOST = '127.0.0.1';

/**
 * The folder is tied to the end of the whole test file, not to one test, since all relays started
 * here share the certificate made in it.
 */
const folder = emptyFolder({ after });
const tls = tlsPair(ensureOwnCert(folder) ?? undefined);

export interface Leg extends StealthLink {
  /** The next frame that arrives, as text. */
  hears(): Promise<string>;
  readonly closed: Promise<void>;
}

export async function startRelay(t: TestContext, options: Partial<RelayOptions> = {}) {
  // `options` come last, so a test can replace any of these defaults.
  const relay = await createRelay({ psk: PSK, host: HOST, tls, log: () => {}, ...options });
  t.after(relay.close);

  async function leg(join?: object): Promise<Leg> {
    const heard: string[] = [];
    // Does nothing until somebody waits in `hears`, since frames may arrive earlier. They stay in
    // `heard`, in their order.
    let wake = () => {};
    const gone = Promise.withResolvers<void>();
    const link = await connectStealth({
      host: HOST,
      port: relay.port,
      servername: 'img.example.net',
      psk: PSK,
      onFrame(payload) {
        heard.push(Buffer.from(payload).toString());
        wake();
      },
      onClose: gone.resolve,
    });
    t.after(() => link.socket.destroy());
    // Without `join` the link is connected but belongs to no call.
    if (join) link.sendFrame(Buffer.from(JSON.stringify(join)));
    return {
      ...link,
      closed: gone.promise,
      // Gives the oldest frame not yet read, or waits for one. Just one caller may wait at a time:
      // `wake` holds a single resolver, and a second caller would displace the first, which might
      // then wait for ever.
      async hears() {
        while (heard.length === 0) await new Promise<void>((resolve) => (wake = resolve));
        return heard.shift() ?? '';
      },
    };
  }

  return {
    relay,
    leg,
    /** Several legs of one call, all of them known to have joined. */
    async call(callId: string, count: number): Promise<Leg[]> {
      const legs = await Promise.all(Array.from({ length: count }, () => leg({ callId })));
      // A sent join isn't yet a processed one. A frame forwarded too early would miss the legs
      // that the relay doesn't know yet.
      await until(() => relay.calls.get(callId)?.size === count);
      return legs;
    },
    async stranger(): Promise<TLSSocket> {
      // The relay's certificate is self-made, so it can't be verified against a known authority.
      const socket = connect({ host: HOST, port: relay.port, rejectUnauthorized: false });
      t.after(() => socket.destroy());
      // The relay may cut the connection while a test still writes. Without a listener, the error
      // would end the test process.
      socket.on('error', () => {});
      await once(socket, 'secureConnect');
      return socket;
    },
  };
}
