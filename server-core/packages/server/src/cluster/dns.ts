/** Keeps the A records of the cluster's domain in line with its live nodes. */
import { type HttpClient, isSuccess } from '@tarvesk/platform';
import { asText, fieldsOf, listOf, parseJson } from '@tarvesk/wire';

interface ARecord {
  readonly id: string;
  readonly ip: string;
}

export interface DnsProvider {
  /** Throws when the records can't be read. No record may be changed in that case. */
  listA(): Promise<ARecord[]>;
  createA(ip: string): Promise<boolean>;
  deleteA(id: string): Promise<boolean>;
}

interface CloudflareOptions {
  readonly http: HttpClient;
  readonly api: string;
  readonly token: string;
  /** The id or the name of the DNS zone. */
  readonly zone: string;
  readonly record: string;
  readonly timeoutMs?: number;
}

const MAX_REPLY = 2_000_000;
const PAGE = 100;

export function makeCloudflareDns({
  http,
  api,
  token,
  zone,
  record,
  timeoutMs = 9000,
}: CloudflareOptions): DnsProvider {
  let knownZone = /^[\da-f]{32}$/i.test(zone) ? zone : '';

  async function call(method: string, path: string, body?: object) {
    const reply = await http.request({
      url: `${api.replace(/\/+$/, '')}/${path}`,
      method,
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      ...(body && { body: JSON.stringify(body) }),
      timeoutMs,
      maxBytes: MAX_REPLY,
      allowPrivate: true,
    });
    const { success, result } = fieldsOf(parseJson(reply.body.toString('utf8')));
    return { done: isSuccess(reply.status), result: success === true ? listOf(result).map(fieldsOf) : null };
  }

  async function records(): Promise<string> {
    if (!knownZone) {
      const { result } = await call('GET', `zones?name=${encodeURIComponent(zone)}`);
      knownZone = asText(result?.[0]?.id);
      if (!knownZone) throw new Error(`cloudflare: зона не найдена: ${zone}`);
    }
    return `zones/${knownZone}/dns_records`;
  }

  return {
    async listA() {
      const query = `type=A&name=${encodeURIComponent(record)}&per_page=${PAGE}`;
      const { result } = await call('GET', `${await records()}?${query}`);
      if (!result) throw new Error('cloudflare: list A не удался');
      return result.map(({ id, content }) => ({ id: asText(id), ip: asText(content) }));
    },
    async createA(ip) {
      // Clients need the node's real address, so the provider's proxy is switched off.
      const fields = { type: 'A', name: record, content: ip, ttl: 60, proxied: false };
      return (await call('POST', await records(), fields)).done;
    },
    deleteA: async (id) => (await call('DELETE', `${await records()}/${encodeURIComponent(id)}`)).done,
  };
}

export interface Reconciled {
  readonly added: readonly string[];
  readonly removed: readonly string[];
  /** The addresses to which the domain leads after the change. */
  readonly records: readonly string[];
}

/** Whether a change of a record has succeeded. One that fails is tried again at the next pass. */
const succeeds = (change: Promise<boolean>): Promise<boolean> => change.catch(() => false);

/**
 * Adds and removes records until the name leads to the desired addresses. Only addresses of the cluster are removed,
 * and never the last record.
 */
export async function reconcileA(
  dns: DnsProvider,
  {
    desired,
    ours,
    log,
  }: { desired: readonly string[]; ours: readonly string[]; log: (line: string) => void },
): Promise<Reconciled> {
  const current = await dns.listA();
  const held = new Set(current.map(({ ip }) => ip));
  const added: string[] = [];
  for (const ip of desired) if (!held.has(ip) && (await succeeds(dns.createA(ip)))) added.push(ip);

  const removed: string[] = [];
  let count = current.length + added.length;
  for (const { id, ip } of current) {
    if (!ours.includes(ip) || desired.includes(ip)) continue;
    if (count <= 1) break;
    if (!(await succeeds(dns.deleteA(id)))) continue;
    removed.push(ip);
    count--;
  }

  const records = [...new Set([...held, ...added])].filter((ip) => !removed.includes(ip));
  if (added.length + removed.length > 0) log(`[cluster-dns] A→ есть:[${records}] +[${added}] -[${removed}]`);
  return { added, removed, records };
}
