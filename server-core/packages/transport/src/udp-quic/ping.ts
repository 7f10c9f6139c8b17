/** Finds the nearest of several UDP nodes: one probe to the reflector of each. */
import { within } from '@tarvesk/basics';
import { randomBytes } from '@tarvesk/crypto/bytes';
import type { MeasuredNode, PingNodes, UdpNode } from '../link/types.ts';
import { REFLECTOR_PORT } from '../ports.ts';
import { resolveAddress } from './address.ts';
import {
  CONN_ID_BYTES,
  INNER_PROBE,
  INNER_PROBE_ACK,
  quicInnerType,
  quicMatches,
  wrapQuic,
} from './datagram.ts';
import { openUdpSocket } from './socket.ts';

const TIMEOUT_MS = 800;
/** The homeserver gives the list of nodes. However long that is, a client must not write to thousands of addresses. */
const MAX_PROBED = 100;

interface Probe {
  readonly connId: Uint8Array;
  sentAt: number;
  rtt: number | null;
}

export const pingNodes: PingNodes = async (nodes, { timeoutMs = TIMEOUT_MS } = {}) => {
  const named = nodes.filter(({ host }) => host);
  const unmeasured = () => named.map((node) => ({ ...node, rtt: 0 }));
  return named.length < 2 ? unmeasured() : measure(named, timeoutMs).catch(unmeasured);
};

/** Measures the way to each node, and gives the nearest first. Fails when no socket can be opened. */
export async function measure<Node extends UdpNode>(
  nodes: readonly Node[],
  timeoutMs: number,
): Promise<MeasuredNode<Node>[]> {
  const probes = nodes
    .slice(0, MAX_PROBED)
    .map((): Probe => ({ connId: randomBytes(CONN_ID_BYTES), sentAt: 0, rtt: null }));
  const allAnswered = Promise.withResolvers<void>();
  const socket = await openUdpSocket((datagram) => {
    if (quicInnerType(datagram) !== INNER_PROBE_ACK) return;
    const asked = probes.find(
      ({ rtt, connId }) => rtt === null && quicMatches(datagram, datagram.length, connId),
    );
    if (asked) asked.rtt = performance.now() - asked.sentAt;
    if (probes.every(({ rtt }) => rtt !== null)) allAnswered.resolve();
  });
  probes.forEach(async (probe, i) => {
    const to = await resolveAddress(nodes[i]?.host ?? '', Number(nodes[i]?.rzPort) || REFLECTOR_PORT);
    probe.sentAt = performance.now();
    if (to) socket.send(wrapQuic(probe.connId, 0, INNER_PROBE), to);
  });
  await within(timeoutMs, allAnswered.promise);
  socket.close();
  const measured = nodes.map((node, i) => ({ ...node, rtt: probes[i]?.rtt ?? null }));
  const byTime = (node: { rtt: number | null }) => node.rtt ?? Number.MAX_VALUE;
  return measured.sort((a, b) => byTime(a) - byTime(b));
}
