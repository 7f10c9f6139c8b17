/** Tells everybody how the nodes of the distributed drive are. The nodes are asked once in ten seconds at most. */

import { joined } from '@tarvesk/basics';
import { collectDriveHealth, type NodeHealthRecord } from '@tarvesk/client/drive-health';
import { fieldsIn } from '@tarvesk/platform';
import type { DirectoryNeeds } from './index.ts';

const FRESH_MS = 10_000;
const POLL_MS = 5000;
const MAX_NODES = 40;

export function createFleetHealth({ nodes: { fleet, requests }, now }: DirectoryNeeds) {
  let at = 0;
  let records: ReadonlyMap<string, NodeHealthRecord> = new Map();

  /** Replaces `fetch` for questions to nodes, so that the limits for all requests to nodes hold here too. */
  async function fetchImpl(url: string): Promise<Response> {
    const { origin, pathname, search } = new URL(url);
    const reply = await requests.ask(origin, { path: pathname + search, timeoutMs: POLL_MS });
    return Response.json(fieldsIn(reply), { status: reply.status });
  }

  const poll = joined(async () => {
    try {
      const bases = fleet.all().slice(0, MAX_NODES);
      records = await collectDriveHealth(bases, { fetchImpl, timeoutMs: POLL_MS, prev: records });
      at = now();
    } catch {
      // If the nodes can't be asked, the last figures stay.
    }
  });

  /** Most homeservers have no node on their own machine, so a missing one is not shown as a fault. */
  const isWorthShowing = ({ addr, data }: NodeHealthRecord): boolean =>
    data !== null || !/^localhost(?::\d+)?$/.test(addr);

  return async () => {
    if (Math.abs(now() - at) > FRESH_MS) await poll();
    const nodes = [...records.values()].filter(isWorthShowing).map(({ url: _, ...record }) => record);
    return { ok: true, at, nodes };
  };
}
