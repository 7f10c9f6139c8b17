/** Addresses of the network's own services that a server uses when its operator names none. */
export interface NetworkDefaults {
  inviteSite: string;
  /** Settings that still name this site are read as naming the current one. */
  formerInviteSite: string;
  oauthProviderDomain: string;
  registryUrl: string;
  /** Scheme, host and port, without a slash at the end. */
  walletOrigin: string;
  deaddropSeeds: readonly string[];
}

/** Empty means that there is no such service: a server then neither reports nor publishes anywhere by itself. */
export const NETWORK_DEFAULTS: NetworkDefaults = {
  inviteSite: '',
  formerInviteSite: '',
  oauthProviderDomain: '',
  registryUrl: '',
  walletOrigin: '',
  deaddropSeeds: [],
};
