/** The features of this folder. */
import { area } from '../area.ts';
import { editing } from './editing.ts';
import { fanOut } from './fan-out.ts';
import { marking } from './marking.ts';
import { peerStates } from './peer-state.ts';
import { receipts } from './receipts.ts';
import { resending } from './resending.ts';
import { sending } from './send.ts';
import { sessions } from './sessions.ts';
import { stamps } from './stamps.ts';

export const messagesFeatures = [
  area('messages', { open: [peerStates, receipts, sending], inner: [fanOut, sessions, stamps] }),
  resending,
  marking,
  editing,
] as const;
