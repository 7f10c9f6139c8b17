/** The sources of the network's first addresses. None of them is trusted, and a provider may block any of them. */
import { asText, fieldsOf, listOf } from '@tarvesk/basics';
import { b64uToBytes } from '@tarvesk/crypto/base64';

/**
 * Asks one source for the network's first addresses. Gives a bundle that nobody has checked yet, or nothing. May throw.
 */
export type BootstrapChannel = () => Promise<unknown>;

/** Sends a bounded GET and reads the reply as JSON, whatever its status. Throws when it is not JSON. */
export type FetchJson = (
  url: string,
  headers: Record<string, string>,
) => Promise<{ status: number; json: unknown }>;

const DEFAULT_RESOLVER = 'https://cloudflare-dns.com/dns-query';

/** Joins the text of a TXT record. Resolvers give a long one as several quoted strings. */
function textOfAnswers(reply: unknown): string {
  return listOf(fieldsOf(reply).Answer)
    .map((answer) => asText(fieldsOf(answer).data))
    .map((data) => data.replace(/^"/, '').replace(/"$/, '').replace(/"\s+"/g, ''))
    .join('');
}

/** Asks a public resolver over HTTPS for the TXT records of a name. */
export function dohChannel(
  name: string,
  fetchJson: FetchJson,
  resolver = DEFAULT_RESOLVER,
): BootstrapChannel {
  return async () => {
    const url = `${resolver}?name=${encodeURIComponent(name)}&type=TXT`;
    const { json } = await fetchJson(url, { accept: 'application/dns-json' });
    const [, code] = /tarvesk-boot=([A-Za-z0-9_-]+=*)/.exec(textOfAnswers(json)) ?? [];
    return code && JSON.parse(new TextDecoder().decode(b64uToBytes(code)));
  };
}

/**
 * Fetches a bundle from a web site. With `host`, onlookers see a request to the site in `url`, but the delivery network
 * that both sites use hands the request to `host`.
 */
export function httpsChannel(url: string, fetchJson: FetchJson, host?: string): BootstrapChannel {
  return async () => {
    const { status, json } = await fetchJson(url, host ? { host } : {});
    return status >= 200 && status < 300 ? json : undefined;
  };
}

export const bakedChannel =
  (bundle: unknown): BootstrapChannel =>
  async () =>
    bundle;

export interface BootstrapChannelSettings {
  /** `url` is the address of a resolver to ask in place of the usual one. */
  doh?: readonly { name: string; url?: string }[];
  https?: readonly { url: string; host?: string }[];
  baked?: unknown;
}

export function channelsFromConfig(
  { doh = [], https = [], baked }: BootstrapChannelSettings,
  fetchJson: FetchJson,
): BootstrapChannel[] {
  return [
    ...doh.map(({ name, url }) => dohChannel(name, fetchJson, url || undefined)),
    ...https.map(({ url, host }) => httpsChannel(url, fetchJson, host)),
    ...(baked ? [bakedChannel(baked)] : []),
  ];
}
