/** Leaving for good, and taking that back. */
import { derivePasswordKeys } from '@tarvesk/crypto';
import { CLIENT, type Fields } from '@tarvesk/wire';
import { assertPasswordMayTravel } from '../account/login.ts';
import { inEitherForm } from '../account/password.ts';
import { codeOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import type { AccountEndMembers } from './types.ts';

type Members = Pick<
  AccountEndMembers,
  'requestAccountDeletion' | 'cancelAccountDeletion' | 'accountDeletionStatus' | 'adminDeleteUser'
>;

const ACCOUNT = `${CLIENT}account/`;

export const deletion = (c: Client): Members => ({
  requestAccountDeletion: (typed, { rooms = [], remoteRooms = [], ...options } = {}) =>
    inEitherForm(typed, async (password) => {
      const request = (secret: Fields) => c._post(`${ACCOUNT}delete`, { rooms, remoteRooms, ...secret });
      const knownV2 = c.authV === 2;
      if (await c.account.offersAuthV2()) {
        try {
          return await request({ authKey: (await derivePasswordKeys(password, c.userId)).authKey });
        } catch (error) {
          // Once the account has proven the newer scheme, nobody may ask for the password itself.
          if (knownV2 || codeOf(error) !== 'auth-v1') throw error;
        }
      }
      assertPasswordMayTravel(options);
      return request({ password });
    }),

  cancelAccountDeletion: () => c._post(`${ACCOUNT}delete-cancel`, {}),
  accountDeletionStatus: () => c._get(`${ACCOUNT}delete-status`),
  adminDeleteUser: (userId) => c._post(`${CLIENT}admin/delete-user`, { userId }),
});
