/** Asks the network's provider, or another server that calls itself one, in the name of a user of this server. */
import { AppError } from '@tarvesk/basics';
import { FEDERATION, fieldsOf } from '@tarvesk/wire';
import { Reply } from '../../http/route.ts';
import type { OAuthNeeds } from '../needs.ts';

interface Question {
  readonly provider: string;
  readonly route: string;
  /** The user who asks: servers may speak for their own users only. */
  readonly from: string;
  readonly body: object;
  readonly timeoutMs: number;
  /** What the user reads when no answer comes. */
  readonly silent: string;
}

export async function askProvider(
  { federation }: Pick<OAuthNeeds, 'federation'>,
  { provider, route, from, body, timeoutMs, silent }: Question,
): Promise<Reply> {
  const signed = { ...body, from };
  const answer = await federation.federationAsk(provider, FEDERATION + route, signed, timeoutMs, from);
  if (!answer) throw new AppError(silent, { status: 502 });
  return new Reply(answer.status, fieldsOf(answer.data));
}
