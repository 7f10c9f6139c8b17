/** One end of a call, for the load on each relay and on its floor. */
import { once } from 'node:events';
import { connect } from 'node:tls';
import { connectStealth, INNER_MEDIA, wrapQuic } from '@tarvesk/transport';
import { openUdpSocket } from '@tarvesk/transport/server';

const host = '127.0.0.1';
export const PSK = 'bench';
/** The bytes of a voice frame with all its wrapping, as the UDP relay gets it. */
export const FRAME_BYTES = 160;

type OpenLeg = (port: number, callId: string, onFrame: (frame: Uint8Array) => void) => Promise<Leg>;

export interface Leg {
  send(frame: Uint8Array): void;
  close(): void;
}

export const OPEN = {
  async udp(port, callId, onFrame) {
    const connId = Buffer.from(callId.padStart(8));
    const socket = await openUdpSocket((datagram) => onFrame(datagram.subarray(12)));
    return {
      send: (frame) => socket.send(wrapQuic(connId, 0, INNER_MEDIA, frame), { address: host, port }),
      close: socket.close,
    };
  },
  async stealth(port, callId, onFrame) {
    const link = await connectStealth({ host, port, servername: 'img.example.net', psk: PSK, onFrame });
    link.sendFrame(Buffer.from(JSON.stringify({ callId })));
    return { send: link.sendFrame, close: () => link.socket.destroy() };
  },
  async tls(port, callId, onFrame) {
    const socket = connect({ host, port, rejectUnauthorized: false });
    await once(socket, 'secureConnect');
    socket.setNoDelay(true);
    socket.write(callId);
    let held = Buffer.alloc(0);
    socket.on('data', (chunk: Buffer) => {
      held = Buffer.concat([held, chunk]);
      for (; held.length >= FRAME_BYTES; held = held.subarray(FRAME_BYTES)) onFrame(held);
    });
    return { send: (frame) => void socket.write(frame), close: () => socket.destroy() };
  },
} satisfies Record<string, OpenLeg>;

export type Road = keyof typeof OPEN;
