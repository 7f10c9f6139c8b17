/** Breaks off requests and replies whose bodies come in tiny pieces. */
import type { IncomingMessage } from 'node:http';
import { AppError } from '@tarvesk/basics';

const GRACE = 1000;
const MIN_BYTES_EACH = 64;

/**
 * Ends a message whose body comes in tiny pieces, since each takes hundreds of bytes of memory. Call this before the
 * body is read, in the turn of the event loop in which the message came.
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
