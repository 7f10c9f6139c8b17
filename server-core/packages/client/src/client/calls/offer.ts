/** The offer of a call, as it is written and as it is read from a peer. */
import { AppError } from '@tarvesk/basics';
import { REFLECTOR_PORT, UDP_RELAY_PORT } from '@tarvesk/transport';
import {
  addressIn,
  type Fields,
  fieldsOf,
  isFields,
  nonEmpty,
  numberOr,
  textOr,
  textsOf,
} from '@tarvesk/wire';
import type { UdpSettings } from './leg/types.ts';
import type { CallMedia } from './types.ts';

/** How many relays of an offer are tried. Each dead one may cost seconds. */
const MAX_RELAYS = 8;
/**
 * An id of exactly 64 characters still passes; one of 65 makes `readOffer` throw.
 */
const MAX_CALL_ID = 64;

export interface CallOffer {
  readonly callId: string;
  readonly mediaKey: string;
  readonly relays: readonly string[];
  readonly relayTicket: string | null;
  readonly media: CallMedia;
  readonly udp: UdpSettings | null;
}

/**
 * Host `a.example` with port 5000 becomes `a.example:5000`, the form that `readUdp` splits again.
 * A null relay stays null.
 */
const hostAndPort = (settings: UdpSettings): string | null =>
  settings.relay && `${settings.relay.host}:${settings.relay.port}`;

/**
 * The first relay is written twice, alone and in the list, since `readOffer` turns to `relayUrl`
 * when the list yields no address.
 */
export const writeOffer = ({ callId, mediaKey, relays, relayTicket, media, udp }: CallOffer, ts: number) => ({
  t: 'call' as const,
  event: 'offer' as const,
  callId,
  mediaKey,
  relayUrl: relays[0] ?? null,
  relayUrls: relays,
  relayTicket,
  media,
  udp: udp && { reflect: udp.reflect, reflectPort: udp.reflectPort, relay: hostAndPort(udp) },
  ts,
});

/**
 * Without a usable `reflect` address the whole result is null, even if a relay is named.
 */
function readUdp(value: unknown): UdpSettings | null {
  const { reflect: named, reflectPort, relay } = fieldsOf(value);
  const reflect = addressIn(named);
  if (!reflect) return null;
  // `a.example:5000` gives both parts. With `a.example` alone the port is NaN and falls back to
  // the default, and an empty text leaves no host, so the relay is null.
  const [host, port] = addressIn(relay).split(':');
  return {
    reflect,
    reflectPort: numberOr(reflectPort, 0) || REFLECTOR_PORT,
    relay: host ? { host, port: Number(port) || UDP_RELAY_PORT } : null,
  };
}

/** Reads a peer's offer, in which each field may hold anything. */
export function readOffer(offer: Fields): CallOffer {
  const { callId, mediaKey, relayUrl, relayUrls, relayTicket, media, udp } = isFields(offer) ? offer : {};
  const id = nonEmpty(callId);
  const key = textOr(mediaKey, '');
  // Only a bad id or key rejects the offer; the other fields fall back to null, an empty list or
  // `audio`.
  if (!id || id.length > MAX_CALL_ID || !/^[0-9a-f]{64}$/i.test(key))
    throw new AppError('Неверное приглашение к звонку', { code: 'bad-offer' });
  const listed = textsOf(relayUrls).filter(addressIn);
  const single = addressIn(relayUrl);
  return {
    callId: id,
    mediaKey: key,
    relays: (listed.length > 0 || !single ? listed : [single]).slice(0, MAX_RELAYS),
    relayTicket: nonEmpty(relayTicket),
    media: media === 'video' ? 'video' : 'audio',
    udp: readUdp(udp),
  };
}
