/** Keeps the domain's DNS addresses to nodes that are alive. One node does this for the whole cluster. */
import { isIPv4 } from 'node:net';
import { errorMessage } from '@tarvesk/basics';
import type { HttpClient } from '@tarvesk/platform';
import type { ClusterDnsConfig } from '../config/index.ts';
import { type DnsProvider, makeCloudflareDns, type Reconciled, reconcileA } from './dns.ts';

const CLOUDFLARE = 'cloudflare';

interface FailoverNeeds {
  readonly dns: ClusterDnsConfig;
  readonly domain: string;
  readonly ids: readonly string[];
  readonly http: HttpClient;
  readonly now: () => number;
  readonly log: (line: string) => void;
}

export function createFailover({ dns, domain, ids, http, now, log }: FailoverNeeds) {
  const { enabled, provider: name, token, zone, api, downSeconds } = dns;
  const record = (dns.record || domain).trim().toLowerCase();
  const provider: DnsProvider | null =
    enabled && token && zone && name === CLOUDFLARE
      ? makeCloudflareDns({ http, api, token, zone, record })
      : null;

  let last: Reconciled = { added: [], removed: [], records: [] };
  let lastAt = 0;
  let error = '';

  return {
    configured: provider !== null,

    /** `downMs` tells how long a node has been silent. It is 0 for a node that answers, or was not asked yet. */
    async reconcile(downMs: (id: string) => number): Promise<void> {
      if (!provider) return;
      // A node may be listed by a host name or by an IPv6 address. An A record can hold neither.
      const ours = ids.filter((id) => isIPv4(id));
      const desired = ours.filter((id) => downMs(id) < downSeconds * 1000);
      try {
        last = await reconcileA(provider, { desired, ours, log });
        error = '';
      } catch (failure) {
        error = errorMessage(failure);
      }
      lastAt = now();
    },

    /** Whether the domain leads to this node. Null while the records are not known. */
    holds: (id: string): boolean | null => (last.records.length > 0 ? last.records.includes(id) : null),

    status: (manager: string) => ({
      enabled,
      configured: provider !== null,
      provider: name,
      record,
      zoneSet: Boolean(zone),
      tokenSet: Boolean(token),
      downSeconds,
      managedBy: provider ? manager : '',
      lastSyncSec: lastAt ? Math.floor((now() - lastAt) / 1000) : null,
      records: last.records,
      lastAdded: last.added,
      lastRemoved: last.removed,
      error,
    }),
  };
}
