/** The features of this folder. */
import { history } from './history.ts';

export const chatsFeatures = [history] as const;
