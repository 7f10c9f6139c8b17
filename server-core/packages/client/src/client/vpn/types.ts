/** The network's VPN: the wallet service finds relays and exits, and the host app makes the tunnel. */
import type { Fields } from '@tarvesk/wire';

export interface VpnMembers {
  /** Lists the countries of exits with their rating. The list is empty after a failure. */
  vpnCountries(): Promise<unknown[]>;
  vpnRelayCountries(): Promise<unknown[]>;
  /** Orders a connection with an exit in `country`. `fallback`: an exit elsewhere will do when the country has none. */
  vpnConnect(
    country: string,
    options?: { fallback?: boolean; relayCountry?: string; lang?: string },
  ): Promise<Fields>;
  vpnRate(stars: number, country?: string): Promise<Fields>;
  /** Switches whether the user's traffic leaves the VPN through the address of a private home. */
  vpnResMode(on: boolean): Promise<Fields>;
  /** What the host app's VPN service signs orders with. The seed is a private key: protect it, never log it. */
  vpnCreds(): { bankUrl: string; userId: string; tovelSeed: string };

  /** Announces this device as an exit. Never throws. `disabled` in the reply tells the exit to stop serving. */
  vpnExitAnnounce(body: Fields): Promise<Fields>;
  vpnExitUsage(exitId: unknown, items: readonly { userId: string; bytes: number }[]): Promise<Fields>;
  /** Measures the line of this device's exit, in Mbit/s. */
  vpnExitSpeedTest(mb?: number): Promise<{ down: number; up: number }>;

  vpncPairInfo(code: unknown): Promise<Fields>;
  /** Pairs a computer with the account. `pick` are the digits that the user has compared with the computer's screen. */
  vpncPairApprove(code: unknown, pick: unknown, reject?: boolean): Promise<Fields>;
  vpncDevices(): Promise<Fields>;
  vpncDeviceStats(id: unknown, days?: number): Promise<Fields>;
  vpncRevoke(id: unknown): Promise<Fields>;

  vpnMyNodes(): Promise<Fields>;
  vpnNodeCmd(nodeId: unknown, cmd: unknown): Promise<Fields>;
}
