/** The features of this folder. */
import { autoDelete } from './auto-delete.ts';
import { history } from './history.ts';

export const chatsFeatures = [autoDelete, history] as const;
