/** Moves the media of a joined call to UDP, and back when UDP falls silent. */
import { concatBytes, utf8 } from '@tarvesk/crypto/bytes';
import { createUdpLink, type MediaPacket, REFLECTOR_PORT, type UdpLink } from '@tarvesk/transport';
import { after, repeat, type Timer } from '../../../util/timers.ts';
import { CTRL, CTRL_CAND, isControl } from './control.ts';
import { lossWatch } from './loss.ts';
import type { CallPath, UdpSettings } from './types.ts';

const FIRST_CANDIDATES_MS = 400;
const CANDIDATES_MS = 800;
const CANDIDATE_REPEATS = 6;
const EXCHANGE_MS = FIRST_CANDIDATES_MS + CANDIDATE_REPEATS * CANDIDATES_MS;
const WATCH_MS = 1000;
const SILENT_MS = 2500;
/** A probe that arrives proves one direction only: while nothing is heard over UDP, the relay carries the media too. */
const SURE_MS = 1000;
/**
 * UDP that is new, or a peer who begins to use the relay again: he may not hear this side. The relay carries its media too
 * until he says that he does. Older clients don't say it: by then one who hears nothing has given UDP up.
 */
const DOUBT_MS = 5000;
const RELAY_PAUSE_MS = 300;
/** Without media for so long, UDP needs signs of life. */
const IDLE_MS = 400;
/**
 * When a new link is tried after UDP fell silent: a link keeps the first address that it found, which a change of network
 * makes useless. Ever more rarely, for where UDP stays blocked.
 */
const RENEW_MS = [5000, 15_000, 30_000] as const;
const LAST_RENEW_MS = 60_000;
/** UDP that worked for so long is worth another quick try. */
const STEADY_MS = 30_000;
/** A frame of voice; where packets get lost it goes twice. */
const MAX_REPEATED_BYTES = 400;

const decoder = new TextDecoder();

export interface UdpUpgradeOptions {
  readonly settings: UdpSettings;
  readonly mediaKey: Uint8Array;
  onFrame(frame: Uint8Array): void;
  sendCtrl(payload: Uint8Array): void;
  setPath(path: CallPath): void;
  log(line: string): void;
}

export interface UdpUpgrade {
  readonly isActive: boolean;
  readonly linkPath: UdpLink['path'];
  /** The peer is heard over UDP. */
  readonly isHeard: boolean;
  /** Nothing was sent for a moment. */
  readonly isIdle: boolean;
  begin(): Promise<void>;
  /** True when nobody else needs to carry the packet. */
  send(packet: Uint8Array): boolean;
  /** A packet of the peer came over UDP and opened. */
  heard(packet: MediaPacket): void;
  /** Media of the peer came over the relay. */
  heardOverRelay(): void;
  /** The peer has said that he hears this side over UDP. */
  reachesPeer(): void;
  addPeerCandidates(bytes: Uint8Array): void;
  close(): void;
}

export function udpUpgrade(options: UdpUpgradeOptions, now = () => performance.now()): UdpUpgrade {
  const { settings, mediaKey, onFrame, sendCtrl, setPath, log } = options;
  let link: UdpLink | null = null;
  let isReady = false;
  let heardAt = Number.NEGATIVE_INFINITY;
  let relayedAt = Number.NEGATIVE_INFINITY;
  let sentAt = Number.NEGATIVE_INFINITY;
  let doubtEnds = 0;
  let readyAt = 0;
  let exchangeEnds = 0;
  /** What the peer said last of where he is. */
  let peerCandidates = '';
  /** Set while UDP is lost. */
  let renewAt: number | null = null;
  let renewals = 0;
  let candidates: Timer | null = null;
  let watchdog: Timer | null = null;
  const loss = lossWatch(now);
  let lastVoice: Uint8Array | null = null;

  function makeReady(): void {
    if (isReady || !link) return;
    isReady = true;
    readyAt = now();
    doubtEnds = readyAt + DOUBT_MS;
    renewAt = null;
    loss.restart();
    setPath(link.path === 'relay' ? 'udp-relay' : 'udp');
  }

  function sendCandidates(): void {
    const text = link?.candidates();
    if (text) sendCtrl(concatBytes(Uint8Array.of(CTRL, CTRL_CAND), utf8(text)));
  }

  function exchangeCandidates(repeats = 0): void {
    const pause = repeats === 0 ? FIRST_CANDIDATES_MS : CANDIDATES_MS;
    candidates = after(pause, () => {
      if (!link || isReady) return;
      sendCandidates();
      if (repeats < CANDIDATE_REPEATS) exchangeCandidates(repeats + 1);
    });
  }

  function watch(): void {
    if (isReady && now() - Math.max(readyAt, heardAt) > SILENT_MS) {
      isReady = false;
      if (now() - readyAt > STEADY_MS) renewals = 0;
      renewLater();
      setPath('relay');
      log('UDP затих — возврат на TCP-реле');
    }
    if (renewAt !== null && now() >= renewAt) void renew();
  }

  function renewLater(): void {
    renewAt = now() + (RENEW_MS[renewals++] ?? LAST_RENEW_MS);
  }

  function renew(): Promise<void> {
    renewLater();
    candidates?.stop();
    link?.close();
    return open();
  }

  async function open(): Promise<void> {
    if (!createUdpLink) return;
    exchangeEnds = now() + EXCHANGE_MS;
    let opened: UdpLink | null = null;
    try {
      opened = createUdpLink({
        connId: mediaKey.subarray(0, 8),
        reflectHost: settings.reflect,
        reflectPort: settings.reflectPort ?? REFLECTOR_PORT,
        relay: settings.relay,
        log: (line) => log(`[udp] ${line}`),
        onFrame,
        onReady() {
          log('UDP-путь готов');
          sendCandidates();
          makeReady();
        },
      });
      link = opened;
      await opened.begin();
    } catch {
      opened?.close();
      if (link === opened) link = null;
      return;
    }
    // Closed when the call has ended meanwhile.
    if (link === opened) exchangeCandidates();
    else opened.close();
  }

  function close(): void {
    candidates?.stop();
    watchdog?.stop();
    link?.close();
    link = null;
    isReady = false;
    renewAt = null;
  }

  const isHeard = (): boolean => now() - heardAt <= SURE_MS;

  return {
    get isActive() {
      return isReady;
    },
    get isHeard() {
      return isHeard();
    },
    get isIdle() {
      return isReady && now() - sentAt > IDLE_MS;
    },
    get linkPath() {
      return link?.path ?? null;
    },

    async begin() {
      if (!createUdpLink) {
        log('UDP-транспорт недоступен в этой сборке');
        return;
      }
      watchdog = repeat(WATCH_MS, watch);
      await open();
    },

    send(packet) {
      // The link may count as ready before it knows where to send.
      if (!isReady || !link?.confirmed) return false;
      sentAt = now();
      try {
        link.send(packet);
        if (packet.length <= MAX_REPEATED_BYTES) {
          // One frame later: losses come in bursts. The peer drops what it has.
          if (lastVoice && loss.isHigh) link.send(lastVoice);
          lastVoice = packet;
        }
      } catch {
        // The frame is too large for a datagram's numbering.
        return false;
      }
      return isHeard() && now() > doubtEnds;
    },

    heard(packet) {
      heardAt = now();
      makeReady();
      if (!isControl(packet.payload)) loss.heard(packet);
    },

    heardOverRelay() {
      // Only the beginning counts, or both sides would keep each other in doubt.
      if (isReady && now() - relayedAt > RELAY_PAUSE_MS) doubtEnds = now() + DOUBT_MS;
      relayedAt = now();
    },

    reachesPeer() {
      doubtEnds = now();
    },

    addPeerCandidates(bytes) {
      const text = decoder.decode(bytes);
      // Repeats say nothing new: each side would answer the other's renewal with the next one for ever.
      if (!isReady && text !== peerCandidates && now() > exchangeEnds) {
        // The peer has a new link, of which the old one here knows nothing.
        if (renewAt !== null) void renew();
        // He answered after long ringing: what was sent until then has reached nobody.
        else if (!peerCandidates) exchangeCandidates();
      }
      peerCandidates = text;
      link?.addPeerCandidates(text);
    },
    close,
  };
}
