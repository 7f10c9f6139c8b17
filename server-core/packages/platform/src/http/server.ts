/** Reads the body of a request within a limit, and writes JSON replies. */
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { AppError } from '@tarvesk/basics';
import { Pieces } from './pieces.ts';

/**
 * Reads a body. Throws with status 413 and `tooLargeText` as soon as it is known to be longer than `limit` bytes. While
 * more bytes are to come, `onGrown` is told how many are in memory.
 */
export function readBody(
  req: IncomingMessage,
  limit: number,
  tooLargeText: string,
  onGrown?: (bytes: number) => void,
): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const pieces = new Pieces();
    const announced = Number(req.headers['content-length']);
    let length = 0;

    function refuse(): void {
      pieces.clear();
      reject(new AppError(tooLargeText, { status: 413 }));
      // The rest of the body is read and dropped. A client that is still sending would otherwise never see the reply.
      req.off('data', take);
      req.resume();
    }

    function take(chunk: Buffer): void {
      length += chunk.length;
      if (length > limit) refuse();
      else {
        pieces.add(chunk);
        if (length !== announced) onGrown?.(length);
      }
    }

    const end = (): void => resolve(pieces.whole());
    const broken = (cause?: Error): void => reject(new AppError('Запрос оборван', { status: 400, cause }));
    // These listeners do what `finished` of `node:stream` does, but in a fraction of the time.
    req.once('end', end);
    req.once('error', broken);
    req.once('close', () => {
      if (!req.readableEnded) broken();
    });
    if (req.readableEnded) end();
    else if (req.destroyed) broken();
    if (announced > limit) refuse();
    else req.on('data', take);
  });
}

export function sendJson(
  res: ServerResponse,
  status: number,
  object: unknown,
  headers: OutgoingHttpHeaders = {},
): void {
  // The body is a text, since a text is sent together with the headers. Bytes would be sent after them, in a second
  // piece.
  const body = JSON.stringify(object);
  const length = Buffer.byteLength(body);
  res.writeHead(status, { 'content-type': 'application/json', 'content-length': length, ...headers });
  res.end(body);
}
