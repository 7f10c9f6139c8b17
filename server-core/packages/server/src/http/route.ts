/** A route is data: a method, a path, who may call it, and what answers. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { CLIENT, FEDERATION, type Fields } from '@tarvesk/wire';

export interface RouteRequest {
  /** The caller proven by the bearer token; empty on open routes. */
  readonly userId: string;
  readonly req: IncomingMessage;
  readonly res: ServerResponse;
  readonly url: URL;
  readonly path: string;
  readonly query: URLSearchParams;
  /** The served domain that the caller asked for. */
  readonly reqDomain: string;
  /** The homeserver whose signature was verified, on federation posts. */
  readonly fedOrigin: string | null;
  /** The JSON body; a value that is no object reads as one without fields. */
  body(): Promise<Fields>;
  rawBody(limit?: number): Promise<Buffer>;
  /** The user of the bearer token, or null. */
  auth(): string | null;
  /** The session token as sent; empty when there is none. */
  readonly token: string;
  sinceParam(): number;
}

/** A reply with a status of its own; a route that simply returns an object answers 200. */
export class Reply {
  readonly status: number;
  readonly body: object;
  readonly headers: Record<string, string> | undefined;

  constructor(status: number, body: object, headers?: Record<string, string>) {
    this.status = status;
    this.body = body;
    this.headers = headers;
  }
}

export const refuse = (status: number, error: string, code?: string): Reply =>
  new Reply(status, code === undefined ? { error } : { error, code });

/** Returned by a route that has written its reply itself. */
export const WRITTEN: unique symbol = Symbol('reply written');

export type Answer = object | Reply | typeof WRITTEN;
type Handler = (request: RouteRequest) => Answer | Promise<Answer>;
export type Access = 'open' | 'user' | 'admin';

export interface Route {
  /** "*" takes any method. */
  readonly method: string;
  /** The whole path; one that ends with "*" takes every path with that beginning. */
  readonly path: string;
  readonly access: Access;
  readonly handle: Handler;
  /** Routes of one group prove the caller before method and path are looked at. */
  readonly group?: boolean;
}

/** A path without a leading slash lies under the client API. */
const clientPath = (path: string): string => (path.startsWith('/') ? path : CLIENT + path);

const route =
  (method: string) =>
  (path: string, access: Access, handle: Handler): Route => ({
    method,
    path: clientPath(path),
    access,
    handle,
  });

export const get = route('GET');
export const post = route('POST');
export const head = route('HEAD');
export const put = route('PUT');
export const any = route('*');

/** Posts between homeservers have passed the federation gate when they arrive here. */
export const fedPost = (path: string, handle: Handler): Route => post(FEDERATION + path, 'open', handle);
export const fedGet = (path: string, handle: Handler): Route => get(FEDERATION + path, 'open', handle);

/** A wrong method or path inside the group is refused only after the token was checked. */
export const grouped = (routes: readonly Route[]): Route[] =>
  routes.map((item) => ({ ...item, group: true }));
