/** Finds the address at which a homeserver answers, and moves old plain-HTTP addresses to TLS. */
import { AppError } from '@tarvesk/basics';
import { timeoutSignal } from '../../util/timeout-signal.ts';
import { HTTPS_ONLY_HOSTS } from '../build.ts';
import { CONFIG_PATH } from '../net/paths.ts';
import type { Client } from '../types/client.ts';
import { candidateUrls, HTTPS_PORTS, httpsOnlyHost, parseServerInput } from './address.ts';

/** Whether a homeserver answers at the address. No token is sent, since the address may belong to anybody. */
export async function probeConfig(url: string, timeoutMs = 3500, cache?: RequestCache): Promise<boolean> {
  try {
    const signal = timeoutSignal(timeoutMs);
    const response = await fetch(url + CONFIG_PATH, { signal, ...(cache && { cache }) });
    response.body?.cancel().catch(() => {});
    return response.ok;
  } catch {
    return false;
  }
}

export async function resolveBaseUrl(
  input: string,
  { domains = HTTPS_ONLY_HOSTS, probe = probeConfig } = {},
): Promise<string> {
  const server = parseServerInput(input);
  const candidates = candidateUrls(server, domains);
  const [first = ''] = candidates;
  if (candidates.length === 1) return first;

  const answers = await Promise.all(candidates.map((url) => probe(url)));
  // The first address in order counts, not the fastest. So a homeserver on several ports is always reached at the same one.
  const answering = candidates.find((_, i) => answers[i]);
  if (answering) return answering;
  if (!httpsOnlyHost(server.host, domains)) return first;
  throw new AppError(
    `Сервер ${server.host} недоступен по TLS (порты ${HTTPS_PORTS.join(', ')}). По http к нему не подключаемся.`,
    { code: 'offline' },
  );
}

/** Moves a home address to TLS if its host allows nothing else. `options` as for `resolveBaseUrl`. */
export async function rebaseIfInsecure(
  c: Pick<Client, 'homeBase'>,
  options: Parameters<typeof resolveBaseUrl>[1] = {},
): Promise<boolean> {
  const { scheme, host } = parseServerInput(c.homeBase);
  if (scheme !== 'http' || !httpsOnlyHost(host, options.domains)) return false;
  c.homeBase = await resolveBaseUrl(host, options);
  return true;
}
