/** What signing in to websites uses of the homeserver. */
import type { Config } from '../config/index.ts';
import type { Services } from '../services.ts';
import type { NotifyLogin } from './notify-login.ts';
import type { LoginPaces } from './paces.ts';
import type { Tables } from './records.ts';

export interface OAuthNeeds {
  readonly cfg: Pick<Config, 'oauthProvider' | 'oauthIssuer' | 'oauthProviderDomain'>;
  readonly rules: Pick<Services['rules'], 'domain' | 'isLocal' | 'isUserOf' | 'domainOf'>;
  readonly store: Services['store'];
  readonly federation: Pick<Services['federation'], 'signFed' | 'federationAsk'>;
  readonly delivery: Pick<Services['delivery'], 'recipientGone'>;
  readonly intake: Pick<Services['intake'], 'records'>;
  readonly live: Pick<Services['live'], 'notifyEvent'>;
  /** Where the provider keeps its signing keys. */
  readonly keyFile: string;
  readonly now: () => number;
  readonly log: (line: string) => void;
}

export interface ProviderNames {
  /** Whether this server is the network's sign-in provider. */
  readonly isProvider: boolean;
  readonly providerDomain: string;
  /** The address by which websites know the provider. Empty where none is set. */
  readonly issuer: string;
}

/** What the parts of signing in use. Each takes what it needs. */
export interface OAuthParts extends OAuthNeeds, ProviderNames {
  readonly tables: Tables;
  readonly paces: LoginPaces;
  readonly notifyLogin: NotifyLogin;
}

export function providerNames({ cfg, rules }: Pick<OAuthNeeds, 'cfg' | 'rules'>): ProviderNames {
  const isProvider = cfg.oauthProvider;
  const providerDomain = (isProvider ? rules.domain : cfg.oauthProviderDomain).toLowerCase();
  const issuer = (cfg.oauthIssuer || (providerDomain && `https://${providerDomain}`)).replace(/\/+$/, '');
  return { isProvider, providerDomain, issuer };
}
