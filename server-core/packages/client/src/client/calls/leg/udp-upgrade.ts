/** Moves the media of a joined call to UDP, and back when UDP falls silent. */
import { concatBytes, utf8 } from '@tarvesk/crypto/bytes';
import { createUdpLink, type UdpLink } from '@tarvesk/transport';
import { after, repeat, type Timer } from '../../../util/timers.ts';
import { CTRL, CTRL_CAND } from './control.ts';
import type { CallPath, UdpSettings } from './types.ts';

const FIRST_CANDIDATES_MS = 400;
const CANDIDATES_MS = 800;
const CANDIDATE_REPEATS = 6;
const WATCH_MS = 1000;
const SILENT_MS = 2500;
/** A probe that arrives proves one direction only: while nothing is heard over UDP, the relay carries the media too. */
const SURE_MS = 1000;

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
  begin(): Promise<void>;
  /** True when nobody else needs to carry the packet. */
  send(packet: Uint8Array): boolean;
  /** A frame of the peer came over UDP and opened. */
  heard(): void;
  addPeerCandidates(bytes: Uint8Array): void;
  close(): void;
}

export function udpUpgrade(options: UdpUpgradeOptions, now = () => performance.now()): UdpUpgrade {
  const { settings, mediaKey, onFrame, sendCtrl, setPath, log } = options;
  let link: UdpLink | null = null;
  let isReady = false;
  /** Becoming ready counts too, for the watchdog. */
  let aliveAt = 0;
  let heardAt = Number.NEGATIVE_INFINITY;
  let candidates: Timer | null = null;
  let watchdog: Timer | null = null;

  function makeReady(): void {
    if (isReady || !link) return;
    isReady = true;
    aliveAt = now();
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
    if (!isReady || now() - aliveAt <= SILENT_MS) return;
    isReady = false;
    setPath('relay');
    log('UDP затих — возврат на TCP-реле');
  }

  function close(): void {
    candidates?.stop();
    watchdog?.stop();
    link?.close();
    link = null;
    isReady = false;
  }

  return {
    get isActive() {
      return isReady;
    },
    get linkPath() {
      return link?.path ?? null;
    },

    async begin() {
      if (!createUdpLink) {
        log('UDP-транспорт недоступен в этой сборке');
        return;
      }
      let begun: UdpLink | null = null;
      try {
        begun = createUdpLink({
          connId: mediaKey.subarray(0, 8),
          reflectHost: settings.reflect,
          reflectPort: settings.reflectPort ?? 8811,
          relay: settings.relay,
          log: (line) => log(`[udp] ${line}`),
          onFrame,
          onReady() {
            log('UDP-путь готов');
            sendCandidates();
            makeReady();
          },
        });
        link = begun;
        await begun.begin();
      } catch {
        begun?.close();
        link = null;
        return;
      }
      if (link !== begun) {
        // The call ended meanwhile.
        begun.close();
        return;
      }
      exchangeCandidates();
      watchdog = repeat(WATCH_MS, watch);
    },

    send(packet) {
      // The link may count as ready before it knows where to send.
      if (!isReady || !link?.confirmed) return false;
      try {
        link.send(packet);
      } catch {
        // The frame is too large for a datagram's numbering.
        return false;
      }
      return now() - heardAt <= SURE_MS;
    },

    heard() {
      heardAt = now();
      aliveAt = heardAt;
      makeReady();
    },

    addPeerCandidates: (bytes) => link?.addPeerCandidates(decoder.decode(bytes)),
    close,
  };
}
