/** Runs the hub of the distributed drive on a node, and asks the wallet service how many copies it should keep. */
import { join } from 'node:path';
import { signText } from '@tarvesk/network';
import { fieldsIn, type HttpClient } from '@tarvesk/platform';
import { createHandler, openService, type Part, Reply, type Service, ServiceRequest } from '@tarvesk/service';
import { createDriveHub } from './drive/hub.ts';
import { DRIVE_WS_PATH, drivePart } from './drive/routes.ts';
import type { Access } from './http/request.ts';
import type { NodeIdentity } from './identity.ts';
import type { Directory } from './records/directory.ts';
import type { Registry } from './records/registry.ts';
import type { DriveNodeSettings, NodeSettings } from './settings.ts';

export interface DriveNeeds {
  /**
   * The drive settings are required here, so a caller must have found them before it opens a hub.
   */
  settings: NodeSettings & { drive: DriveNodeSettings };
  identity: NodeIdentity;
  version: string;
  registry: Registry;
  directory: Directory;
  http: HttpClient;
  log: (line: string) => void;
}

const ECONOMY_TIMEOUT_MS = 6000;
const ECONOMY_BYTES = 64 * 1024;

/**
 * Returns the parts for the node's service: the hub's own part, the job that asks for the number
 * of copies and, if the drive has a separate port, a part that opens it.
 */
export function openDriveHub(needs: DriveNeeds): Part<ServiceRequest, Access>[] {
  const { settings, identity, version, registry, directory, http, log } = needs;
  const { dataDir, publicUrl, hasPublicUrl, seeds, drive } = settings;
  // With localBytes at 0 `localDir` stays undefined, so the hub is given no folder for chunks.
  // `ownUrl` is passed on only when a public URL is set.
  const hub = createDriveHub({
    nodeId: identity.nodeId,
    version,
    rf: drive.rf,
    log,
    localDir: drive.localBytes > 0 ? join(dataDir, 'drive-local') : undefined,
    localCapBytes: drive.localBytes,
    publicUrl,
    reach: { ownUrl: hasPublicUrl ? publicUrl : undefined, named: () => seeds },
    stateDir: dataDir,
    // Reads the registry at each call instead of keeping a list. The node itself is left out, and
    // a node with no known site counts as a site of its own, named by its endpoint.
    peers: () =>
      registry
        .nodes()
        .filter(({ relayId }) => relayId !== identity.nodeId)
        .map(({ relayId: nodeId, endpoint }) => ({
          nodeId,
          endpoint,
          site: registry.siteOf(nodeId) ?? endpoint,
        })),
    serverKey: directory.keyOf,
    // The hub gets a function that signs, not the private key.
    sign: (text) => signText(identity.priv, text),
  });

  /** Asks the wallet service how many copies the drive should keep. After a failure the present number stays. */
  async function pullEconomy(url: string): Promise<void> {
    try {
      const reply = await http.request({
        url,
        timeoutMs: ECONOMY_TIMEOUT_MS,
        maxBytes: ECONOMY_BYTES,
        allowPrivate: true,
      });
      // Stands inside the try, so a reply that makes applyEcon throw is passed over like a failed
      // request.
      hub.applyEcon(fieldsIn(reply));
    } catch {
      // The job asks again in a few minutes.
    }
  }

  const { economyUrl, economyMs } = drive;
  const economy: Part<ServiceRequest, Access> = {
    jobs: economyUrl
      ? [{ name: 'drive-econ', everyMs: economyMs, firstAfterMs: 0, run: () => pullEconomy(economyUrl) }]
      : [],
  };
  const part = drivePart(hub);
  // Port 0 means no separate port: the part keeps its upgrades, and workers connect through the
  // node's own service.
  if (drive.port === 0) {
    log(`[deaddrop] Tovel Drive порт включён: WS ${DRIVE_WS_PATH} (DD_DRIVE=1)`);
    return [part, economy];
  }
  // With a separate port the upgrades move there, and the node's own service keeps the rest of the
  // part.
  const { upgrades = {}, ...rest } = part;
  return [rest, economy, workerPort(upgrades, settings, log)];
}

/** Opens a port for storage workers only. Anybody else is told what it is for. */
function workerPort(
  upgrades: NonNullable<Part<ServiceRequest>['upgrades']>,
  { host, drive: { port } }: DriveNeeds['settings'],
  log: (line: string) => void,
): Part<ServiceRequest, Access> {
  // Status 426 means Upgrade Required. One reply object answers all plain requests on this port.
  const only = new Reply(426, `Tarvesk-Drive: WS ${DRIVE_WS_PATH} only`, { 'content-type': 'text/plain' });
  let service: Service | undefined;
  return {
    async start() {
      service = await openService<ServiceRequest, 'open'>({
        parts: [{ upgrades, routes: [{ method: '*', path: '/*', access: 'open', handle: () => only }] }],
        handler: (routes) =>
          createHandler({ routes, request: (arrival) => new ServiceRequest(arrival), log }),
        ports: [port],
        host,
        log,
        // A port that can't be opened is logged here; the line below is printed only when a port
        // was bound.
        skipped: (_, error) => log(`[deaddrop] ⚠ порт дисков :${port}: ${error.message}`),
      });
      if (service.boundPorts.length > 0)
        log(`[deaddrop] Tovel Drive: WS ${DRIVE_WS_PATH} на отдельном порту ${port}`);
    },
    // Before `start` has finished there is no service, and this does nothing.
    stop: () => service?.closeAll(),
  };
}
