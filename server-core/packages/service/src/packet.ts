/** Requests that came by another road than a connection to this program: through a mailbox, or inside a frame. */
import type { IncomingMessage } from 'node:http';
import { Socket } from 'node:net';
import { nodeHttp } from '@tarvesk/platform';

export interface Packet {
  readonly method: string;
  /** Path and query. */
  readonly url: string;
  /** Names in lower case. */
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string | Uint8Array;
  /** The road's name, such as "deaddrop". It stands where other requests have an address: one caller to all limits. */
  readonly from: string;
}

/** Never connected; it only says where the packet came from. */
class Road extends Socket {
  override readonly remoteAddress: string;

  constructor(name: string) {
    super();
    this.remoteAddress = name;
  }
}

/** Nothing leaves by it: a caller that has to be cut off loses its request. */
class NoResponse extends nodeHttp.ServerResponse {
  override destroy(error = new Error('dropped')): this {
    // Without an error, a body that has been read to its end counts as whole.
    this.req.destroy(error);
    return this;
  }
}

/** The road of a request that was taken as a packet; null for one that came over a connection of its own. */
export const roadOf = ({ socket }: Pick<IncomingMessage, 'socket'>): string | null =>
  socket instanceof Road ? socket.remoteAddress : null;

export function unpack({ method, url, headers = {}, body, from }: Packet) {
  const req = new nodeHttp.IncomingMessage(new Road(from));
  req.method = method;
  req.url = url;
  req.httpVersion = '1.1';
  req.headers = { ...headers };
  if (body?.length) req.push(body);
  req.push(null);
  req.complete = true;
  return { req, res: new NoResponse(req) };
}
