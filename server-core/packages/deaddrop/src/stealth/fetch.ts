/** A small `fetch` for a node's stealth port, which looks like a website: the requests travel in a tunnel. */
import { AppError } from '@tarvesk/basics';
import { concatBytes, utf8 } from '@tarvesk/crypto/bytes';
import { connectStealth } from '@tarvesk/transport';

export interface StealthRequest {
  method?: string;
  headers?: Readonly<Record<string, string>>;
  body?: Uint8Array | string;
}

const TIMEOUT_MS = 8000;
const LINE_END = '\r\n';

/** `base` is the address of the stealth port. `servername` is the site to which the connection seems to go. */
export function stealthFetch(
  base: string,
  { psk, servername = 'cdn' }: { psk: string; servername?: string },
) {
  const { hostname, port } = new URL(base);
  return async (address: string, request: StealthRequest = {}) => {
    const path = URL.canParse(address) ? new URL(address).pathname + new URL(address).search : address;
    const { promise, resolve, reject } = Promise.withResolvers<Uint8Array>();
    const link = await connectStealth({
      host: hostname.replace(/^\[|\]$/g, ''),
      port: Number(port),
      servername,
      psk,
      onFrame: resolve,
    });
    const timer = setTimeout(() => reject(new AppError('timeout', { code: 'TIMEOUT' })), TIMEOUT_MS);
    try {
      link.sendFrame(requestBytes(path, request));
      return readAnswer(await promise);
    } finally {
      clearTimeout(timer);
      link.close();
    }
  };
}

function requestBytes(path: string, { method = 'GET', headers = {}, body = '' }: StealthRequest): Uint8Array {
  const verb = method.toUpperCase();
  const bytes = typeof body === 'string' ? utf8(body) : body;
  const entries = Object.entries(headers);
  const host = entries.find(([name]) => name.toLowerCase() === 'host')?.[1] ?? 'cdn';
  const lines = [
    `${verb} ${path} HTTP/1.1`,
    `Host: ${host}`,
    // The node closes the connection after its answer. Only then does the tunnel carry the answer back.
    'Connection: close',
    ...entries.filter(([name]) => name.toLowerCase() !== 'host').map(([name, value]) => `${name}: ${value}`),
    ...(verb === 'GET' || verb === 'HEAD' ? [] : [`Content-Length: ${bytes.length}`]),
  ];
  // A line break in a header could begin a second request.
  if (lines.some((line) => /[\r\n]/.test(line))) throw new AppError('Недопустимый запрос');
  return concatBytes(utf8(lines.join(LINE_END) + LINE_END + LINE_END), bytes);
}

function readAnswer(bytes: Uint8Array) {
  const whole = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const end = whole.indexOf(LINE_END + LINE_END);
  const status =
    end === -1 ? 0 : Number.parseInt(/ (\d+)/.exec(whole.toString('latin1', 0, end))?.[1] ?? '0', 10);
  const body = end === -1 ? new Uint8Array() : Uint8Array.from(whole.subarray(end + 4));
  const text = () => new TextDecoder().decode(body);
  return {
    ok: status >= 200 && status < 300,
    status,
    json: async (): Promise<unknown> => JSON.parse(text() || '{}'),
    text: async () => text(),
    arrayBuffer: async () => body.buffer,
  };
}
