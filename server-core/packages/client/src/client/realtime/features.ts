/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { connecting } from './connect.ts';
import { frames } from './frames.ts';
import { freshLogin } from './fresh-login.ts';
import { heartbeat } from './heartbeat.ts';
import { polls } from './polls.ts';
import { reconnecting } from './reconnect.ts';
import { serverCard } from './server-card.ts';
import type { LiveLink } from './types.ts';

function liveLink(c: Client) {
  const connection = connecting(c);
  const beat = heartbeat(c);
  const reconnection = reconnecting(c);
  const link: LiveLink = {
    ...connection.link,
    ...beat.link,
    ...reconnection.link,
    ...frames(c),
    ...freshLogin(c),
    ...polls(c),
  };
  return { ...connection, ...beat, ...reconnection, link };
}

export const realtimeFeatures = [liveLink, serverCard] as const;
