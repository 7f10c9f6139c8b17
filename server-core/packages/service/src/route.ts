/** A route is data: a method, a path, who may call it, and what answers. */
import type { AnyCode } from '@tarvesk/basics';

/** `Access` is the program's own list of words for who may call; its `admit` gives them their meaning. */
export interface Route<Request, Access = 'open'> {
  /** "*" takes any method. */
  readonly method: string;
  /** The whole path; one that ends with "*" takes every path with that beginning, and `request.rest` has the rest. */
  readonly path: string;
  readonly access: Access;
  readonly handle: (request: Request) => Answer | Promise<Answer>;
  /** True: a request with a wrong method is refused only after the caller's access has been checked. */
  readonly group?: boolean;
  /**
   * The route answers a short body without waiting for a turn, since its work is shorter than a turn. If more work
   * turns up, the route waits for `firstTurn` itself.
   */
  readonly isShort?: boolean;
  /** Pages of any website may call the route. It must not trust a caller for his address. */
  readonly anyPage?: boolean;
}

/** A plain object answers 200 with its JSON. */
export type Answer = object | Reply | typeof WRITTEN;

/** Returned by a route that has written its reply itself, for a stream or a page. */
export const WRITTEN: unique symbol = Symbol('reply written');

/** A reply with a status of its own. A text or bytes go out as they are, under the content type that `headers` name. */
export class Reply {
  readonly status: number;
  readonly body: object | string;
  readonly headers: Readonly<Record<string, string>> | undefined;

  constructor(status: number, body: object | string, headers?: Readonly<Record<string, string>>) {
    this.status = status;
    this.body = body;
    this.headers = headers;
  }
}

export const refuse = (status: number, error: string, code?: AnyCode): Reply =>
  new Reply(status, code === undefined ? { error } : { error, code });

type Listed = Pick<Route<never, unknown>, 'path'>;

/** Finds the routes for a path, in their order. Routes with "*" count only where no route has the exact path. */
export function indexRoutes<R extends Listed>(routes: readonly R[]): (path: string) => readonly R[] {
  const exact = new Map<string, R[]>();
  const prefixes: R[] = [];
  for (const route of routes) {
    if (route.path.endsWith('*')) prefixes.push(route);
    else exact.set(route.path, [...(exact.get(route.path) ?? []), route]);
  }
  return (path) => exact.get(path) ?? prefixes.filter((route) => path.startsWith(route.path.slice(0, -1)));
}
