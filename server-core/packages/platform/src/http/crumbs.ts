/** Ends messages whose bodies come in crumbs. */
import type { IncomingMessage } from 'node:http';
import { AppError } from '@tarvesk/basics';

const GRACE = 1000;
const MIN_BYTES_EACH = 64;

/**
 * A chunked body may be cut into single bytes. Each waits for its reader as an object of hundreds of bytes, which the
 * stream's own limit does not see. To be called before the body is read, in the turn in which the message came.
 */
export function refuseCrumbs(message: IncomingMessage): void {
  if (message.headers['transfer-encoding'] === undefined) return;
  const push = message.push.bind(message);
  let pieces = 0;
  let bytes = 0;
  message.push = (piece: Uint8Array | null, encoding) => {
    pieces++;
    bytes += piece?.length ?? 0;
    if (pieces <= GRACE || bytes >= pieces * MIN_BYTES_EACH) return push(piece, encoding);
    message.destroy(new AppError('Сообщение приходит слишком мелкими частями', { code: 'CRUMBS' }));
    return false;
  };
}
