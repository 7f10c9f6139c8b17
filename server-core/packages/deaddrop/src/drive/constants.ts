/** The times and limits of the drive hub, and the settings that an operator can change. */
import { DAY_MS, HOUR_MS, MIB, MINUTE_MS } from '@tarvesk/basics';

const SECOND = 1000;

/** Times that are fixed for every node. Tests use shorter ones. */
export const TIMING = {
  /** The time limit of a request to a drive, and of a copy, read or deletion on another node. */
  REQ_TIMEOUT: 15 * SECOND,
  /** The time in which a drive must say whether it has a chunk. The homeserver that asks gives up after 8 s. */
  HAVE_TIMEOUT: 5 * SECOND,
  PULL_TIMEOUT: 30 * SECOND,
  GOSSIP_TIMEOUT: 5 * SECOND,
  /** A drive or node that has let a request time out is asked last for this long. */
  SILENT_MS: MINUTE_MS,
  /** When a drive with the chunk is silent for this long, the next one is asked as well. */
  NEXT_HOLDER_MS: 3 * SECOND,
  NETSTATS_MS: 3 * SECOND,
  HEARTBEAT_MS: 20 * SECOND,
  STALE_MS: 65 * SECOND,
  FLEET_GOSSIP_MS: 15 * SECOND,
  FLEET_STALE_MS: MINUTE_MS,
  HEAL_MS: 30 * SECOND,
  HEAL_FAST_MS: 300,
  HEALTH_CACHE_MS: 5 * SECOND,
  MAINT_MAX_MS: DAY_MS,
  GONE_FORGET_MS: 30 * DAY_MS,
  /** A coordinator that is silent for this long counts as gone. Nodes with copies then take over its chunks. */
  COORDINATOR_LOST_MS: DAY_MS,
  INHERIT_MS: HOUR_MS,
  /** How often a copy is checked. Each check fetches a whole chunk. */
  CHECK_MS: 10 * MINUTE_MS,
};
export type Timing = typeof TIMING;

export const HEAL_BATCH = 500;
export const MAX_GOSSIP_BYTES = 512 * 1024;
/** The longest message from a drive. The largest chunk fits in, in base64. */
export const MAX_FRAME_BYTES = 16 * MIB;
/** The most drives that a node can report. For every new chunk, all of them are gone through. */
export const MAX_GOSSIP_DRIVES = 2000;
/** The longest list of drives that is read from another node's answer. */
export const MAX_GOSSIP_ANSWER = 1024 * 1024;
/** The most free room that counts for a drive. A drive that claims far more than it has would get every chunk. */
export const MAX_FREE_BYTES = 100 * 1024 * 1024 * MIB;

const clamp = (value: number, least: number, most = Number.POSITIVE_INFINITY): number =>
  Math.min(most, Math.max(least, value));

export function readSettings(env: NodeJS.ProcessEnv = process.env) {
  const minutes = (text: string | undefined, otherwise: number) => Number(text || otherwise) * MINUTE_MS;
  return {
    HEAL_PAR: clamp(Number(env.DD_HEAL_PAR) || 24, 1, 256),
    HEAL_PER_DRIVE: clamp(Number(env.DD_HEAL_PER_DRIVE) || 4, 1, 64),
    /** The speed limit for healing, in bytes a second; 0 for none. */
    HEAL_BPS: clamp(Number(env.DD_HEAL_MBPS) || 0, 0) * MIB,
    HEAL_MEM: clamp(Number(env.DD_HEAL_MEM_MB) || 96, 16) * MIB,
    GRACE_MS: clamp(minutes(env.DD_DRIVE_GRACE_MIN, 10) || 0, 0),
    OWN_DOWN_SHOW_MS: clamp(minutes(env.DD_OWN_DOWN_SHOW_MIN, 60) || 0, MINUTE_MS),
  };
}
