/** Whether a program answers on a port of its own: the proof that a new release works. */
import { request as secured } from 'node:https';
import { nodeHttp } from '@tarvesk/platform';

const PATIENCE_MS = 10_000;
const { request: plain } = nodeHttp;

function asks(request: typeof plain, options: object): Promise<boolean> {
  return new Promise((resolve) => {
    const asked = request({ path: '/health', timeout: PATIENCE_MS, agent: false, ...options }, (response) => {
      response.resume();
      resolve(true);
    });
    asked.on('timeout', () => asked.destroy());
    asked.on('error', () => resolve(false));
    asked.end();
  });
}

const EVERY_ADDRESS = ['', '0.0.0.0', '::'];

/**
 * Whether the program answers on its port, with any status, with or without TLS. The certificate isn't checked, since
 * it names a domain and not this machine. `listening` is the address on which the program listens.
 */
export async function answersOn(port: number | undefined, listening = ''): Promise<boolean> {
  if (port === undefined) return false;
  const place = { port, host: EVERY_ADDRESS.includes(listening) ? '127.0.0.1' : listening };
  return (await asks(plain, place)) || asks(secured, { ...place, rejectUnauthorized: false });
}
