/** Stands between a client and its homeserver, and changes the answers. */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { TestContext } from 'node:test';
import type { Json } from './homeserver-process.ts';
import { listen } from './ports.ts';
import { homeserver } from './two-homeservers.ts';

/** The answer begins and never ends. */
export const STALLED = Symbol('stalled');

/** Makes the false answer, from the route, the true answer, and the user whom the question was about. */
export type Lie = (route: string, reply: Json, about: string | null) => Json | string | typeof STALLED;

export async function lyingHomeserver(t: TestContext, honest: string) {
  const requests: { route: string; body: string }[] = [];
  const liar = { requests, lie: ((_route, reply) => reply) as Lie };

  async function answer(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const url = new URL(req.url ?? '', honest);
    const route = url.pathname.split('/v1/')[1] ?? '';
    const body = (await req.toArray()).join('');
    requests.push({ route, body });
    const { method = 'GET', headers } = req;
    const truth = await fetch(url, {
      method,
      headers: { authorization: headers.authorization ?? '' },
      ...(body && { body }),
    });
    const reply = (await truth.json()) as Json;
    // In an answer about many people, each person's keys are changed as in an answer about that person alone.
    for (const [userId, state] of Object.entries(Object(reply.states)) as [string, Json][])
      if (state.bundle) state.bundle = liar.lie('bundle', Object(state.bundle), userId);
    const told = liar.lie(route, reply, url.searchParams.get('userId'));
    res.writeHead(told === reply ? truth.status : 200);
    if (told === STALLED) res.write('{"devices":[');
    else res.end(typeof told === 'string' ? told : JSON.stringify(told));
  }

  // A client may still ask when the real server has ended with the test.
  const server = createServer((req, res) => void answer(req, res).catch(() => res.destroy()));
  const port = await listen(server);
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return Object.assign(liar, { baseUrl: `http://127.0.0.1:${port}` });
}

/**
 * A homeserver, the liar before it, and people with a phone each. The phones ask the homeserver itself until the test gives
 * them the liar's address.
 */
export async function scene<const Names extends readonly string[]>(t: TestContext, ...names: Names) {
  const { one: home, people } = await homeserver(t, ...names);
  return [Object.assign(await lyingHomeserver(t, home.base), { home }), ...people] as const;
}
