/** Where a caller gets the ticket that the call relays ask for. */
import { asText } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import { post, type Route, refuse } from '../route.ts';

const CALL_ID = /^[0-9a-f]{8,64}$/;

export const relayTicketRoutes = ({ tickets: { relayTicket } }: Pick<Services, 'tickets'>): Route[] => [
  post('relay-ticket', 'user', async ({ body }) => {
    const callId = asText((await body()).callId);
    return CALL_ID.test(callId) ? { ticket: relayTicket(callId) } : refuse(400, 'callId');
  }),
];
