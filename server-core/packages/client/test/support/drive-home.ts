/** A homeserver with a drive behind it, in memory: it erases at once whatever it is told to, and fails on demand. */
import { createServer } from 'node:http';
import type { TestContext } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { blake3 } from '@tarvesk/crypto/blake3';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { type Fields, fieldsOf, textsOf } from '@tarvesk/wire';
import { listen } from '../../../../../tests/ports.ts';

export async function driveHome(t: TestContext) {
  const chunks = new Map<string, Buffer>();
  const pointers = new Map<string, unknown>();
  /** Each request: its method, its route, and the id or slot in it. */
  const log: string[] = [];
  const home = {
    url: '',
    chunks,
    pointers,
    /** What this server keeps for users of others: the pointer and its time. */
    mirrored: null as { pointer: unknown; at: number } | null,
    log,
    /** How many nodes hear a release. */
    nodes: 1,
    fault: (_request: string): number | undefined => undefined,
  };

  function erase(isGone: (id: string) => boolean): object {
    if (home.nodes === 0) return { ok: true, deleted: 0, freed: 0, nodes: 0 };
    const gone = [...chunks.keys()].filter(isGone);
    for (const id of gone) chunks.delete(id);
    return { ok: true, deleted: gone.length, freed: gone.length, nodes: home.nodes };
  }

  const slotOf = (slot: unknown): string => String(slot ?? 'history');
  const routes: Record<string, (body: Fields, query: URLSearchParams) => object> = {
    // A homeserver behind a proxy doesn't know its own address.
    'GET config': () => ({ driveNodes: ['http://127.0.0.1:1'] }),
    'GET manifest': (_, query) => ({ pointer: pointers.get(slotOf(query.get('slot'))) ?? null }),
    'POST manifest'({ slot, pointer }) {
      pointers.set(slotOf(slot), pointer);
      return { ok: true };
    },
    'GET drive-manifest-mirror'() {
      if (!home.mirrored) throw 404;
      return { ok: true, ...home.mirrored };
    },
    'POST delete'({ ids }) {
      const named = new Set(textsOf(ids));
      return erase((id) => named.has(id));
    },
    'POST reconcile'({ keep }) {
      const kept = new Set(textsOf(keep));
      return erase((id) => !kept.has(id));
    },
    'GET quota': () => ({ usedBytes: chunks.size }),
  };

  const server = createServer(async (req, res) => {
    const url = new URL(req.url ?? '', 'http://x');
    const [route = '', id = ''] = url.pathname.split('/').slice(url.pathname.includes('/drive/') ? 5 : 4);
    const request = [req.method, route, url.searchParams.get('slot')].filter(Boolean).join(' ');
    const body = Buffer.concat(await req.toArray());
    log.push(request);
    const fault = home.fault(request);
    if (fault) return void res.writeHead(fault).end('{}');
    if (route === 'put') {
      const given = bytesToHex(blake3(body));
      chunks.set(given, body);
      return void res.end(JSON.stringify({ ok: true, id: given }));
    }
    if (route === 'get') {
      const bytes = chunks.get(id);
      return void res.writeHead(bytes ? 200 : 404).end(bytes ?? '{}');
    }
    if (route === 'have') return void res.end(JSON.stringify({ ok: true, has: chunks.has(id) }));
    try {
      const answer = routes[`${req.method} ${route}`]?.(
        fieldsOf(body.length > 0 && JSON.parse(String(body))),
        url.searchParams,
      );
      res.end(JSON.stringify(answer ?? {}));
    } catch (status) {
      res.writeHead(Number(status)).end('{"error":"нет"}');
    }
  });
  const port = await listen(server);
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  home.url = `http://127.0.0.1:${port}`;
  return home;
}

/** One account on several devices. */
export async function devicesOf(baseUrl: string) {
  const first = await new TarveskClient({ name: 'anna', userId: 'anna:x.org', baseUrl }).init();
  const state = JSON.stringify(first.serializeState());
  return { next: (): TarveskClient => TarveskClient.fromState(JSON.parse(state)) };
}
