/** The sources of the network's first addresses. None of them is trusted, and a provider may block any of them. */
import { asText, fieldsOf, listOf } from '@tarvesk/basics';
import { b64uToBytes } from '@tarvesk/crypto/base64';

/** Brings a bundle that nobody has checked yet, or nothing. May throw. */
export type BootstrapChannel = () => Promise<unknown>;

/** Sends a bounded GET and reads the reply as JSON, whatever its status. Throws when it is not JSON. */
export type FetchJson = (
  url: string,
  headers: Record<string, string>,
) => Promise<{ status: number; json: unknown }>;

const DEFAULT_RESOLVER = 'https://cloudflare-dns.com/dns-query';

/** A resolver gives a long TXT record as several quoted strings. They are joined here. */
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

/** With `host`, an onlooker sees a request to the site in `url`, and the delivery network of both hands it to `host`. */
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
