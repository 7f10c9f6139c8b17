/** The ways by which a bundle of first addresses may arrive. None of them is trusted, and any of them may be blocked. */
import { asText, fieldsOf, listOf } from '@tarvesk/basics';
import { b64uToBytes } from '@tarvesk/crypto/base64';

/** Gives a candidate, or nothing, or fails. */
export type BootstrapChannel = () => Promise<unknown>;

/** A bounded GET that reads the reply as JSON, whatever its status; fails when it is none. */
export type FetchJson = (
  url: string,
  headers: Record<string, string>,
) => Promise<{ status: number; json: unknown }>;

const DEFAULT_RESOLVER = 'https://cloudflare-dns.com/dns-query';

/** The strings of a record that was split stand side by side in quotes. */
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

/** With `host` the request looks like one to another site of the same delivery network. */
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
  /** `url` names another resolver than the usual one. */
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
