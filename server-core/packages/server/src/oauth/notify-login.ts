/** Tells a user's devices of a login, now and when they come back. */
import { errorMessage } from '@tarvesk/basics';
import type { RealtimeFrame } from '@tarvesk/wire';
import type { OAuthNeeds } from './needs.ts';

type LoginFrame = Extract<RealtimeFrame, { type: 'oauth-login' | 'oauth-site' }>;
type WithoutId<T> = T extends unknown ? Omit<T, 'qid'> : never;

export type NotifyLogin = (user: string, event: WithoutId<LoginFrame>) => void;

export function createNotifyLogin({
  store,
  live,
  log,
}: Pick<OAuthNeeds, 'store' | 'live' | 'log'>): NotifyLogin {
  return (user, event) => {
    let qid: number | null = null;
    try {
      qid = store.pushLoginEv(user, event);
    } catch (error) {
      // The devices that are connected can still answer in time.
      log(`⚠ запрос входа не записан: ${errorMessage(error)}`);
    }
    live.notifyEvent(user, { ...event, qid });
  };
}
