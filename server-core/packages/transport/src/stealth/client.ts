/** The tunnel's client end, over the TLS of the runtime. */
import { connect } from 'node:tls';
import type { ConnectStealth } from '../link/types.ts';
import { authToken, encodeFrame, frameKey, makeFrameDecoder } from './frame.ts';

export const connectStealth: ConnectStealth = async (options) => {
  const { host, port, servername, psk, onFrame, onClose, signal } = options;
  signal?.throwIfAborted();
  const [key, token] = [frameKey(psk), authToken(psk)];
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // The name is a cover, and each server makes its own certificate: the key is what both sides know each other by.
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
      // With another key the server has answered with its web page.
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
    // The other side may hang, or be out of reach: its farewell is not waited for.
    close: () => socket.destroySoon(),
  };
};
