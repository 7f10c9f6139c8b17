/** Routes for reading files: any part of a file as bytes, small files as JSON. */
import type { ServerResponse } from 'node:http';
import { get, head, type RouteRequest, type Routes, refuse, WRITTEN } from '../route.ts';
import { byteRange } from './byte-range.ts';
import { type MediaSource, openMedia } from './source.ts';

const NOT_FOUND = refuse(404, 'Медиа не найдено');

/** Resolves once the operating system has taken the piece. So the pieces for a slow reader don't pile up in memory. */
const write = (res: ServerResponse, piece: string | Uint8Array): Promise<void> =>
  new Promise((taken, fail) => {
    const onClose = () => fail(new Error('connection closed'));
    res.once('close', onClose);
    res.write(piece, (error) => {
      res.off('close', onClose);
      if (error) fail(error);
      else taken();
    });
  });

/**
 * Sends a file in pieces. If it can't be read to its end, the connection is cut: nothing else tells the reader that a
 * part is missing.
 */
export async function sendPieces(
  res: ServerResponse,
  pieces: AsyncIterable<string | Uint8Array>,
): Promise<void> {
  // The headers are sent at once, since the first piece of a file that is still arriving may take long.
  res.flushHeaders();
  try {
    for await (const piece of pieces) await write(res, piece);
    res.end();
  } catch {
    res.destroy();
  }
}

/**
 * Leaves out characters that a header can't hold. The text comes from a client, and with them every download of the
 * file would fail.
 */
export const headerText = (text: string): string => text.replace(/[^\t\x20-\x7e\x80-\xff]/g, '');

async function sendRaw(source: MediaSource, { req, res }: RouteRequest): Promise<void> {
  const { bytes } = source;
  const range = byteRange(req.headers.range, bytes);
  if (range === 'unsatisfiable') {
    res.writeHead(416, { 'content-range': `bytes */${bytes}`, 'content-length': 0 }).end();
    return;
  }
  const { start, end } = range ?? { start: 0, end: bytes - 1 };
  res.writeHead(range ? 206 : 200, {
    'content-type': 'application/octet-stream',
    'content-length': end + 1 - start,
    'accept-ranges': 'bytes',
    'x-nonce': headerText(source.nonce),
    'access-control-allow-origin': '*',
    ...(range && { 'content-range': `bytes ${start}-${end}/${bytes}` }),
  });
  if (req.method === 'HEAD' || bytes === 0) res.end();
  else await sendPieces(res, source.pieces(start, end));
}

/**
 * Gives a file as JSON with hex digits, while it is being read. The whole text at once would take several times the
 * file's size in memory.
 */
async function* asJson({ nonce, mime, pieces }: MediaSource): AsyncGenerator<string> {
  yield '{"ciphertext":"';
  for await (const piece of pieces()) yield piece.toString('hex');
  yield `",${JSON.stringify({ nonce, mime }).slice(1)}`;
}

export const readRoutes: Routes = (services) => {
  async function withMedia(request: RouteRequest, send: (source: MediaSource) => Promise<void>) {
    const { query, userId } = request;
    const source = await openMedia(services, query.get('id') ?? '', userId, query.get('origin'));
    if (!source) return NOT_FOUND;
    try {
      await send(source);
      return WRITTEN;
    } finally {
      await source.close();
    }
  }

  const raw = (request: RouteRequest) => withMedia(request, (source) => sendRaw(source, request));

  return [
    get('media/get', 'user', (request) =>
      withMedia(request, (source) => {
        request.res.writeHead(200, { 'content-type': 'application/json' });
        return sendPieces(request.res, asJson(source));
      }),
    ),
    get('media/raw', 'user', raw),
    head('media/raw', 'user', raw),
  ];
};
