/** Whether a program answers on a port of its own: the proof that a new release works. */
import { request as secured } from 'node:https';
import { nodeHttp } from '@tarvesk/platform';

const PATIENCE_MS = 10_000;
const { request: plain } = nodeHttp;

function asks(request: typeof plain, port: number, options: object): Promise<boolean> {
  return new Promise((resolve) => {
    const asked = request(
      { host: '127.0.0.1', port, path: '/health', timeout: PATIENCE_MS, agent: false, ...options },
      (response) => {
        response.resume();
        resolve(true);
      },
    );
    asked.on('timeout', () => asked.destroy());
    asked.on('error', () => resolve(false));
    asked.end();
  });
}

/** Any status will do, with TLS or without. Its certificate names a domain, not this address. */
export const answersOn = async (port: number | undefined): Promise<boolean> =>
  port !== undefined &&
  ((await asks(plain, port, {})) || (await asks(secured, port, { rejectUnauthorized: false })));
