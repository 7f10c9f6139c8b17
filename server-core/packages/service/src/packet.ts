/** Requests that came through a mailbox or inside a frame, and not over a connection of their own. */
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
  /** Where the packet came from, such as "deaddrop". It takes the place of an address, so all limits see one caller. */
  readonly from: string;
}

/** A socket that is never connected. It only says where the packet came from. */
class Road extends Socket {
  override readonly remoteAddress: string;

  constructor(name: string) {
    super();
    this.remoteAddress = name;
  }
}

/** A response that sends nothing. Where a connection would be cut off, the request is ended instead. */
class NoResponse extends nodeHttp.ServerResponse {
  override destroy(error = new Error('dropped')): this {
    // Without an error, a request whose body was read to its end would still count as whole.
    this.req.destroy(error);
    return this;
  }
}

/** Says where a packet came from, such as "deaddrop"; null for a request that came over its own connection. */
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
