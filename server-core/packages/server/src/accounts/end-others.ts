/** What follows once logins of an account have ended: on its devices, and at the websites that it is signed in to. */
import { FEDERATION } from '@tarvesk/wire';
import { providerNames } from '../oauth/needs.ts';
import type { Services } from '../services.ts';
import type { AccountNeeds } from './needs.ts';

export function tellEnded({ live, pushWake, now, ...needs }: AccountNeeds, userId: string): void {
  live.closeDeadLogins(userId, { type: 'account', event: 'session-revoked', at: now() });
  pushWake.forgetEndedPush(userId);
  leaveSites(needs, userId);
}

/** Ends what websites hold of the user's logins, also at the homeserver that signs him in to them. */
export function leaveSites(
  { federation, store, ...needs }: Pick<Services, 'cfg' | 'rules' | 'federation' | 'store'>,
  userId: string,
): void {
  store.endSiteLogins(userId);
  const { isProvider, providerDomain } = providerNames(needs);
  if (isProvider || !providerDomain) return;
  const request = { from: userId, op: 'sign-out' };
  void federation.federationPost(providerDomain, `${FEDERATION}oauth-grants`, request, {
    isAfterthought: true,
  });
}
