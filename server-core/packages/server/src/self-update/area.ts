/** Keeps a homeserver that runs as a service on the newest release. */
import { join } from 'node:path';
import { within } from '@tarvesk/basics';
import {
  type AutoUpdateHandle,
  answersOn,
  bootOk,
  isRelease,
  startAutoUpdate,
} from '@tarvesk/updates/homeserver';
import type { Area, Home } from '../runtime/home.ts';
import { mediaFolders } from '../runtime/settings.ts';

/** The updater once it runs. Null where the operator or the desktop application updates the homeserver. */
export interface SelfUpdate {
  updater: AutoUpdateHandle | null;
}

/** How long an update waits for the server to close. Unsent requests to others go into the outbox meanwhile. */
const CLOSE_WITHIN_MS = 10_000;
const APP = join(import.meta.dirname, '../../../..');

/** The operator's own files and folders. An update that would carry one of them away is refused. */
function ownPaths({ cfg, folder, settings }: Home): string[] {
  const { TARVESK_CONFIG, TARVESK_TLS_DIR } = process.env;
  const media = mediaFolders(cfg, settings.adminCfg.storagePaths ?? []);
  const named = [TARVESK_CONFIG, TARVESK_TLS_DIR, cfg.tlsCert, cfg.tlsKey];
  return [folder, ...media, ...named].filter((path): path is string => Boolean(path));
}

export function selfUpdateArea(home: Home): Area {
  const { cfg, version, settings, calls, selfUpdate } = home;
  const log = (line: string) => home.log(`[autoupdate] ${line}`);
  let endTrial = () => {};
  return {
    start({ boundPorts, closeAll, closed }) {
      // A release that was just installed is confirmed here even with updates off. Else it stays on trial for good.
      if (isRelease(APP)) {
        const isStaging = () => selfUpdate.updater?.state.busy === true;
        endTrial = bootOk({ app: APP, answers: () => answersOn(boundPorts[0]), isStaging, log });
      }
      selfUpdate.updater = startAutoUpdate({
        cfg,
        version,
        app: APP,
        keep: ownPaths(home),
        getMirror: () => settings.adminCfg.updateMirror,
        isBusy: calls.busy,
        beforeExit() {
          closeAll();
          return within(CLOSE_WITHIN_MS, closed);
        },
        log,
      });
    },
    stop() {
      endTrial();
      selfUpdate.updater?.stop();
    },
  };
}
