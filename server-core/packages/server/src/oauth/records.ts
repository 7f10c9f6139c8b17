/** What signing in keeps in the database: a typed table for each kind of record. */
import type { Fields } from '@tarvesk/wire';
import type { OAuthNeeds } from './needs.ts';
import type { SiteCard } from './site-card.ts';

/** A website that signs users in here. */
export interface Site {
  name: string;
  domain: string;
  redirects: string[];
  /** A data URI. */
  logo: string | null;
  public: boolean;
  /** A site under test has a return address on its developer's machine. */
  test: boolean;
  /** Null for a site that cannot keep a secret. */
  secretHash: string | null;
  createdAt: number;
  logins: number;
  lastLoginAt?: number;
  blocked?: boolean;
  blockedBy?: string | null;
  blockedAt?: number | null;
  alg?: string;
}

/** What the user shows the site beside the address. */
export interface PassedProfile {
  name: string | null;
  /** A data URI. */
  picture: string | null;
}

/** What a site asks for when it sends a visitor to sign in. Both the login and the site's code keep it. */
interface Asked {
  client_id: string;
  redirect_uri: string;
  scope: string;
  nonce: string | null;
  /** The challenge and its method. Only the site that asked knows the verifier. */
  cc: string | null;
  ccm: string | null;
}

/** One visit to the login page. */
export interface LoginRequest extends Asked {
  state: string | null;
  status: 'new' | 'sent' | 'approved' | 'done' | 'denied' | 'failed' | 'expired';
  expiresAt: number;
  qrNonce: string;
  /**
   * A secret of the login page. Without it somebody who has photographed the QR code could fetch the visitor's code. Empty
   * where a challenge protects that.
   */
  pageKey: string;
  user?: string;
  /** The number that the page shows, and the three that the user's devices offer. */
  num?: number;
  options?: number[];
  viaQr?: boolean;
  reason?: string;
  profile?: PassedProfile | null;
  assertion?: string | null;
  remember?: boolean;
  code?: string;
}

export interface Code extends Asked {
  user: string;
  profile: PassedProfile | null;
  /** The home server's signed statement that its user agreed. */
  assertion: string | null;
  exp: number;
  authTime: number;
}

export interface RefreshToken {
  client_id: string;
  scope: string;
  profile: PassedProfile | null;
}

export interface AccessToken extends RefreshToken {
  user: string;
  exp: number;
}

/** What a user has given a site. */
export interface Grant {
  client_id: string;
  scopes: string[];
  profile: boolean;
  /** The picture that the site got last. It is kept here, and not in each refresh token. */
  picture?: string | null;
  firstAt: number;
  lastAt: number;
  count: number;
}

/** A login request that waits for the answer of a user of this server. */
export interface Pending {
  reqId: string;
  provider: string;
  client: SiteCard;
  scopes: string[];
  options: number[];
  expiresAt: number;
  qr: boolean;
}

export type Kept<T> = T & { readonly _owner: string | null; readonly _at: number };

export interface Table<T> {
  get(id: string): Kept<T> | null;
  put(id: string, record: T, owner?: string | null): void;
  /** Changes fields of a record. Its owner stays. */
  change(id: string, record: Kept<T>, changes: Partial<T>): Kept<T>;
  /** True when there was such a record. */
  remove(id: string): boolean;
  /** The records of one owner, or of all. The last written comes first. */
  list(owner?: string): (Kept<T> & { readonly id: string })[];
}

export function createTables(store: OAuthNeeds['store']) {
  /** Only this file writes records of these kinds, so they are read without a check. */
  function table<T extends object>(kind: string): Table<T> {
    const put: Table<T>['put'] = (id, record, owner = null) => {
      const { id: _id, _owner, _at, ...data } = record as Fields;
      store.oauthPut(kind, id, data, owner);
    };
    return {
      put,
      get: (id) => store.oauthGet(kind, id) as Kept<T> | null,
      change(id, record, changes) {
        const changed = { ...record, ...changes };
        put(id, changed, record._owner);
        return changed;
      },
      remove: (id) => store.oauthDel(kind, id) > 0,
      list: (owner) => store.oauthList(kind, owner) as (Kept<T> & { id: string })[],
    };
  }

  return {
    sites: table<Site>('client'),
    requests: table<LoginRequest>('req'),
    codes: table<Code>('code'),
    accessTokens: table<AccessToken>('atok'),
    refreshTokens: table<RefreshToken>('rtok'),
    grants: table<Grant>('grant'),
    pending: table<Pending>('pend'),
  };
}

export type Tables = ReturnType<typeof createTables>;

export const wordsOf = (text: string): string[] => text.split(/\s+/).filter(Boolean);
