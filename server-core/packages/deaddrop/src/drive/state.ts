/** What the parts of one drive hub work on together. */

import type { Backstop } from './chunks/backstop.ts';
import type { Holders } from './chunks/holders.ts';
import type { Shares } from './chunks/shares.ts';
import type { DriveSettings, Timing } from './constants.ts';
import type { Economy } from './economy.ts';
import type { DriveClock } from './fleet/drive-clock.ts';
import type { DriveSpeeds } from './fleet/drive-speeds.ts';
import type { Fleet } from './fleet/fleet.ts';
import type { DrivePeers } from './fleet/peers.ts';
import type { Attribution } from './records/attribution.ts';
import type { Catalog } from './records/catalog.ts';
import type { HeldForOthers } from './records/held-for-others.ts';
import type { Log } from './types.ts';
import type { Workers } from './workers/workers.ts';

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
  readonly shares: Shares;
  readonly catalog: Catalog;
  readonly attribution: Attribution;
  readonly held: HeldForOthers;
}
