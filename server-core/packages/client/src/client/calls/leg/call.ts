/** `Call`: one device's leg of one call. It moves sealed packets; what is in them is the host's affair. */
import { AppError, BoundedMap } from '@tarvesk/basics';
import { randomBytes, utf8 } from '@tarvesk/crypto/bytes';
import { protectPacket, unprotectPacket } from '@tarvesk/transport';
import { attempt } from '../../../util/attempt.ts';
import { repeat, type Timer } from '../../../util/timers.ts';
import { CTRL, CTRL_ALIVE, CTRL_PLI, HEARS_UDP, isControl } from './control.ts';
import { FRAME_MS } from './loss.ts';
import { type Playout, playout } from './playout.ts';
import { openRelayLink } from './relay-link.ts';
import { type RelayLinks, relayLinks } from './relay-links.ts';
import { type SilenceWatch, silenceWatch } from './silence.ts';
import { countCallTraffic } from './traffic.ts';
import type { CallOptions, CallPath, RelayCandidate, RelayLink, TransportInfo } from './types.ts';
import { type UdpUpgrade, udpUpgrade } from './udp-upgrade.ts';

/** How often a leg sends a sign of life, also while muted, and checks whether it hears the other leg. */
const ALIVE_MS = 500;
/** How many control packets are remembered. One that comes over several relays is handed on once. */
const CONTROL_REMEMBERED = 64;

export class Call {
  readonly callId: string;
  readonly ticket: string | null;
  readonly relays: readonly RelayCandidate[];
  readonly ssrc: number;
  readonly ctrlSsrc: number;
  /**
   * The numbers of the next media packet and the next control packet. Both kinds share the key, so each counts under an
   * id of its own.
   */
  idx = 0;
  ctrlIdx = 0;
  /** How many frames have come, and how many of them were not the peer's. */
  rawIn = 0;
  badIn = 0;
  path: CallPath = 'relay';

  readonly #options: CallOptions;
  readonly #now: () => number;
  readonly #mediaKey: Uint8Array;
  readonly #links: RelayLinks;
  readonly #playout: Playout;
  readonly #udp: UdpUpgrade | null;
  readonly #controlSeen = new BoundedMap<string, true>({ max: CONTROL_REMEMBERED });
  #silence: SilenceWatch | null = null;
  #watch: Timer | null = null;
  #heardAt: number | null = null;
  #isJoined = false;
  #hasEnded = false;

  constructor(options: CallOptions, now = () => performance.now()) {
    const { callId, mediaKey, relay, relays, ticket, udp, onMedia } = options;
    this.#options = options;
    this.#now = now;
    this.callId = callId;
    this.#mediaKey = mediaKey;
    this.ticket = ticket ?? null;
    this.relays = relays?.length ? relays : relay ? [relay] : [];
    this.ssrc = new DataView(randomBytes(4).buffer).getUint32(0);
    this.ctrlSsrc = (this.ssrc + 1) >>> 0;
    this.#playout = playout((payload) => void attempt(() => onMedia?.(payload)));
    this.#links = relayLinks({
      candidates: this.relays,
      open: (address, on, signal) => openRelayLink(address, options, on, signal),
      join: (link) => this.#join(link),
      onFrame: (frame, accept) => {
        if (this.#receive(frame)) accept();
      },
      log: (line) => this.#log(line),
    });
    this.#udp = udp?.reflect
      ? udpUpgrade({
          settings: udp,
          mediaKey,
          onFrame: (frame) => void this.#receive(frame, true),
          sendCtrl: (payload) => this.sendCtrl(payload),
          setPath: (path) => this.#setPath(path),
          log: (line) => this.#log(line),
        })
      : null;
  }

  /** The relay connection in use. */
  get conn(): RelayLink | null {
    return this.#links.current;
  }

  get relayUsed(): string | null {
    return this.#links.used;
  }

  get hasEnded(): boolean {
    return this.#hasEnded;
  }

  /** Joins the first relay that answers. UDP and the other relays follow on their own. */
  async connect(): Promise<this> {
    await this.#links.connect();
    if (this.#hasEnded) throw new AppError('звонок завершён', { code: 'call-over' });
    this.#isJoined = true;
    void this.#udp?.begin();
    const silence = silenceWatch(this.#now());
    this.#silence = silence;
    this.#watch = repeat(ALIVE_MS, () => {
      if (silence.isTooLong(this.#now())) this.#links.renew();
      const alive = Uint8Array.of(CTRL, CTRL_ALIVE, ...(this.#udp?.isHearing ? [HEARS_UDP] : []));
      this.sendCtrl(alive);
      this.#udp?.send(this.#sealControl(alive));
    });
    return this;
  }

  /**
   * Sends media. The payload must not begin with the byte 7, which marks control messages. Once the leg has ended,
   * nothing is sent.
   */
  sendMedia(payload: Uint8Array): void {
    if (this.#hasEnded) return;
    if (!this.#isJoined) throw new AppError('звонок не подключён', { code: 'call-over' });
    const idx = this.idx++ >>> 0;
    const packet = protectPacket(this.#mediaKey, {
      idx,
      timestamp: (idx * FRAME_MS) % 2 ** 32,
      ssrc: this.ssrc,
      payload,
    });
    countCallTraffic('tx', packet);
    if (!this.#udp?.send(packet)) this.#links.send(packet);
  }

  /** Sends a control message, whose payload begins with 7. It always travels over the relay. */
  sendCtrl(payload: Uint8Array): void {
    if (!this.#isJoined) return;
    this.#links.send(this.#sealControl(payload));
  }

  requestKeyframe(): void {
    this.sendCtrl(Uint8Array.of(CTRL, CTRL_PLI));
  }

  /** Takes the peer's possible UDP addresses: a candidate message without its first two bytes. */
  addPeerCandidates(bytes: Uint8Array): void {
    this.#udp?.addPeerCandidates(bytes);
  }

  /** Ends this leg alone. To tell the peer, call `hangupCall` of the client. */
  hangup(): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    this.#isJoined = false;
    this.#playout.end();
    this.#watch?.stop();
    this.#udp?.close();
    this.#links.close();
  }

  transportInfo(): TransportInfo {
    return {
      path: this.path,
      udp: this.#udp !== null,
      udpActive: this.#udp?.isActive ?? false,
      udpPath: this.#udp?.linkPath ?? null,
      relayUsed: this.relayUsed,
      relayLinks: this.#links.count,
      heardAt: this.#heardAt,
    };
  }

  #sealControl(payload: Uint8Array): Uint8Array {
    const idx = this.ctrlIdx++ >>> 0;
    const packet = protectPacket(this.#mediaKey, { idx, timestamp: idx, ssrc: this.ctrlSsrc, payload });
    countCallTraffic('tx', packet);
    return packet;
  }

  #join(link: RelayLink): void {
    const { callId, ticket } = this;
    const frame = utf8(JSON.stringify({ callId, ...(ticket && { ticket }) }));
    countCallTraffic('tx', frame);
    link.sendFrame(frame);
  }

  /** Takes a frame from a relay or over UDP. False when it was not the peer's. */
  #receive(frame: Uint8Array, overUdp = false): boolean {
    if (this.#hasEnded) return false;
    this.rawIn++;
    countCallTraffic('rx', frame);
    void attempt(() => this.#options.onRaw?.());
    const packet = this.#open(frame);
    if (!packet) {
      this.badIn++;
      return false;
    }
    this.#heardAt = Date.now();
    this.#silence?.heard(this.#now());
    if (overUdp) this.#udp?.heard(packet);
    if (!isControl(packet.payload)) {
      this.#playout.take(packet);
    } else if (packet.payload[1] === CTRL_ALIVE) {
      // Only what comes over the relay counts here: older clients say it there alone whether they hear UDP.
      if (!overUdp) this.#udp?.peerSays(packet.payload[2] === HEARS_UDP);
    } else if (this.#isNewControl(`${packet.ssrc}/${packet.idx}`)) {
      void attempt(() => this.#options.onCtrl?.(packet.payload));
    }
    return true;
  }

  /**
   * Opens a packet of the peer. Null for own packets too: both sides have the same key, and a relay could send a user's
   * voice back.
   */
  #open(frame: Uint8Array): ReturnType<typeof unprotectPacket> | null {
    try {
      const packet = unprotectPacket(this.#mediaKey, frame);
      return packet.ssrc === this.ssrc || packet.ssrc === this.ctrlSsrc ? null : packet;
    } catch {
      return null;
    }
  }

  #isNewControl(id: string): boolean {
    if (this.#controlSeen.has(id)) return false;
    this.#controlSeen.set(id, true);
    return true;
  }

  #setPath(path: CallPath): void {
    if (path === this.path) return;
    this.path = path;
    this.#log(`путь звонка: ${path}`);
    void attempt(() => this.#options.udp?.onPath?.(path));
  }

  #log(line: string): void {
    const log = this.#options.log ?? this.#options.udp?.log;
    void attempt(() => log?.(line));
  }
}
