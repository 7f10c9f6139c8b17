/** Orders a VPN connection and rates it. */
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { type Fields, listOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import { asSent, bankOperations } from '../wallet/operations.ts';
import type { VpnMembers } from './types.ts';

const upper = (country: unknown): string => asSent(country).toUpperCase();

export function vpnConnection(c: Client) {
  const { order, read } = bankOperations(c);
  const countries = (reply: Promise<Fields>, isGood: (reply: Fields) => boolean): Promise<unknown[]> =>
    reply.then(
      (answer) => (isGood(answer) ? listOf(answer.countries) : []),
      () => [],
    );

  return {
    vpnCountries: () => countries(read('/api/vpn/countries', { userId: asSent(c.userId) }), () => true),
    vpnRelayCountries: () => countries(read('/api/vpn/relay-countries'), ({ ok }) => ok === true),

    vpnConnect: (country, { fallback, relayCountry, lang } = {}) =>
      order('/api/vpn/connect', {
        country: upper(country),
        ...(fallback && { fallback: true }),
        ...(relayCountry && { relayCountry: upper(relayCountry) }),
        ...(lang && { lang: lang.slice(0, 2) }),
      }),

    vpnRate: (stars, country) =>
      order('/api/vpn/rate', {
        stars: Math.trunc(Number(stars)),
        ...(country && { country: upper(country) }),
      }),
    vpnResMode: (on) => order('/api/vpn/res/mode', { on: Boolean(on) }),
    vpnCreds: () => ({
      bankUrl: c.bankBase,
      userId: c.userId,
      tovelSeed: bytesToHex(c.bank.key().priv),
    }),
  } satisfies Partial<VpnMembers>;
}
