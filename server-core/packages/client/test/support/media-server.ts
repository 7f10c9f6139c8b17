/** A homeserver's media routes in memory, as far as attachments depend on them. */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { TestContext } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { randomHex } from '@tarvesk/crypto/bytes';
import { listen } from '../../../../../tests/ports.ts';

/** Faults that a request can meet in place of an answer. */
type Fault = number | 'stalls' | 'breaks off' | 'breaks midway';

export async function mediaServer(t: TestContext) {
  const blobs = new Map<string, Buffer>();
  const uploads = new Map<string, Buffer>();
  const log: string[] = [];
  const bodies: Record<string, unknown>[] = [];
  const server = {
    blobs,
    /** Uploads that were neither finished nor aborted. */
    uploads,
    /** Each request: its route, and the offset, range or id in it. */
    log,
    /** The JSON bodies of the requests, in the order of their arrival. */
    bodies,
    takesOffsets: true,
    fault: (_request: string): Fault | undefined => undefined,
    /** Holds back the answer, or the body of a file. */
    hold: (_request: string): Promise<unknown> | undefined => undefined,
  };

  function store(bytes: Buffer): object {
    const mediaId = randomHex(12);
    blobs.set(mediaId, bytes);
    return { ok: true, mediaId };
  }

  function writePart(id: string, off: number, part: Buffer): object {
    const old = uploads.get(id) ?? Buffer.alloc(0);
    const whole = Buffer.alloc(Math.max(old.length, off + part.length));
    old.copy(whole);
    part.copy(whole, off);
    uploads.set(id, whole);
    return { ok: true, received: whole.length };
  }

  const routes: Record<string, (body: Buffer, query: URLSearchParams) => object> = {
    upload: (body) => store(Buffer.from(JSON.parse(String(body)).ciphertext, 'hex')),
    chunk(body, query) {
      const id = query.get('uploadId') ?? '';
      if (query.has('mode')) return writePart(id, Number(query.get('off')), body);
      return writePart(id, uploads.get(id)?.length ?? 0, body);
    },
    finish(body) {
      const { uploadId, size } = JSON.parse(String(body));
      const bytes = uploads.get(uploadId);
      uploads.delete(uploadId);
      if (bytes?.length !== size) throw 400;
      return store(bytes as Buffer);
    },
    abort(body) {
      uploads.delete(JSON.parse(String(body)).uploadId);
      return { ok: true };
    },
    copy(body) {
      const bytes = blobs.get(JSON.parse(String(body)).id);
      if (!bytes) throw 404;
      return store(bytes);
    },
    keep: () => ({ ok: true, kept: 1 }),
    has: (_, query) => ({ ok: true, has: blobs.has(query.get('id') ?? '') }),
    get: (_, query) => ({ ciphertext: blobs.get(query.get('id') ?? '')?.toString('hex') }),
  };

  async function sendRaw(
    req: IncomingMessage,
    res: ServerResponse,
    query: URLSearchParams,
    held: unknown,
    isCut: boolean,
  ): Promise<void> {
    const blob = blobs.get(query.get('id') ?? '');
    if (!blob) return void res.writeHead(404).end('{}');
    const [, first, last] = /^bytes=(\d+)-(\d+)$/.exec(req.headers.range ?? '') ?? [];
    const bytes = first ? blob.subarray(Number(first), Number(last) + 1) : blob;
    res.writeHead(first ? 206 : 200, { 'content-length': bytes.length, 'accept-ranges': 'bytes' });
    res.flushHeaders();
    await held;
    if (isCut) res.write(bytes.subarray(0, bytes.length / 2), () => res.destroy());
    else res.end(bytes);
  }

  const http = createServer(async (req, res) => {
    const url = new URL(req.url ?? '', 'http://x');
    const route = url.pathname.split('/').at(-1) ?? '';
    const detail = req.headers.range ?? url.searchParams.get('off');
    const request = detail ? `${route} ${detail}` : route;
    const body = Buffer.concat(await req.toArray());
    log.push(request);
    bodies.push(
      req.headers['content-type'] === 'application/json' && body.length ? JSON.parse(String(body)) : {},
    );
    const cannot = route === 'chunk' && url.searchParams.has('mode') && !server.takesOffsets;
    const fault = cannot ? 404 : server.fault(request);
    if (fault === 'stalls') return;
    if (fault === 'breaks off') return void res.destroy();
    if (typeof fault === 'number') return void res.writeHead(fault).end('{}');
    const held = server.hold(request);
    if (route === 'raw') return sendRaw(req, res, url.searchParams, held, fault === 'breaks midway');
    await held;
    try {
      res.end(JSON.stringify(routes[route]?.(body, url.searchParams) ?? {}));
    } catch (status) {
      res.writeHead(Number(status)).end('{"error":"Медиа не найдено"}');
    }
  });
  const port = await listen(http);
  t.after(() => {
    http.closeAllConnections();
    http.close();
  });
  const client = new TarveskClient({
    name: 'anna',
    userId: 'anna:x.org',
    baseUrl: `http://127.0.0.1:${port}`,
  });
  return Object.assign(server, { client });
}
