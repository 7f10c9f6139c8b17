/** Whether the node's own reflector works: the proof that a new release does. */
import { within } from '@tarvesk/basics';
import { randomBytes } from '@tarvesk/crypto/bytes';
import { INNER_PROBE, quicMatches, wrapQuic } from '@tarvesk/transport';
import { openUdpSocket } from '@tarvesk/transport/server';

const ANSWER_MS = 2000;

export async function reflectorAnswers(port: number): Promise<boolean> {
  // A fresh random id for each check, so that a stray or late datagram of another exchange doesn't
  // count as the answer.
  const connId = randomBytes(8);
  const answer = Promise.withResolvers<true>();
  const socket = await openUdpSocket((datagram) => {
    if (quicMatches(datagram, datagram.length, connId)) answer.resolve(true);
  });
  socket.send(wrapQuic(connId, 0, INNER_PROBE), { address: '127.0.0.1', port });
  // `answer` never rejects, so silence just lets the time run out. The socket is then closed in
  // both cases, and anything but `true` counts as failure.
  const answered = await within(ANSWER_MS, answer.promise);
  socket.close();
  return answered === true;
}
