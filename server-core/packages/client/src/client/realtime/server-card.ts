/** What the host shows about its homeserver. */
import { errorMessage } from '@tarvesk/basics';
import { fieldsOf, textOr } from '@tarvesk/wire';
import { CONFIG_PATH } from '../net/paths.ts';
import type { Client } from '../types/client.ts';
import type { RealtimeMembers } from './types.ts';

/**
 * Asks the homeserver for its configuration and joins the reply with the link's state from
 * `connState`, so that the host gets a full card even when the request fails.
 */
export const serverCard = (c: Client): Pick<RealtimeMembers, 'serverInfo'> => ({
  async serverInfo() {
    const start = performance.now();
    // A failure becomes a value here instead of a rejection: `config` is then null, which makes
    // `ok` false below.
    const { config, error } = await c._get(CONFIG_PATH).then(
      (reply) => ({ config: reply, error: null }),
      (failure: unknown) => ({ config: null, error: errorMessage(failure) }),
    );
    const { domain, version, registrationEnabled, requiresInvite, historyRetention, relayUrl } =
      fieldsOf(config);
    // `ping` spans the whole request, a failed one too. Without a domain in the reply, the user id
    // gives it: `ann:example.org` yields `example.org`.
    return {
      ok: config !== null,
      error,
      ping: Math.round(performance.now() - start),
      ...c.connState(),
      baseUrl: c.baseUrl,
      domain: textOr(domain, '') || (c.userId.split(':')[1] ?? ''),
      version: version ?? null,
      registrationEnabled: Boolean(registrationEnabled),
      requiresInvite: Boolean(requiresInvite),
      historyRetention: historyRetention ?? null,
      relayUrl: relayUrl || null,
    };
  },
});
