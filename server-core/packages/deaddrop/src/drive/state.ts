/** What the parts of one drive hub work on together. */
import type { Attribution } from './attribution.ts';
import type { Backstop } from './backstop.ts';
import type { Catalog } from './catalog.ts';
import type { DriveSettings, Timing } from './constants.ts';
import type { DriveClock } from './drive-clock.ts';
import type { DriveSpeeds } from './drive-speeds.ts';
import type { Economy } from './economy.ts';
import type { Fleet } from './fleet.ts';
import type { HeldForOthers } from './held-for-others.ts';
import type { Holders } from './holders.ts';
import type { DrivePeers } from './peers.ts';
import type { Log } from './types.ts';
import type { Workers } from './workers.ts';

export interface HubState {
  readonly nodeId: string;
  readonly version: string;
  readonly publicUrl: string;
  readonly startedAt: number;
  readonly log: Log;
  /** Clients' puts and reads that are being answered. */
  readonly traffic: { waiting: number };
  readonly timing: Timing;
  readonly settings: DriveSettings;
  readonly economy: Economy;
  readonly clock: DriveClock;
  readonly workers: Workers;
  readonly holders: Holders;
  readonly backstop: Backstop | undefined;
  readonly peers: DrivePeers;
  readonly fleet: Fleet;
  readonly speeds: DriveSpeeds;
  readonly catalog: Catalog;
  readonly attribution: Attribution;
  readonly held: HeldForOthers;
}
