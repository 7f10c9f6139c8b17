/** Asks for the deletion of the account, and takes the request back. */
import { CLIENT } from '@tarvesk/wire';
import { provePassword } from '../account/password.ts';
import type { Client } from '../types/client.ts';
import type { AccountEndMembers } from './types.ts';

type Members = Pick<
  AccountEndMembers,
  'requestAccountDeletion' | 'cancelAccountDeletion' | 'accountDeletionStatus' | 'adminDeleteUser'
>;

const ACCOUNT = `${CLIENT}account/`;

export const deletion = (c: Client): Members => ({
  requestAccountDeletion: (typed, { rooms = [], remoteRooms = [], ...options } = {}) =>
    provePassword(c, typed, options, (proof) =>
      c._post(`${ACCOUNT}delete`, { rooms, remoteRooms, ...proof }),
    ),

  cancelAccountDeletion: () => c._post(`${ACCOUNT}delete-cancel`, {}),
  accountDeletionStatus: () => c._get(`${ACCOUNT}delete-status`),
  adminDeleteUser: (userId) => c._post(`${CLIENT}admin/delete-user`, { userId }),
});
