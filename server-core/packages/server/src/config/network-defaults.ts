/** The network's own services, which a server uses when its operator names no others. */
export interface NetworkDefaults {
  inviteSite: string;
  /** A former address of the invite site. Settings that still name it are read as naming the present one. */
  formerInviteSite: string;
  oauthProviderDomain: string;
  registryUrl: string;
  /** Scheme, host and port, without a slash at the end. */
  walletOrigin: string;
  deaddropSeeds: readonly string[];
}

/**
 * Empty addresses mean that there is no such service. The server then neither reports nor publishes anything by
 * itself.
 */
export const NETWORK_DEFAULTS: NetworkDefaults = {
  inviteSite: '',
  formerInviteSite: '',
  oauthProviderDomain: '',
  registryUrl: '',
  walletOrigin: '',
  deaddropSeeds: [],
};
