/** The cluster's settings as administrators change them. They hold from the next start on. */
import { errorMessage } from '@tarvesk/basics';
import { type Fields, isFields } from '@tarvesk/wire';
import { blankList, type ClusterConfig, type ClusterDnsConfig } from '../config/index.ts';
import type { AdministrationNeeds } from './needs.ts';

/** A whole number of an administrator's form: what can't be read gives `otherwise`, and the rest is held in bounds. */
const wholeWithin = (value: unknown, otherwise: number, min: number, max: number): number =>
  Math.min(max, Math.max(min, Math.trunc(Number(value)) || otherwise));

const CLOUDFLARE = 'cloudflare';

/** The fields of `given` that are texts, each as `read` gives it. */
function texts<Name extends string>(
  given: Fields,
  rules: Record<Name, (text: string) => string>,
): { [Key in Name]?: string } {
  const read = Object.entries<(text: string) => string>(rules).flatMap(([name, rule]) => {
    const value = given[name];
    return typeof value === 'string' ? [[name, rule(value.trim())]] : [];
  });
  return Object.fromEntries(read);
}
const same = (text: string): string => text;
const lower = (text: string): string => text.toLowerCase();

function changedDns(before: ClusterDnsConfig, given: Fields): ClusterDnsConfig {
  const { enabled, token, downSeconds } = given;
  return {
    ...before,
    ...texts(given, { provider: (text) => text || CLOUDFLARE, zone: same, record: lower }),
    ...(typeof enabled === 'boolean' && { enabled }),
    ...(downSeconds !== undefined && { downSeconds: wholeWithin(downSeconds, 300, 30, 3600) }),
    // The form shows the token to nobody, so an empty one means that it was not touched.
    ...(typeof token === 'string' && token.trim() && { token: token.trim() }),
    ...(token === null && { token: '' }),
  };
}

/** As administrators see it: of the token only whether there is one. */
const dnsView = ({ token, api: _api, ...dns }: ClusterDnsConfig) => ({ ...dns, tokenSet: Boolean(token) });

export function createClusterSettings({ cfg, rules, settings, resolve4 }: AdministrationNeeds) {
  /** The server goes on with what it started with. */
  const inForce = cfg.cluster;

  return {
    save(given: Fields) {
      const { enabled, nodes = given.peers, port, rf, dns } = given;
      let saved: Partial<ClusterConfig> = {};
      settings.change((draft) => {
        const before = isFields(draft.cluster) ? draft.cluster : {};
        saved = {
          ...before,
          ...texts(given, { domain: lower, selfIp: same, nodeId: same, region: same }),
          ...(typeof enabled === 'boolean' && { enabled }),
          ...(nodes !== undefined && { nodes: blankList(nodes) }),
          ...(port !== undefined && { port: wholeWithin(port, 443, 1, 65_535) }),
          ...(rf !== undefined && { rf: wholeWithin(rf, 2, 1, 7) }),
          // What is saved replaces the configured part whole, so the first change starts from that.
          ...(isFields(dns) && { dns: changedDns(before.dns ?? inForce.dns, dns) }),
        };
        draft.cluster = saved;
      });
      return { ...saved, ...(saved.dns && { dns: dnsView(saved.dns) }) };
    },

    view: () => ({ ...inForce, dns: dnsView(inForce.dns) }),

    /** The addresses that the domain has now, to fill the list of nodes from. */
    async dnsPeers() {
      const domain = (inForce.domain || rules.domain).trim().toLowerCase();
      try {
        return { domain, ips: [...new Set(await resolve4(domain))] };
      } catch (error) {
        return { domain, ips: [], error: errorMessage(error) };
      }
    },
  };
}
