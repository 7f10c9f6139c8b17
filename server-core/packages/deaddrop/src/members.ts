/** Keeps the lists of nodes and homeservers that a node knows, and finds new ones. */
import { join } from 'node:path';
import { firstOf, joined } from '@tarvesk/basics';
import { Bootstrap, dohChannel, httpsChannel, makeRecord, NodeProofs } from '@tarvesk/network';
import {
  createHostLookup,
  createPeerClient,
  fileCache,
  type HttpClient,
  jsonFetcher,
  keyShownBy,
  nodeProofNeeds,
  privateReach,
} from '@tarvesk/platform';
import type { Job, Part, ServiceRequest } from '@tarvesk/service';
import { createGossip } from './gossip.ts';
import type { Access } from './http/request.ts';
import type { NodeIdentity } from './identity.ts';
import { Directory } from './records/directory.ts';
import { Registry } from './records/registry.ts';
import type { NodeSettings } from './settings.ts';

/** How often a node looks for others while it knows none. It may have started before its line was up. */
const ALONE_MS = 5 * 60_000;
/** The usual ports of homeservers without HTTPS. */
const PLAIN_PORTS = [8801, 80];
const PORT_MS = 1000;

export interface MemberNeeds {
  settings: NodeSettings;
  identity: NodeIdentity;
  http: HttpClient;
  log: (line: string) => void;
}

export function openMembers({ settings, identity, http, log }: MemberNeeds) {
  const { dataDir, publicUrl, hasPublicUrl, group, seeds, boot, isPrivate, gossipMs } = settings;
  const ownUrl = hasPublicUrl ? publicUrl : undefined;
  const fetchJson = jsonFetcher(http);
  const bootstrap =
    boot &&
    new Bootstrap({
      maintainerPubHex: boot.maintainerPub,
      channels: [dohChannel(boot.txtName, fetchJson), httpsChannel(boot.url, fetchJson)],
      cache: fileCache(join(dataDir, 'bootstrap.json')),
      log,
    });

  const named = () => [...seeds, ...(bootstrap?.seeds ?? [])];
  const peers = createPeerClient({ http, named, ownUrl });
  // In a private network nodes need no proof that they are real: all of them may be on one machine.
  const isLocalNetwork = privateReach(ownUrl, seeds) !== 'none';
  const registry = new Registry({
    path: join(dataDir, 'registry.json'),
    ownId: identity.nodeId,
    maxAgeMs: settings.nodeAgeMs,
    proofs: isLocalNetwork ? undefined : new NodeProofs(nodeProofNeeds(peers, createHostLookup())),
    log,
  });
  const directory = new Directory({
    path: join(dataDir, 'directory.json'),
    keyShownBy: isLocalNetwork ? undefined : (domain) => keyShownBy(http, domain),
    keyOverHttp: (domain) =>
      firstOf(PLAIN_PORTS, PORT_MS, (port) => keyShownBy(http, domain, `http://${domain}:${port}`)),
    log,
  });

  const ownRecord = () => makeRecord(identity, [publicUrl], Date.now(), group);
  if (!isPrivate) registry.upsert(ownRecord());
  const gossipOnce = joined(
    createGossip({ registry, directory, peers, seeds: named, ownUrl: publicUrl, ownRecord }),
  );
  async function refreshSeeds(): Promise<void> {
    const found = (await bootstrap?.resolve()) ?? [];
    if (found.length > 0) await gossipOnce();
  }

  const jobs: Job[] = [];
  if (!isPrivate && gossipMs !== null) {
    jobs.push({ name: 'gossip', everyMs: gossipMs, firstAfterMs: 0, run: gossipOnce });
    if (boot) {
      const isAlone = () => named().length === 0;
      jobs.push(
        { name: 'bootstrap', everyMs: boot.everyMs, firstAfterMs: 0, run: refreshSeeds },
        { name: 'bootstrap', everyMs: ALONE_MS, run: () => (isAlone() ? refreshSeeds() : undefined) },
      );
    }
  }
  return {
    registry,
    directory,
    peers,
    ownRecord,
    gossipOnce,
    part: {
      jobs,
      close: () => Promise.all([registry.close(), directory.close()]),
    } satisfies Part<ServiceRequest, Access>,
  };
}
