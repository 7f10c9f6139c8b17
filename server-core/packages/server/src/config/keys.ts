/** The settings that follow one rule each: a key of the file, an environment variable, a default. */
import { GIB } from '@tarvesk/basics';
import { HOMESERVER_PORTS, isFields, listOf, parseJson } from '@tarvesk/wire';
import { isValidRetention } from '../retention.ts';
import {
  commaList,
  filled,
  flag,
  joinedText,
  json,
  number,
  numberOrZero,
  optionalText,
  ports,
  portsOrNone,
  positive,
  type Rule,
  text,
} from './sources.ts';

/** The maintainer's signed list of the first dead-drop nodes, and the ways to fetch a newer one. */
export interface DeaddropBootstrap {
  maintainerPub?: string;
  doh?: { name: string; url: string }[];
  https?: { url: string; host: string }[];
  baked?: unknown;
}

export type PartnerKeys = Record<string, { ed: string; x: string }>;

/** The ports that a homeserver tries to open. On most machines some are taken, or need more rights. */
export const USUAL_PORTS = [8801, ...HOMESERVER_PORTS.filter((port) => port !== 8801)];

const recordOf = <T>(value: unknown): Record<string, T> =>
  isFields(value) ? (value as Record<string, T>) : {};
const filledList = <T>(value: unknown): T[] | undefined =>
  Array.isArray(value) && value.length > 0 ? value : undefined;

const trustedProxies: Rule<string[]> = (sources, key) =>
  commaList(filled(sources, 'TARVESK_TRUSTED_PROXIES', key));

const storagePaths: Rule<string[] | undefined> = ({ env, file }, key) =>
  filledList(commaList(env.TARVESK_STORAGE_PATHS)) ?? filledList(commaList(file[key]));

const relayUrls: Rule<unknown[] | undefined> = ({ env, file }, key) =>
  [parseJson(env.TARVESK_RELAY_URLS ?? ''), file[key]].find(Array.isArray);

/**
 * Reads a setting with one address for each domain. Clients get these addresses and expect texts, so each value becomes
 * one.
 */
const addresses = (value: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(recordOf(value)).flatMap(([name, address]) => (address ? [[name, String(address)]] : [])),
  );

/** A whole number of tovels, the network's money. With a fraction every sign-up would fail. */
const tovels =
  (variable: string): Rule<number> =>
  (sources, key) =>
    Math.min(Number.MAX_SAFE_INTEGER, Math.floor(numberOrZero(variable, 0)(sources, key)));

/**
 * Reads a period, such as the time after which messages are deleted. An unknown name means "forever": a typing error
 * must not delete messages.
 */
const period =
  (variable: string, fallback: string): Rule<string> =>
  (sources, key) => {
    const name = text(variable, fallback)(sources, key);
    return isValidRetention(name) ? name : 'forever';
  };

/** Reads a time in days. A negative number means the default, or accounts would be deleted at once. */
const days =
  (variable: string, fallback: number): Rule<number> =>
  (sources, key) =>
    Math.max(0, number(variable, 0)(sources, key)) || fallback;

export const KEYS = {
  domain: text('TARVESK_DOMAIN', 'localhost'),
  port: number('TARVESK_PORT', 8801),
  ports: ports('TARVESK_PORTS', USUAL_PORTS),
  tlsCert: optionalText('TARVESK_TLS_CERT'),
  tlsKey: optionalText('TARVESK_TLS_KEY'),
  tlsPorts: portsOrNone('TARVESK_TLS_PORTS', [443, 993, 995, 465]),
  storePath: optionalText('TARVESK_STORE'),
  resolver: json('TARVESK_RESOLVER', addresses),
  trustedProxies,
  /** The header in which the trusted proxies give the caller's address. */
  clientIpHeader: text('TARVESK_CLIENT_IP_HEADER'),

  registrationEnabled: flag('TARVESK_REGISTRATION', true),
  registrationInviteCode: optionalText('TARVESK_INVITE_CODE'),
  welcomeTovels: tovels('TARVESK_WELCOME_TOVELS'),
  accountDeleteGraceDays: days('TARVESK_DELETE_GRACE_DAYS', 7),

  relayUrl: optionalText('TARVESK_RELAY'),
  relayUrls,

  historyRetention: period('TARVESK_RETENTION', 'forever'),
  storagePaths,
  storageMaxBytes: numberOrZero('TARVESK_STORAGE_MAX', 5 * GIB),
  federationRetention: period('TARVESK_FED_RETENTION', '3d'),

  oauthIssuer: text('TARVESK_OAUTH_ISSUER'),

  deaddropNodes: joinedText('DD_NODES'),
  deaddropRF: positive('DD_RF', 4),
  deaddropPollMs: positive('DD_POLL_MS', 15_000),
  deaddropKeys: json('DD_KEYS', (value): PartnerKeys => recordOf(value)),
  deaddropBootstrap: json('DD_BOOTSTRAP', (value): DeaddropBootstrap | undefined =>
    isFields(value) ? value : undefined,
  ),
  deaddropBridges: json('DD_BRIDGES', listOf),
  deaddropPowBits: number('DD_POW_BITS', 0),
  deaddropRewardsUrl: text('DD_REWARDS_URL'),
  deaddropRewardsToken: text('DD_REWARDS_TOKEN'),
  deaddropRewardsMs: positive('DD_REWARDS_MS', 300_000),

  driveFreeQuotaGb: positive('DD_FREE_GB', 3),
  driveGraceDays: positive('DD_GRACE_DAYS', 14),
  driveMediaHoldDays: positive('DD_MEDIA_HOLD_DAYS', 3),
  bankEconMs: positive('TARVESK_BANK_ECON_MS', 300_000),
  driveEdges: joinedText('DD_DRIVE_EDGES'),

  statsMinMs: positive('TARVESK_STATS_MIN_MS', 180_000),
  statsMaxMs: positive('TARVESK_STATS_MAX_MS', 300_000),

  botapiEnabled: flag('TARVESK_BOTAPI', true),
  botapiPort: number('TARVESK_BOTAPI_PORT', 8840),
  botapiHost: text('TARVESK_BOTAPI_HOST', '127.0.0.1'),
  botapiAdminToken: optionalText('TARVESK_BOTAPI_TOKEN'),
  botapiDocsUrl: optionalText('BOTAPI_DOCS_URL'),

  autoupdate: flag('TARVESK_AUTOUPDATE', true),
  updateFeeds: json('TARVESK_UPDATE_FEEDS', filledList<string>),
  updateRestartWaitMaxMin: number('TARVESK_UPDATE_WAIT_MIN', 360),
} satisfies Record<string, Rule<unknown>>;

export type KeyedConfig = { [Key in keyof typeof KEYS]: ReturnType<(typeof KEYS)[Key]> };
