/** The features of this folder. */
import { area } from '../area.ts';
import { connecting } from './connect.ts';
import { frames } from './frames.ts';
import { freshLogin } from './fresh-login.ts';
import { heartbeat } from './heartbeat.ts';
import { polls } from './polls.ts';
import { reconnecting } from './reconnect.ts';
import { serverCard } from './server-card.ts';

/**
 * Heartbeat and reconnecting return members for host apps beside a nested `link`, while the
 * `inner` features return only link members; `serverCard` has no link part and stands outside the
 * area.
 */
export const realtimeFeatures = [
  area('link', { open: [connecting, heartbeat, reconnecting], inner: [frames, freshLogin, polls] }),
  serverCard,
] as const;
