/** Opens one connection to a media relay: a WebSocket of a homeserver, or the stealth tunnel. */

import { AppError, within } from '@tarvesk/basics';
import { utf8 } from '@tarvesk/crypto/bytes';
import { connectStealth } from '@tarvesk/transport';
import { openSocket } from '#socket';
import { attempt } from '../../../util/attempt.ts';
import { unlessAborted } from '../../../util/unless-aborted.ts';
import type { RelayAddress, RelayLink, RelayLinkEvents } from './types.ts';

const OPEN_MS = 6000;
/** The largest frame that relays carry. The caller chooses the relay, and a false one could fill the memory. */
const MAX_FRAME_BYTES = 2 * 1024 * 1024;

export interface TunnelSettings {
  readonly relayPsk?: string | undefined;
  readonly coverName?: string | undefined;
}

export function connectRelayWs(
  url: string,
  onFrame: (frame: Uint8Array) => unknown,
  onClose?: () => unknown,
): Promise<RelayLink> {
  return new Promise((resolve, reject) => {
    let isOpen = false;
    const socket = openSocket(
      url,
      {
        open() {
          isOpen = true;
          resolve({
            sendFrame: (frame) => void attempt(() => socket.send(frame)),
            backlogBytes: () => socket.backlogBytes,
            close: () => void attempt(() => socket.discard()),
          });
        },
        message: (data) => void attempt(() => onFrame(typeof data === 'string' ? utf8(data) : data)),
        pong() {},
        down(error) {
          if (isOpen) void attempt(() => onClose?.());
          isOpen = false;
          reject(new AppError(error?.message || 'ws error', { code: 'no-relay' }));
        },
      },
      { compress: false, maxMessageBytes: MAX_FRAME_BYTES },
    );
  });
}

const connect = async (
  address: RelayAddress,
  tunnel: TunnelSettings,
  on: RelayLinkEvents,
  signal: AbortSignal,
): Promise<RelayLink> =>
  address.ws
    ? connectRelayWs(address.url, on.frame, on.closed)
    : connectStealth({
        host: address.host,
        port: address.port,
        psk: address.psk ?? tunnel.relayPsk ?? '',
        servername: tunnel.coverName ?? '',
        onFrame: on.frame,
        onClose: on.closed,
        signal,
      });

/** Connects to a relay, and gives up after some seconds or at the signal. A link that opens later is closed at once. */
export async function openRelayLink(
  address: RelayAddress,
  tunnel: TunnelSettings,
  on: RelayLinkEvents,
  signal: AbortSignal,
): Promise<RelayLink> {
  signal.throwIfAborted();
  const givenUp = new AbortController();
  const opening = connect(address, tunnel, on, givenUp.signal);
  try {
    const link = await within(OPEN_MS, unlessAborted(signal, opening));
    if (link) return link;
    throw new AppError('relay timeout', { code: 'no-relay' });
  } catch (error) {
    givenUp.abort();
    opening.then((link) => link.close()).catch(() => {});
    throw error;
  }
}
