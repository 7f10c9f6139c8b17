/** The features of this folder. */
import { fanOut } from './fan-out.ts';
import { peerStates } from './peer-state.ts';
import { receipts } from './receipts.ts';
import { sending } from './send.ts';
import { sessions } from './sessions.ts';

export const messagesFeatures = [fanOut, peerStates, sending, sessions, receipts] as const;
