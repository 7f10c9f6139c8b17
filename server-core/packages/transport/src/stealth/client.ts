/** The client end of the stealth tunnel. */
import { connect } from 'node:tls';
import type { ConnectStealth } from '../link/types.ts';
import { authToken, encodeFrame, frameKey, makeFrameDecoder } from './frame.ts';

export const connectStealth: ConnectStealth = async (options) => {
  const { host, port, servername, psk, onFrame, onClose, signal } = options;
  signal?.throwIfAborted();
  const [key, token] = [frameKey(psk), authToken(psk)];
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // The relay's certificate isn't checked: relays make their own, and the name is a cover. Both sides prove by the
  // frames that they have the shared key.
  const socket = connect(
    { host, port, servername, rejectUnauthorized: false, minVersion: 'TLSv1.2' },
    resolve,
  );
  socket.setNoDelay(true);
  socket.on('error', reject);
  socket.on('close', () => reject(new Error('соединение закрыто')));
  const giveUp = () => socket.destroy(signal?.reason);
  signal?.addEventListener('abort', giveUp);
  await promise.finally(() => signal?.removeEventListener('abort', giveUp));

  const feed = makeFrameDecoder(key, onFrame);
  socket.on('data', (chunk: Buffer) => {
    try {
      feed(chunk);
    } catch {
      // The server has another key, and has answered with its web page.
      socket.destroy();
    }
  });
  socket.on('close', () => onClose?.());
  socket.write(token);
  return {
    socket,
    sendFrame(payload) {
      if (socket.writable) socket.write(encodeFrame(key, payload));
    },
    backlogBytes: () => socket.writableLength,
    // Ends the connection without waiting for the server to do so too, which may hang or be out of reach.
    close: () => socket.destroySoon(),
  };
};
