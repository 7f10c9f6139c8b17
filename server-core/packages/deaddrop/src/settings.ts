/** The node's settings: what an embedding program gives, else the environment, else a default. */
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { GIB, HOUR_MS, withoutSlash } from '@tarvesk/basics';
import { BUILD_SETTINGS } from '@tarvesk/network/releases';
import type { ListRate } from './http/record-routes.ts';
import { STORE_LIMITS, type StoreLimits } from './store/store.ts';

/** The options of a node. An empty text and a limit of 0 count as not given. */
export interface NodeOptions extends Partial<Omit<StoreLimits, 'maxEntries'>> {
  dataDir?: string;
  port?: number;
  host?: string;
  /** The node's address as others see it. */
  publicUrl?: string;
  /** Addresses of other nodes, separated by commas. */
  seeds?: string;
  /** A label for nodes that are likely to fail together. */
  group?: string;
  /** True keeps the node out of all public lists. Its operator gives its address to homeservers himself. */
  private?: boolean;
  listPageMax?: number;
  listRate?: ListRate;
  powBits?: number;
  statusKey?: string;
  /** Runs the hub of the distributed drive. */
  drive?: boolean;
  stealthPsk?: string;
  stealthPort?: number;
  sweepMs?: number;
  gossipMs?: number;
  gossip?: boolean;
  /** How long another node counts after its last announcement. */
  nodeAgeMs?: number;
  rf?: number;
  healMs?: number;
  heal?: boolean;
}

type Env = Readonly<Record<string, string | undefined>>;

const LONGEST_PERIOD_MS = 2 ** 31 - 1;

const isOn = (text: string | undefined): boolean => text === '1' || text === 'true';
const isOff = (text: string | undefined): boolean => text === '0' || text === 'false';

const NUMBERS = [
  ...[
    'DD_PORT',
    'DD_STEALTH_PORT',
    'DD_MAX_BYTES',
    'DD_MAILBOX_BYTES',
    'DD_BLOB_BYTES',
    'DD_POW_BITS',
    'DD_RF',
  ],
  ...['DD_LIST_MAX', 'DD_DRIVE_PORT', 'DD_DRIVE_LOCAL_GB', 'DD_DRIVE_RF', 'DD_DRIVE_GRACE_MIN'],
  ...['DD_HEAL_MBPS', 'DD_HEAL_PAR', 'DD_HEAL_PER_DRIVE', 'DD_HEAL_MEM_MB'],
];
const SWITCHES = ['DD_PRIVATE', 'DD_DRIVE', 'DD_BOOT'];

/**
 * Warnings about values that can't be read. A typing error in DD_PRIVATE, for example, would put a hidden node into
 * public lists.
 */
export function unreadSettings(env: Env): string[] {
  const named = (names: readonly string[], needed: string, fits: (text: string) => boolean) =>
    names
      .filter((name) => env[name] && !fits(env[name]))
      .map((name) => `${name}: ${needed}, а стоит «${env[name]}»`);
  return [
    ...named(NUMBERS, 'нужно число', (text) => Number.isFinite(Number(text))),
    ...named(SWITCHES, 'нужно 1 или 0', (text) => isOn(text) || isOff(text)),
    ...named(['DD_AUTOUPDATE'], 'нужно 1 или 0', (text) => ['0', '1'].includes(text)),
  ];
}

export function readSettings(options: NodeOptions = {}, env: Env = process.env) {
  const text = (option: string | undefined, name: string, otherwise = ''): string =>
    option || env[name] || otherwise;

  function number(option: number | undefined, name: string, otherwise: number, least = 0): number {
    const value = Number(option ?? (env[name] || otherwise));
    return value >= least && Number.isFinite(value) ? value : otherwise;
  }

  /**
   * Reads a period. One that is too long for the runtime's timers is replaced by the default, or the job would run
   * every millisecond.
   */
  function period(option: number | undefined, name: string, otherwise: number): number {
    const value = number(option, name, otherwise, 1);
    return value <= LONGEST_PERIOD_MS ? value : otherwise;
  }

  const limit = (option: number | undefined, name: string, otherwise: number): number =>
    option || (Number(env[name]) > 0 ? Number(env[name]) : otherwise);

  const port = number(options.port, 'DD_PORT', 8820);
  const givenUrl = withoutSlash(text(options.publicUrl, 'DD_PUBLIC'));

  return {
    dataDir: resolve(text(options.dataDir, 'DD_DATA', join(homedir(), '.tarvesk-deaddrop'))),
    port,
    /** The address on which the node listens. Empty means all addresses, those of IPv6 too. */
    host: text(options.host, 'DD_HOST'),
    limits: {
      maxBytes: limit(options.maxBytes, 'DD_MAX_BYTES', STORE_LIMITS.maxBytes),
      maxPerMailboxBytes: limit(
        options.maxPerMailboxBytes,
        'DD_MAILBOX_BYTES',
        STORE_LIMITS.maxPerMailboxBytes,
      ),
      maxBlobBytes: limit(options.maxBlobBytes, 'DD_BLOB_BYTES', STORE_LIMITS.maxBlobBytes),
      ackTtlMs: limit(options.ackTtlMs, 'DD_ACK_TTL_MS', STORE_LIMITS.ackTtlMs),
    },
    publicUrl: givenUrl || `http://127.0.0.1:${port}`,
    /** Without a public address the node can't be used from other machines. */
    hasPublicUrl: givenUrl !== '',
    seeds: text(options.seeds, 'DD_SEEDS').split(',').map(withoutSlash).filter(Boolean),
    boot: isOff(env.DD_BOOT)
      ? null
      : {
          txtName: env.DD_BOOT_DOH || BUILD_SETTINGS.bootstrap.txtName,
          url: env.DD_BOOT_HTTPS || BUILD_SETTINGS.bootstrap.url,
          maintainerPub: env.DD_BOOT_PUB?.trim() || BOOT_PUB,
          everyMs: period(undefined, 'DD_BOOT_MS', 6 * HOUR_MS),
        },
    group: text(options.group, 'DD_GROUP'),
    isPrivate: options.private ?? isOn(env.DD_PRIVATE),
    listPageMax: number(options.listPageMax, 'DD_LIST_MAX', 24, 1),
    listRate: options.listRate,
    powBits: number(options.powBits, 'DD_POW_BITS', 0),
    statusKey: text(options.statusKey, 'DD_STATUS_KEY'),
    stealth: {
      psk: text(options.stealthPsk, 'DD_STEALTH_PSK'),
      port: number(options.stealthPort, 'DD_STEALTH_PORT', 8443),
    },
    sweepMs: period(options.sweepMs, 'DD_SWEEP_MS', 60_000),
    gossipMs: options.gossip === false ? null : period(options.gossipMs, 'DD_GOSSIP_MS', 30_000),
    nodeAgeMs: options.nodeAgeMs,
    rf: number(options.rf, 'DD_RF', 4, 1),
    healMs: options.heal === false ? null : period(options.healMs, 'DD_HEAL_MS', 20_000),
    drive: (options.drive ?? isOn(env.DD_DRIVE)) ? driveSettings(env, number) : null,
  };
}

/** The maintainer's key, against which the network's first addresses are checked. */
export const BOOT_PUB = BUILD_SETTINGS.updateKeys[0] ?? '';

export type NodeSettings = ReturnType<typeof readSettings>;
export type DriveNodeSettings = NonNullable<NodeSettings['drive']>;

function driveSettings(
  env: Env,
  number: (option: undefined, name: string, otherwise: number, least?: number) => number,
) {
  const economyUrl = env.DD_DRIVE_ECON_URL || BUILD_SETTINGS.driveEconomyUrl;
  const economyMs = Number(env.DD_DRIVE_ECON_MS) || 120_000;
  const localGib = env.DD_DRIVE_LOCAL_GB ? Number(env.DD_DRIVE_LOCAL_GB) : 20;
  return {
    rf: number(undefined, 'DD_DRIVE_RF', 3, 1),
    /** A separate port for storage workers. With 0 they use the node's own port. */
    port: number(undefined, 'DD_DRIVE_PORT', 0),
    localBytes: localGib > 0 ? Math.round(localGib * GIB) : 0,
    economyUrl: ['', 'off'].includes(economyUrl.trim().toLowerCase()) ? null : economyUrl.trim(),
    economyMs: Math.min(Math.max(60_000, economyMs), LONGEST_PERIOD_MS),
  };
}
