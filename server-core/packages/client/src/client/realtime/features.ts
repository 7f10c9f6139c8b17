/** The features of this folder. */
import { connecting } from './connect.ts';
import { frames } from './frames.ts';
import { freshLogin } from './fresh-login.ts';
import { heartbeat } from './heartbeat.ts';
import { polls } from './polls.ts';
import { reconnecting } from './reconnect.ts';
import { serverCard } from './server-card.ts';

export const realtimeFeatures = [
  connecting,
  frames,
  freshLogin,
  heartbeat,
  polls,
  reconnecting,
  serverCard,
] as const;
