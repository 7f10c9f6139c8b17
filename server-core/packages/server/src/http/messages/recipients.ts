/** Routes for what a sender asks about recipients, and for the receipts that recipients send back. */
import { within } from '@tarvesk/basics';
import { isFields, isUserId, textsOf } from '@tarvesk/wire';
import { userPays } from '../../accounts/intake.ts';
import { MEDIA_KINDS } from '../../store/index.ts';
import { get, type Routes, refuse, shortPost } from '../route.ts';

const POLICY_MS = 5000;
const RECEIPT_MS = 5000;
const MAX_ASKED_MESSAGES = 500;

const ALL_ALLOWED = Object.fromEntries(MEDIA_KINDS.map((kind) => [kind, true]));
const NO_RECIPIENT = refuse(400, 'нужны to и msgIds');

export const recipientRoutes: Routes = (services) => {
  const { rules, federation, delivery, notices, intake, now } = services;
  const { isLocal } = rules;
  const { mediaPolicyFor, deliveryGapsFor } = delivery;
  const { routeReceipt } = notices;

  /**
   * Which kinds of files the recipient accepts from this sender. Null when the recipient's homeserver doesn't tell, and
   * the sender may then send any.
   */
  async function mediaAllowed(to: string, sender: string): Promise<unknown> {
    if (to === sender) return ALL_ALLOWED;
    if (isLocal(to)) return mediaPolicyFor(to, sender);
    const query = { to, from: sender };
    const answer = await federation.askHome(to, 'media-policy', { timeoutMs: POLICY_MS, query });
    return answer?.status === 200 && isFields(answer.data.allow) ? answer.data.allow : null;
  }

  return [
    get('media-policy', 'user', async ({ userId, query }) => {
      const to = query.get('userId') ?? '';
      if (!isUserId(to)) return refuse(400, 'нужен userId');
      const allow = await mediaAllowed(to, userId);
      return allow ? { allow } : { unknown: true };
    }),

    get('delivery-gaps', 'user', async ({ userId, query }) => {
      const to = query.get('to');
      const asked = (query.get('msgIds') ?? '').split(',').map((msgId) => msgId.trim());
      const msgIds = asked.filter(Boolean).slice(0, MAX_ASKED_MESSAGES);
      if (!to || msgIds.length === 0) return NO_RECIPIENT;
      // Without an answer no device is reported to lack a message. Otherwise the sender would send everything again.
      return deliveryGapsFor(to, msgIds, userId).catch(() => ({ devices: [], gaps: {} }));
    }),

    shortPost('receipt', 'user', async ({ userId, body }) => {
      const { to, msgIds, status, at, dev } = await body();
      const ids = textsOf([msgIds].flat());
      if (typeof to !== 'string' || !to || ids.length === 0) return NO_RECIPIENT;
      const receipt = {
        from: userId,
        to,
        msgIds: ids,
        status: status === 'read' ? 'read' : 'received',
        at: (typeof at === 'number' && at) || now(),
        ...(typeof dev === 'string' && { dev }),
      };
      intake.records.take(userPays(userId), receipt);
      // The answer waits until the receipt is handed over or stored, since the device sends it only once.
      await within(RECEIPT_MS, routeReceipt(receipt));
      return { ok: true };
    }),
  ];
};
