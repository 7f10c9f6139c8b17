/** Joins the distributed drive to the homeserver: the nodes, the files that have moved there, and the backups. */
import { DAY_MS } from '@tarvesk/basics';
import { createHttpClient } from '@tarvesk/platform';
import type { AdminSettings } from '../administration/index.ts';
import { createBackups } from '../backups/index.ts';
import { createColdTier } from '../cold-tier/index.ts';
import type { DeaddropFed } from '../deaddrop-fed/index.ts';
import { createDriveDirectory, openDriveNodes } from '../drive-directory/index.ts';
import { identityText, type ServerIdentity } from '../identity.ts';
import type { Services } from '../services.ts';
import { startCheckpoints } from '../store/index.ts';
import type { Area, Home } from './home.ts';

const areBackupsOff = (): boolean => process.env.TARVESK_BACKUPS === 'off';
/**
 * For so long the drive keeps files that were deleted here, if the operator makes his own backups. He may restore one
 * of this age, which names them.
 */
const OWN_COPIES_MS = 7 * DAY_MS;

interface DriveNeeds {
  readonly services: Services;
  readonly identity: ServerIdentity;
  readonly settings: AdminSettings;
  readonly ddfed: Pick<DeaddropFed, 'nodes' | 'seeds'> | null;
  readonly folder: string;
}

export function openDrive(
  { services, identity, settings, ddfed, folder }: DriveNeeds,
  closing: (end: () => void) => void,
) {
  const { cfg, rules, storage, now, log } = services;
  const http = createHttpClient({ allowPrivate: cfg.federationAllowPrivate === true });
  closing(() => http.close());
  const speaker = { key: identity.edPubHex, isLocal: rules.isLocal };
  const nodes = openDriveNodes({ cfg, http, ddfed, speaker, now });
  const coldTier = createColdTier({
    ...services,
    edPriv: identity.edPriv,
    getCfg: () => settings.adminCfg.tier,
    nodes,
    backupTimes: () => (areBackupsOff() ? [now() - OWN_COPIES_MS] : backups.times()),
    log: (line) => log(`[drive] ${line}`),
  });
  const backups = createBackups({
    ...services,
    coldTier,
    domain: rules.domain,
    folder,
    identity: identityText(identity),
    log: (line) => log(`[backup] ${line}`),
  });
  storage.cold = { fetch: coldTier.fetchCold };
  storage.onColdRemove = (_chunks, cold, fileId) => coldTier.removed(cold, fileId);
  storage.onPressure = coldTier.runSoon;
  const drive = createDriveDirectory({
    ...services,
    http,
    nodes,
    serverPins: coldTier,
  });
  return { drive, coldTier, backups };
}

export type Drive = ReturnType<typeof openDrive>;

/**
 * The area that moves files to the drive and makes backups. Without a data folder there is nothing to move or to save.
 */
export function keepingArea(home: Home): Area {
  const { cfg, coldTier, backups, store, storage } = home;
  const { index } = storage;
  const checkpoints = cfg.storePath
    ? [
        startCheckpoints(store.database, store.dbPath, home),
        startCheckpoints(index.database, index.file, home),
      ]
    : [];
  return {
    start() {
      if (!cfg.storePath) return;
      coldTier.start();
      if (!areBackupsOff()) backups.start();
    },
    stop() {
      backups.stop();
      coldTier.stop();
    },
    async close() {
      await coldTier.close();
      await Promise.all(checkpoints.map(({ stop }) => stop()));
    },
  };
}
