/** The floor of the stealth relay: a server that pipes the bytes of one end of a call to the other. */
import { readFileSync } from 'node:fs';
import { createServer, type TLSSocket } from 'node:tls';

const waiting = new Map<string, TLSSocket>();
const { PORT, TARVESK_TLS_DIR: folder } = process.env;
const pair = { key: readFileSync(`${folder}/key.pem`), cert: readFileSync(`${folder}/cert.pem`) };
const server = createServer({ ...pair, noDelay: true }, (socket) => {
  socket.on('error', () => {});
  socket.once('data', (name) => {
    const other = waiting.get(String(name));
    if (other) socket.pipe(other).pipe(socket);
    else waiting.set(String(name), socket);
  });
});
server.listen(Number(PORT), '127.0.0.1', () => console.log('ready'));
