/** Joins the dead drops, and the reports that go with them, to the rest of the homeserver. */
import { every, type HttpClient } from '@tarvesk/platform';
import { parseJson } from '@tarvesk/wire';
import { createDeaddropFed, type DeaddropFed, type DeaddropNeeds } from '../deaddrop-fed/index.ts';
import { comesAgain } from '../federation/attempt.ts';
import { baseAddressOf } from '../http/documents/discovery.ts';
import type { ServerIdentity } from '../identity.ts';
import { createRewardsReport, reportsRewards } from '../reports/rewards.ts';
import { reportsStats, startStats } from '../reports/stats.ts';
import type { Services } from '../services.ts';

const REWARDS_MS = 300_000;

interface DeadDropNeeds {
  readonly services: Services;
  readonly identity: ServerIdentity;
  readonly folder: string;
  readonly http: HttpClient;
  /** Answers a packet as if its sender had posted it. */
  readonly receive: DeaddropNeeds['receive'];
  /** The plain log: these lines name their server themselves. */
  readonly print: (line: string) => void;
}

const ANSWER_MS = 60_000;
const ANSWER_BYTES = 1024 * 1024;

/** Posts packets to the server's own port, with the mark by which the federation gate knows them. */
export const receiveAtPort =
  ({ cfg, federation }: Pick<Services, 'cfg' | 'federation'>, http: HttpClient): DeaddropNeeds['receive'] =>
  async ({ path, body, from }) => {
    const reply = await http.request({
      url: `http://127.0.0.1:${cfg.port}${path}`,
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        'x-tarvesk-origin': from,
        'x-tarvesk-dd': federation.ddSecret,
      },
      body: JSON.stringify(body),
      timeoutMs: ANSWER_MS,
      maxBytes: ANSWER_BYTES,
      allowPrivate: true,
    });
    return { status: reply.status, data: parseJson(reply.body.toString('utf8')) };
  };

/** Null where the operator has switched the nodes off: then nothing of this asks anything of anybody. */
export function openDeadDrops({ services, identity, folder, http, receive, print }: DeadDropNeeds) {
  const { cfg, store, now, log } = services;
  return createDeaddropFed({
    cfg,
    identity,
    folder,
    ownUrl: baseAddressOf(cfg.resolver, cfg.domain),
    http,
    handled: { isHandled: store.isPacketHandled, remember: (...ids) => store.rememberPackets(ids) },
    resolvePubkeys: services.federation.resolvePubkeys,
    knownKey: (domain) => store._meta(`fedkey:${domain}`),
    receive,
    comesAgain,
    now,
    log: (line) => (line.startsWith('[') ? print(line) : log(line)),
  });
}

/** To be called once packets can be received; gives the end. */
export function startDeadDrops(
  deaddrop: DeaddropFed,
  { services, identity, http }: Pick<DeadDropNeeds, 'services' | 'identity' | 'http'>,
): () => void {
  const { cfg, log } = services;
  deaddrop.start();
  const ends = [deaddrop.stop];
  if (reportsRewards(cfg)) {
    const report = createRewardsReport({ cfg, deaddrop, http });
    const job = every('отчёт наград', Number(cfg.deaddropRewardsMs) || REWARDS_MS, report, { log });
    void job.run();
    ends.push(job.stop);
    log(`✅ отчёт наград операторам → ${cfg.deaddropRewardsUrl}`);
  }
  if (reportsStats(cfg)) ends.push(startStats({ ...services, identity, http }));
  return () => {
    for (const end of ends) end();
  };
}
