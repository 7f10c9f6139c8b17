/** Carries a call's sealed frames over UDP: on a direct path when one can be punched, else through a relay. */
import type { RemoteInfo } from 'node:dgram';
import { BoundedMap, every, type PeriodicJob } from '@tarvesk/basics';
import type { CreateUdpLink, UdpLink, UdpPath } from '../link/types.ts';
import { REFLECTOR_PORT } from '../ports.ts';
import {
  addressText,
  localAddresses,
  readAddress,
  resolveAddress,
  sameAddress,
  type UdpAddress,
} from './address.ts';
import { cutFrame, Reasm } from './chunks.ts';
import {
  CONN_ID_BYTES,
  INNER_MEDIA,
  INNER_PROBE,
  INNER_PROBE_ACK,
  quicBody,
  quicInnerType,
  quicMatches,
  wrapQuic,
} from './datagram.ts';
import { openUdpSocket, type UdpSocket } from './socket.ts';

const REFLECTOR_PROBES = 3;
const RELAY_AFTER_MS = 3500;
const RELAY_PROBE_MS = 1000;
const PUNCH_MS = 250;
/**
 * The peer names the addresses to try. A false list could make this device flood strangers, so it tries only a few, and
 * only for a short time.
 */
const MAX_TARGETS = 32;
const PUNCH_FOR_MS = 30_000;

export const createUdpLink: CreateUdpLink = (options) => {
  const { reflectHost, reflectPort = REFLECTOR_PORT, relay, relayAfterMs = RELAY_AFTER_MS } = options;
  const connId = options.connId.slice(0, CONN_ID_BYTES);
  const log = (line: string) => options.log?.(line);
  const reassembly = new Reasm();
  const targets = new BoundedMap<string, UdpAddress>({ max: MAX_TARGETS });

  let socket: UdpSocket | undefined;
  let closed = false;
  let packetNumber = 0;
  let messageId = 0;
  let reflector: UdpAddress | null = null;
  let relayAddress: UdpAddress | null = null;
  let peer: UdpAddress | null = null;
  let reflexive: string | null = null;
  let path: UdpPath | null = null;
  let punching: PeriodicJob | undefined;
  let punchUntil = 0;
  let relayTimer: NodeJS.Timeout | undefined;
  let relayProbing: PeriodicJob | undefined;

  const sendTo = (to: UdpAddress, type: number, body?: Uint8Array) =>
    socket?.send(wrapQuic(connId, packetNumber++, type, body), to);

  function becomeReady(by: UdpPath): void {
    if (path) return;
    path = by;
    try {
      options.onReady?.(by);
    } catch {
      // The path is open, also when the host app fails to note it.
    }
  }

  function stopPunching(): void {
    punching?.stop();
    punching = undefined;
  }

  function punch(): void {
    if (closed || peer || performance.now() > punchUntil) stopPunching();
    else for (const target of targets.values()) sendTo(target, INNER_PROBE);
  }

  function addTarget(target: UdpAddress): void {
    const name = addressText(target);
    if (targets.has(name)) return;
    targets.set(name, target);
    punchUntil = performance.now() + PUNCH_FOR_MS;
  }

  function takePeer(address: UdpAddress, how: string): void {
    if (!peer) {
      peer = address;
      log(`direct ${how} ${addressText(address)}`);
      stopPunching();
      relayProbing?.stop();
    }
    becomeReady('direct');
  }

  function onReflected(datagram: Uint8Array): void {
    const seen = readAddress(new TextDecoder().decode(quicBody(datagram)).trim());
    if (!seen || addressText(seen) === reflexive) return;
    reflexive = addressText(seen);
    log(`reflexive ${reflexive}`);
  }

  function onDatagram(datagram: Uint8Array, { address, port }: RemoteInfo): void {
    if (closed || !quicMatches(datagram, datagram.length, connId)) return;
    const from = { address, port };
    const type = quicInnerType(datagram);
    if (sameAddress(reflector, from)) {
      if (type === INNER_PROBE_ACK) onReflected(datagram);
      return;
    }
    const relayed = sameAddress(relayAddress, from);
    if (type === INNER_PROBE) {
      sendTo(from, INNER_PROBE_ACK);
      if (relayed) becomeReady('relay');
      else {
        addTarget(from);
        takePeer(from, 'по входящему probe');
      }
    } else if (type === INNER_PROBE_ACK) {
      if (relayed) becomeReady('relay');
      else takePeer(from, 'подтверждён');
    } else if (type === INNER_MEDIA) {
      becomeReady(relayed ? 'relay' : 'direct');
      const frame = reassembly.accept(quicBody(datagram));
      if (frame) options.onFrame?.(frame);
    }
  }

  async function askReflector(host: string): Promise<void> {
    reflector = await resolveAddress(host, reflectPort);
    for (let i = 0; reflector && i < REFLECTOR_PROBES; i++) sendTo(reflector, INNER_PROBE);
  }

  /** The relay answers nothing by itself: a datagram that comes back through it is the peer's. */
  async function tryRelay(host: string, port: number): Promise<void> {
    if (closed || peer) return;
    const found = await resolveAddress(host, port);
    if (!found || closed || peer) return;
    relayAddress = found;
    log(`дырокол не прошёл — проверяем UDP-реле ${addressText(found)}`);
    const probe = () => {
      if (!peer) sendTo(found, INNER_PROBE);
    };
    relayProbing = every('udp-relay', RELAY_PROBE_MS, probe);
    probe();
  }

  const send = (frame: Uint8Array): void => {
    const chunks = cutFrame(frame, messageId);
    const to = peer ?? relayAddress;
    if (closed || !to) return;
    messageId = (messageId + 1) & 0xffff;
    for (const chunk of chunks) sendTo(to, INNER_MEDIA, chunk);
  };

  const link: UdpLink = {
    async begin() {
      const bound = await openUdpSocket(onDatagram);
      if (closed) bound.close();
      else {
        socket = bound;
        if (reflectHost) void askReflector(reflectHost);
        const { host, port } = relay ?? {};
        if (host && port) relayTimer = setTimeout(() => void tryRelay(host, port), relayAfterMs).unref();
      }
      return link;
    },
    candidates: () =>
      [
        ...(socket ? localAddresses(socket.port).map(addressText) : []),
        ...(reflexive ? [reflexive] : []),
      ].join('\n'),
    reflexive: () => reflexive,
    addPeerCandidates(text) {
      for (const entry of text.split(/[\n,]/)) {
        const candidate = readAddress(entry);
        if (candidate) addTarget(candidate);
      }
      if (targets.size > 0 && !closed && !peer) punching ??= every('udp-punch', PUNCH_MS, punch);
    },
    send,
    sendFrame: send,
    backlogBytes: () => 0,
    get path() {
      return path;
    },
    get confirmed() {
      return peer !== null || path === 'relay';
    },
    close() {
      closed = true;
      stopPunching();
      clearTimeout(relayTimer);
      relayProbing?.stop();
      socket?.close();
    },
  };
  return link;
};
