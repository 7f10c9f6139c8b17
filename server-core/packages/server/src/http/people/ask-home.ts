/** Asks a user's own homeserver the question that a client asked here. */
import { FEDERATION } from '@tarvesk/wire';
import type { Services } from '../../services.ts';

const TIMEOUT_MS = 10_000;

interface HomeAnswer {
  status: number;
  data: object;
}

export type AskHomeNeeds = Pick<Services, 'rules' | 'federation'>;

/** Null when no answer came, or one that is no JSON object. */
export async function askHome(
  { rules: { domainOf }, federation: { federationGet } }: AskHomeNeeds,
  route: 'bundle' | 'devices' | 'profile',
  userId: string,
): Promise<HomeAnswer | null> {
  const path = `${FEDERATION}${route}?userId=${encodeURIComponent(userId)}`;
  const answer = await federationGet(domainOf(userId) ?? '', path, TIMEOUT_MS);
  const data = answer?.data;
  return answer && typeof data === 'object' && data !== null ? { status: answer.status, data } : null;
}
