/** Sends a request that takes little of the load's time: the connection is kept, and a file in the reply isn't looked at. */
import { type RequestOptions, request } from 'node:http';

export function call(options: RequestOptions, body?: Uint8Array | string): Promise<string> {
  return new Promise((done, fail) => {
    const sending = request(options, (response) => {
      const isText = response.headers['content-type'] === 'application/json';
      const pieces: Buffer[] = [];
      response.on('data', (piece: Buffer) => isText && pieces.push(piece));
      response.on('end', () => {
        const text = Buffer.concat(pieces).toString();
        if ((response.statusCode ?? 500) < 300) done(text);
        else fail(new Error(`${options.path}: ${response.statusCode} ${text}`));
      });
    });
    sending.on('error', fail).end(body);
  });
}
