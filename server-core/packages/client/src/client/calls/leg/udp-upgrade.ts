/**
 * Carries the media of a joined call over UDP, while the relay stands by. A leg is in one of four phases:
 *
 * - `seeking`: its link and the peer's tell each other their addresses through the relay.
 * - `active`: UDP carries the media. The relay carries them as well while one side doesn't hear the other over UDP.
 * - `lost`: UDP has fallen silent. The next packet that arrives brings it back. Until then a new link is tried every ten
 *   seconds, since an old one is of no use after a change of network.
 * - `over`: the call has ended.
 */
import { concatBytes, utf8 } from '@tarvesk/crypto/bytes';
import { createUdpLink, type MediaPacket, REFLECTOR_PORT, type UdpLink } from '@tarvesk/transport';
import { after, repeat, type Timer } from '../../../util/timers.ts';
import { CTRL, CTRL_CAND, isControl } from './control.ts';
import { lossWatch } from './loss.ts';
import type { CallPath, UdpSettings } from './types.ts';

const FIRST_ADDRESSES_MS = 400;
const ADDRESSES_MS = 800;
/** How many times addresses are sent. The peer may still be joining the relay, which keeps nothing for later. */
const ADDRESSES_TIMES = 7;
/** How long a link may look for a path. */
const LINK_MS = 10_000;
const WATCH_MS = 1000;
const SILENT_MS = 2500;
/** The peer counts as heard when a packet has come within this time. Clients send some even while muted. */
const HEARING_MS = 1000;
/** Packets up to this size are voice. They are sent twice where packets get lost. */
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

type Phase = 'seeking' | 'active' | 'lost' | 'over';

export interface UdpUpgrade {
  readonly isActive: boolean;
  readonly linkPath: UdpLink['path'];
  /** Whether the peer is heard over UDP. */
  readonly isHearing: boolean;
  begin(): Promise<void>;
  /** Sends a packet over UDP. False when the relay has to carry it as well. */
  send(packet: Uint8Array): boolean;
  /** Notes a genuine packet of the peer that came over UDP. */
  heard(packet: MediaPacket): void;
  /** Notes whether the peer hears this side over UDP. */
  peerSays(isHearing: boolean): void;
  addPeerCandidates(bytes: Uint8Array): void;
  close(): void;
}

export function udpUpgrade(options: UdpUpgradeOptions, now = () => performance.now()): UdpUpgrade {
  const { settings, mediaKey, onFrame, sendCtrl, setPath, log } = options;
  let phase: Phase = 'seeking';
  let link: UdpLink | null = null;
  /** When a new link may replace one that has found no path. */
  let nextLinkAt = now() + LINK_MS;
  let heardAt = 0;
  /** Whether the peer hears this side over UDP. Older clients never say so, and count as hearing. */
  let isPeerHearing = true;
  let peerAddresses = '';
  let telling: Timer | null = null;
  let watchdog: Timer | null = null;
  const loss = lossWatch(now);
  let lastVoice: Uint8Array | null = null;

  function activate(): void {
    if (!link) return;
    heardAt = now();
    if (phase === 'active') return;
    phase = 'active';
    loss.restart();
    setPath(link.path === 'relay' ? 'udp-relay' : 'udp');
  }

  function watch(): void {
    if (phase === 'active' && now() - heardAt > SILENT_MS) {
      phase = 'lost';
      nextLinkAt = now() + LINK_MS;
      setPath('relay');
      log('UDP затих — возврат на TCP-реле');
    }
    if (phase === 'lost' && now() > nextLinkAt) void openLink();
  }

  function sendAddresses(): void {
    const text = link?.candidates();
    if (text) sendCtrl(concatBytes(Uint8Array.of(CTRL, CTRL_CAND), utf8(text)));
  }

  function tellAddresses(times = ADDRESSES_TIMES, pause = FIRST_ADDRESSES_MS): void {
    telling = after(pause, () => {
      if (!link || phase === 'active') return;
      sendAddresses();
      if (times > 1) tellAddresses(times - 1, ADDRESSES_MS);
    });
  }

  function closeLink(): void {
    telling?.stop();
    link?.close();
    link = null;
  }

  async function openLink(): Promise<void> {
    if (!createUdpLink) return;
    closeLink();
    nextLinkAt = now() + LINK_MS;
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
          sendAddresses();
          activate();
        },
      });
      link = opened;
      await opened.begin();
    } catch {
      opened?.close();
      if (link === opened) link = null;
      return;
    }
    // If the call has ended meanwhile, the link is closed already.
    if (link !== opened) return;
    opened.addPeerCandidates(peerAddresses);
    tellAddresses();
  }

  const isHearing = (): boolean => phase === 'active' && now() - heardAt <= HEARING_MS;

  return {
    get isActive() {
      return phase === 'active';
    },
    get isHearing() {
      return isHearing();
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
      await openLink();
    },

    send(packet) {
      // The link may count as ready before it knows where to send.
      if (phase !== 'active' || !link?.confirmed) return false;
      try {
        link.send(packet);
        if (packet.length <= MAX_REPEATED_BYTES) {
          // The last voice packet is repeated one frame later, since losses come in bursts. The peer drops packets that
          // it has.
          if (lastVoice && loss.isHigh) link.send(lastVoice);
          lastVoice = packet;
        }
      } catch {
        // A frame that is too large for UDP goes over the relay.
        return false;
      }
      return isHearing() && isPeerHearing;
    },

    heard(packet) {
      activate();
      if (!isControl(packet.payload)) loss.heard(packet);
    },

    peerSays(isHearingUs) {
      isPeerHearing = isHearingUs;
    },

    addPeerCandidates(bytes) {
      peerAddresses = decoder.decode(bytes);
      // The peer has answered after long ringing. The addresses of this side reached nobody and are out of date, so a new
      // link is opened.
      if (phase === 'seeking' && now() > nextLinkAt) void openLink();
      else link?.addPeerCandidates(peerAddresses);
    },

    close() {
      watchdog?.stop();
      closeLink();
      phase = 'over';
    },
  };
}
