/** The features of this folder. */
import type { Feature } from '../types/client.ts';
import { history } from './history.ts';

export const chatsFeatures: readonly Feature[] = [history];
