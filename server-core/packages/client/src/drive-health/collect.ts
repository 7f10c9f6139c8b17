/** Asks the nodes of the distributed drive how they are. For a silent node its last answer stands, marked as stale. */
import { maskAddr } from '@tarvesk/network';
import { type Fields, isFields } from '@tarvesk/wire';
import { readJson } from '../client/net/body.ts';
import { timeoutSignal } from '../util/timeout-signal.ts';

export interface NodeHealthRecord {
  /** The address that was asked. Homeservers don't show it to their users. */
  readonly url?: string;
  readonly addr: string;
  readonly up: boolean;
  /** The node's answer, or its last one while the node is silent. */
  readonly data: Fields | null;
  /** Empty after an answer. Else "old" (no health page in this version), "http …", "bad", "timeout" or "down". */
  readonly err: string;
  readonly at: number;
  /** When the node answered last, ms; 0: never. */
  readonly lastOk: number;
  readonly firstSeen: number;
  readonly stale?: true;
}

export interface CollectOptions {
  readonly fetchImpl?: (url: string, options?: RequestInit) => Promise<Response>;
  readonly timeoutMs?: number;
  /** The result of the last call. It has the last answers of nodes that are silent now. */
  readonly prev?: ReadonlyMap<string, NodeHealthRecord>;
}

/** The longest answer that is read. A node lists all its drives in it. */
const MAX_DOCUMENT = 4 * 1024 * 1024;

/** The web address of a node. Storage programs name the address of its WebSocket instead. */
const baseOf = (address: unknown): string =>
  String(address ?? '')
    .trim()
    .replace(/^ws(s?):\/\//i, 'http$1://')
    .replace(/\/drive\/v1\/*$/, '')
    .replace(/\/+$/, '');

function failureOf(error: unknown): 'timeout' | 'down' {
  const { name, code } = Object(error) as { name?: unknown; code?: unknown };
  return [name, code].some((word) => /timeout|abort/i.test(String(word))) ? 'timeout' : 'down';
}

type Answer = Pick<NodeHealthRecord, 'data' | 'err'>;

async function ask(base: string, { fetchImpl = fetch, timeoutMs = 6000 }: CollectOptions): Promise<Answer> {
  const refused = (err: string): Answer => ({ data: null, err });
  try {
    const response = await fetchImpl(`${base}/drive/health`, { signal: timeoutSignal(timeoutMs) });
    if (!response.ok) {
      response.body?.cancel().catch(() => {});
      return refused(response.status === 404 ? 'old' : `http ${response.status}`);
    }
    const data = await readJson(response, timeoutMs, MAX_DOCUMENT);
    return data.ok === true && isFields(data.chunks) ? { data, err: '' } : refused('bad');
  } catch (error) {
    return refused(failureOf(error));
  }
}

export async function collectDriveHealth(
  bases: readonly unknown[],
  options: CollectOptions = {},
): Promise<Map<string, NodeHealthRecord>> {
  const records = new Map<string, NodeHealthRecord>();
  const poll = async (url: string): Promise<void> => {
    const before = options.prev?.get(url);
    const { data, err } = await ask(url, options);
    const at = Date.now();
    const last = data ? null : (before?.data ?? null);
    records.set(url, {
      url,
      addr: maskAddr(url),
      up: data !== null,
      data: data ?? last,
      err,
      at,
      lastOk: data ? at : (last && before && (before.lastOk || before.at)) || 0,
      firstSeen: before?.firstSeen ?? at,
      ...(last && { stale: true as const }),
    });
  };
  await Promise.all([...new Set(bases.map(baseOf))].filter(Boolean).map(poll));
  return records;
}
