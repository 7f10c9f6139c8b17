/** Tells the user's devices, and the websites where he is signed in, that logins of his account have ended. */
import { FEDERATION } from '@tarvesk/wire';
import { providerNames } from '../oauth/needs.ts';
import type { Services } from '../services.ts';
import type { AccountNeeds } from './needs.ts';

export function tellEnded({ live, pushWake, ...needs }: AccountNeeds, userId: string): void {
  // The devices are told no reason. If they were, their apps would take it for the word of another device, and erase
  // their messages.
  live.closeDeadLogins(userId);
  pushWake.forgetEndedPush(userId);
  leaveSites(needs, userId);
}

/** Signs the user out of all websites. If he signs in to them through another homeserver, that one is told. */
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
