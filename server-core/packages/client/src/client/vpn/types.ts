/** The network's VPN: the wallet service finds relays and exits, and the host app makes the tunnel. */
import type { Fields } from '@tarvesk/wire';

export interface VpnMembers {
  /** Exit countries with their rating; a failure gives none. */
  vpnCountries(): Promise<unknown[]>;
  vpnRelayCountries(): Promise<unknown[]>;
  /** `fallback`: an exit elsewhere will do when the country has none. */
  vpnConnect(
    country: string,
    options?: { fallback?: boolean; relayCountry?: string; lang?: string },
  ): Promise<Fields>;
  vpnRate(stars: number, country?: string): Promise<Fields>;
  /** Switches whether the user's traffic leaves the VPN through a home address. */
  vpnResMode(on: boolean): Promise<Fields>;
  /** The host app's own VPN service signs orders with these. The seed is a private key: keep it protected, never log it. */
  vpnCreds(): { bankUrl: string; userId: string; tovelSeed: string };

  /** Never throws. In the reply, `disabled` tells the exit to stop serving. */
  vpnExitAnnounce(body: Fields): Promise<Fields>;
  vpnExitUsage(exitId: unknown, items: readonly { userId: string; bytes: number }[]): Promise<Fields>;
  /** Measures the line of this device's exit, in Mbit/s. */
  vpnExitSpeedTest(mb?: number): Promise<{ down: number; up: number }>;

  vpncPairInfo(code: unknown): Promise<Fields>;
  /** `pick`: the digits that the user has compared with the computer's screen. */
  vpncPairApprove(code: unknown, pick: unknown, reject?: boolean): Promise<Fields>;
  vpncDevices(): Promise<Fields>;
  vpncDeviceStats(id: unknown, days?: number): Promise<Fields>;
  vpncRevoke(id: unknown): Promise<Fields>;

  vpnMyNodes(): Promise<Fields>;
  vpnNodeCmd(nodeId: unknown, cmd: unknown): Promise<Fields>;
}
