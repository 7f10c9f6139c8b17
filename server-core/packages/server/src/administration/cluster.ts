/** Shows and changes the cluster's settings. Changes take effect at the server's next start. */
import { errorMessage } from '@tarvesk/basics';
import { type Fields, isFields } from '@tarvesk/wire';
import { blankList, type ClusterConfig, type ClusterDnsConfig } from '../config/index.ts';
import type { AdministrationNeeds } from './needs.ts';

/**
 * Reads a whole number from an administrator's form. Anything else gives `otherwise`, and the number is kept between
 * `min` and `max`.
 */
const wholeWithin = (value: unknown, otherwise: number, min: number, max: number): number =>
  Math.min(max, Math.max(min, Math.trunc(Number(value)) || otherwise));

const CLOUDFLARE = 'cloudflare';

/** Reads the texts in a form. `rules` has a function for each field, which cleans its text. */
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
    // The form never shows the token. So an empty field means that nobody has changed it.
    ...(typeof token === 'string' && token.trim() && { token: token.trim() }),
    ...(token === null && { token: '' }),
  };
}

/** The DNS settings as administrators see them. They only learn whether there is a token. */
const dnsView = ({ token, api: _api, ...dns }: ClusterDnsConfig) => ({ ...dns, tokenSet: Boolean(token) });

export function createClusterSettings({ cfg, rules, settings, resolve4 }: AdministrationNeeds) {
  /** The settings with which the server has started. */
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
          // Saved DNS settings replace those of the configuration as a whole. So the first change starts from the
          // configured ones.
          ...(isFields(dns) && { dns: changedDns(before.dns ?? inForce.dns, dns) }),
        };
        draft.cluster = saved;
      });
      return { ...saved, ...(saved.dns && { dns: dnsView(saved.dns) }) };
    },

    view: () => ({ ...inForce, dns: dnsView(inForce.dns) }),

    /** The IPv4 addresses to which the domain leads now. An administrator can fill the list of nodes with them. */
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
