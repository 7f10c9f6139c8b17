/** Tells a user's devices of a login, now and when they come back. */
import type { RealtimeFrame } from '@tarvesk/wire';
import { queuedAs } from '../realtime/frames.ts';
import type { OAuthNeeds } from './needs.ts';

type LoginFrame = Extract<RealtimeFrame, { type: 'oauth-login' | 'oauth-site' }>;
type WithoutId<T> = T extends unknown ? Omit<T, 'qid'> : never;

export type NotifyLogin = (user: string, event: WithoutId<LoginFrame>) => void;

export const createNotifyLogin =
  ({ store, live }: Pick<OAuthNeeds, 'store' | 'live'>): NotifyLogin =>
  (user, event) =>
    live.notifyEvent(user, { ...event, qid: queuedAs(() => store.pushLoginEv(user, event)) });
