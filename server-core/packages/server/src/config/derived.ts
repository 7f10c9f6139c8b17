/** Settings that follow from several keys, or from a built-in address of the network. */
import { withoutSlash } from '@tarvesk/basics';
import type { NetworkDefaults } from './network-defaults.ts';
import { blankList, clearableText, commaList, filled, type Sources, text } from './sources.ts';

export function derivedConfig(sources: Sources, network: NetworkDefaults) {
  const admins = adminNames(sources);
  return {
    admins,
    admin: admins[0],
    /** The domains that the server serves besides its first one. */
    domains: servedDomains(sources),
    inviteBase: inviteBase(sources, network),
    oauthProvider: isOauthProvider(sources),
    oauthProviderDomain: text('TARVESK_OAUTH_PROVIDER_DOMAIN', network.oauthProviderDomain)(
      sources,
      'oauthProviderDomain',
    ),
    /** The address of the group registry. Without one, groups are neither published nor searched for. */
    registryUrl: withoutSlash(clearableText('TARVESK_REGISTRY', network.registryUrl)(sources, 'registryUrl')),
    /** Where statistics are sent. Nowhere, if it is empty or "off". */
    statsUrl: walletUrl(sources, network, 'TARVESK_STATS_URL', 'statsUrl', '/api/stats/report'),
    /** Where the drive's tariff is published. If it is empty or "off", the tariff of these settings stays. */
    bankEconUrl: walletUrl(sources, network, 'TARVESK_BANK_ECON_URL', 'bankEconUrl', '/api/drive/econ'),
  };
}

function adminNames({ env, file }: Sources): string[] {
  return [...new Set(commaList(env.TARVESK_ADMIN || file.admins || file.admin))];
}

function servedDomains(sources: Sources): string[] | undefined {
  const domains = blankList(filled(sources, 'TARVESK_DOMAINS', 'domains')).map((name) => name.toLowerCase());
  return domains.length > 0 ? domains : undefined;
}

function inviteBase(sources: Sources, { inviteSite, formerInviteSite }: NetworkDefaults): string {
  const base = text('TARVESK_INVITE_BASE', inviteSite)(sources, 'inviteBase');
  const isFormer = formerInviteSite !== '' && withoutSlash(base) === formerInviteSite;
  return isFormer ? inviteSite : base;
}

/**
 * Whether this server signs users in to websites for the whole network. If the settings file says `true`, the
 * environment can't switch it off.
 */
function isOauthProvider({ env, file }: Sources): boolean {
  return file.oauthProvider === true || String(env.TARVESK_OAUTH_PROVIDER ?? file.oauthProvider) === 'true';
}

/**
 * The address of one function of the wallet service. If the operator sets the address for rewards, all functions move
 * to its server, but for those with an address of their own in the settings.
 */
function walletUrl(
  sources: Sources,
  { walletOrigin }: NetworkDefaults,
  variable: string,
  key: string,
  path: string,
): string {
  const explicit = filled(sources, variable, key);
  if (explicit) return String(explicit);
  const rewardsUrl = String(filled(sources, 'DD_REWARDS_URL', 'deaddropRewardsUrl') ?? '');
  const origin = /^https?:\/\/[^/?#]+/i.exec(rewardsUrl)?.[0] ?? walletOrigin;
  return origin && origin + path;
}
