/**
 * Packets that this server has refused: mostly since nobody knows who signed them. An honest sender's key may be found
 * later, so each has further turns, but together they hold no mailbox: what is too much is given back, the largest first.
 */
import { BoundedMap } from '@tarvesk/basics';

const MAX_BYTES = 8 * 1024 * 1024;
const MAX_PACKETS = 1000;
/** With growing pauses between them: an hour. */
const MAX_TURNS = 8;
const MAX_TRACKED = 100_000;

export function createSetAside<Packet extends { msgId: string; bytes: number }>(
  giveBack: (packet: Packet) => void,
  now: () => number,
) {
  /** Oldest first. */
  const packets = new Map<string, Packet>();
  const turns = new BoundedMap<string, number>({ max: MAX_TRACKED, now });
  let bytes = 0;

  function remove(msgId: string): void {
    bytes -= packets.get(msgId)?.bytes ?? 0;
    packets.delete(msgId);
  }

  function leave(packet: Packet): void {
    remove(packet.msgId);
    giveBack(packet);
  }

  return {
    remove,
    add(packet: Packet): void {
      const { msgId } = packet;
      const turn = (turns.get(msgId) ?? 0) + 1;
      turns.set(msgId, turn);
      if (!packets.has(msgId)) bytes += packet.bytes;
      packets.set(msgId, packet);
      if (turn >= MAX_TURNS) leave(packet);
      while (bytes > MAX_BYTES || packets.size > MAX_PACKETS) {
        leave([...packets.values()].reduce((most, other) => (other.bytes > most.bytes ? other : most)));
      }
    },
  };
}
