/** Throws all logins of an account out but one: on its devices, and at the websites that it is signed in to. */
import { FEDERATION } from '@tarvesk/wire';
import { providerNames } from '../oauth/needs.ts';
import type { Services } from '../services.ts';
import type { AccountNeeds } from './needs.ts';

/** Call it in one transaction with what the others must not undo. What it gives tells them. */
export function endOthers(needs: AccountNeeds, userId: string, token: string): () => void {
  const { store, live, pushWake, now } = needs;
  store.revokeTokens(userId, token);
  store.endSiteLogins(userId);
  return () => {
    live.closeDeadLogins(userId, { type: 'account', event: 'session-revoked', at: now() });
    pushWake.forgetOtherPush(userId, store.getToken(token)?.deviceId ?? null);
    leaveSites(needs, userId);
  };
}

/** Tells the provider that signs users in to websites, where that is another homeserver. */
export function leaveSites(
  { federation, ...needs }: Pick<Services, 'cfg' | 'rules' | 'federation'>,
  userId: string,
): void {
  const { isProvider, providerDomain } = providerNames(needs);
  if (isProvider || !providerDomain) return;
  const request = { from: userId, op: 'sign-out' };
  void federation.federationPost(providerDomain, `${FEDERATION}oauth-grants`, request, {
    isAfterthought: true,
  });
}
