/** Announces a UDP node to its homeservers, again and again, since they forget a silent node. */
import { errorMessage } from '@tarvesk/basics';
import { createHostLookup, createHttpClient, type HostLookup, isSuccess, jsonPost } from '@tarvesk/platform';
import { UDP_ANNOUNCE_PATH } from '@tarvesk/wire';
import type { Target } from './targets.ts';

export const ANNOUNCE_MS = 60_000;

const TIMEOUT_MS = 10_000;
/** How much of a homeserver's refusal the log shows. */
const REFUSAL_LETTERS = 120;

/** A node's announcement, without the token that the homeserver has issued. */
export interface NodeFacts {
  /** The node's address. If it is empty, the homeserver takes the address from which the announcement comes. */
  readonly host: string;
  readonly rzPort: number;
  readonly relayPort: number;
  readonly version: string;
  readonly country: string;
}

/**
 * Prefers the IPv4 address of a homeserver. The homeserver may list the address from which an announcement comes, and
 * the node serves IPv4 only.
 */
function ipv4First(lookup: HostLookup): HostLookup {
  return async (host) => {
    const found = await lookup(host);
    const ipv4 = found.filter(({ family }) => family === 4);
    return ipv4.length > 0 ? ipv4 : found;
  };
}

/** `announceAll` sends one announcement to every homeserver, and never fails. */
export function createAnnouncer(targets: readonly Target[], facts: NodeFacts, log: (line: string) => void) {
  // Private addresses are allowed: the operator has named these homeservers, which may stand in his own network.
  const http = createHttpClient({ lookup: ipv4First(createHostLookup()), allowPrivate: true });

  async function announce({ url, token }: Target): Promise<void> {
    try {
      const { status, body } = await http.request({
        url: url + UDP_ANNOUNCE_PATH,
        ...jsonPost({ token, ...facts }),
        timeoutMs: TIMEOUT_MS,
        maxBytes: 4 * REFUSAL_LETTERS,
        truncate: true,
      });
      if (isSuccess(status)) return;
      log(`⚠ ${url}: регистрация отклонена (${status}) ${body.toString().slice(0, REFUSAL_LETTERS)}`);
    } catch (error) {
      log(`⚠ ${url}: недоступен для регистрации: ${errorMessage(error)}`);
    }
  }

  return { announceAll: () => Promise.all(targets.map(announce)), close: http.close };
}
