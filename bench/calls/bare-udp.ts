/** The floor of the UDP relay: a server that keeps two addresses for each connection and checks nothing. */
import { createSocket, type RemoteInfo } from 'node:dgram';

const pairs = new Map<string, RemoteInfo[]>();
const socket = createSocket({ type: 'udp4', recvBufferSize: 4 * 2 ** 20 });
socket.on('message', (datagram, from) => {
  const id = datagram.toString('latin1', 1, 9);
  const pair = pairs.get(id) ?? [];
  pairs.set(id, pair);
  if (!pair.some(({ port }) => port === from.port)) pair.push(from);
  const to = pair.find(({ port }) => port !== from.port);
  if (to) socket.send(datagram, to.port, to.address);
});
socket.bind(Number(process.env.PORT), '127.0.0.1', () => console.log('ready'));
