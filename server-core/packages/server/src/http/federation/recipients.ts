/**
 * Tells a sender's homeserver which kinds of files a recipient here refuses, and which of the recipient's devices lack
 * messages.
 */
import { isUserId } from '@tarvesk/wire';
import { fedGet, type Routes, refuse } from '../route.ts';

const MAX_MESSAGES = 500;
const NOT_OURS = refuse(404, 'не наш пользователь');

export const recipientRoutes: Routes = ({ rules: { isLocal }, delivery: { mediaPolicyFor, localGaps } }) => {
  /** The sender for whom another homeserver asks. It can't ask in the name of users of this server. */
  const sender = (from: string | null): string | null => (isUserId(from) && !isLocal(from) ? from : null);
  return [
    fedGet('media-policy', ({ query }) => {
      const [to, from] = [query.get('to') ?? '', query.get('from')];
      return isLocal(to) ? { allow: mediaPolicyFor(to, sender(from)) } : NOT_OURS;
    }),
    fedGet('delivery-gaps', ({ query }) => {
      const [to, from] = [query.get('to') ?? '', query.get('from')];
      if (!isLocal(to)) return NOT_OURS;
      const msgIds = (query.get('msgIds') ?? '').split(',').map((id) => id.trim());
      return localGaps(to, msgIds.filter(Boolean).slice(0, MAX_MESSAGES), sender(from));
    }),
  ];
};
