/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { editing } from './editing.ts';
import { fanOut } from './fan-out.ts';
import { marking } from './marking.ts';
import { peerStates } from './peer-state.ts';
import { receipts } from './receipts.ts';
import { resending } from './resending.ts';
import { sending } from './send.ts';
import { sessions } from './sessions.ts';
import { stamps } from './stamps.ts';
import type { Messages } from './types.ts';

function messages(c: Client) {
  const peers = peerStates(c);
  const confirmations = receipts(c);
  const texts = sending(c);
  const messages: Messages = {
    ...peers.messages,
    ...confirmations.messages,
    ...texts.messages,
    ...fanOut(c),
    ...sessions(c),
    ...stamps(c),
  };
  return { ...peers, ...confirmations, ...texts, messages };
}

export const messagesFeatures = [messages, resending, marking, editing] as const;
