/** Tells the network's wallet service which dead-drop nodes answer, so that their operators are rewarded. */

import { tryEach } from '@tarvesk/basics';
import { type HttpClient, isLocalUrl } from '@tarvesk/platform';
import type { Config } from '../config/index.ts';
import type { DeaddropFed, DropNode } from '../deaddrop-fed/index.ts';
import { postReport } from './post.ts';

const NODES_AT_ONCE = 32;

interface RewardsNeeds {
  readonly cfg: Pick<Config, 'deaddropRewardsUrl' | 'deaddropRewardsToken'>;
  readonly deaddrop: Pick<DeaddropFed, 'nodes' | 'refreshNodes' | 'health'>;
  readonly http: Pick<HttpClient, 'request'>;
}

interface RewardsSample {
  relayId: string;
  uptimeMs?: number;
  acks?: number;
  bytes?: number;
  endpoints: string[];
  group: string;
  online: boolean;
}

export const reportsRewards = ({ deaddropRewardsUrl, deaddropRewardsToken }: Config): boolean =>
  Boolean(deaddropRewardsUrl && deaddropRewardsToken);

export function createRewardsReport({ cfg, deaddrop, http }: RewardsNeeds) {
  async function sample({ relayId, endpoint, group = '' }: DropNode): Promise<RewardsSample> {
    const place = { endpoints: [endpoint], group };
    try {
      const { nodeId, uptimeMs, acks, bytes } = await deaddrop.health(endpoint);
      // A node that answers with the id of another one counts as silent.
      if (nodeId === '' || nodeId === relayId)
        return { relayId, uptimeMs, acks, bytes, ...place, online: true };
    } catch {
      // The node is silent, or its answer can't be read.
    }
    return { relayId, ...place, online: false };
  }

  /** Sends one report. Never fails. */
  return async function reportRewards(): Promise<void> {
    try {
      await deaddrop.refreshNodes();
      const nodes = deaddrop.nodes.filter(({ endpoint }) => !isLocalUrl(endpoint));
      const samples: RewardsSample[] = [];
      await tryEach([...nodes.entries()], NODES_AT_ONCE, async ([at, node]) => {
        samples[at] = await sample(node);
      });
      if (samples.length === 0) return;
      const headers = { 'x-report-token': cfg.deaddropRewardsToken };
      await postReport(http, cfg.deaddropRewardsUrl, { samples }, headers);
    } catch {
      // A lost report isn't repeated, since the next one follows in its time.
    }
  };
}
