/** The bytes of all calls of this process. The host adds them to the client's traffic meter as "call". */

/** Bytes that the transport adds to each frame, roughly. */
export const FRAME_OVERHEAD = 8;

const moved = { rx: 0, tx: 0 };

export function countCallTraffic(way: 'rx' | 'tx', frame: Uint8Array): void {
  moved[way] += frame.length + FRAME_OVERHEAD;
}

/** Gives the bytes since the last call of this function, and counts anew. */
export function takeCallTraffic(): { rx: number; tx: number } {
  const taken = { ...moved };
  moved.rx = 0;
  moved.tx = 0;
  return taken;
}
