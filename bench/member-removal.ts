/** The time to remove a member from a large group, when all others get a new key, beside checking and sealing alone. */
import { TarveskClient } from '@tarvesk/client/inside';
import { ekSeal, type PublicBundle, verifyPreKeyBundle } from '@tarvesk/crypto';
import {
  addGroup,
  addUsers,
  DOMAIN,
  ROOM,
  startHomeserver,
  temporaryFolder,
  withStore,
} from './homeserver/process.ts';
import { type BenchRow, beside, inTurn, millisecondsOf } from './row.ts';

const MEMBERS = 1000;
const ROUNDS = 5;

/** Prepares a large group whose members all have the same keys. Checking and sealing take as long as with different ones. */
function prepareGroup(folder: string, bundle: PublicBundle) {
  return withStore(folder, (store) => {
    const users = addUsers(store, MEMBERS);
    const ids = users.map(({ userId }) => userId);
    store._tx(() => {
      // `userId` comes after the spread, so that it replaces any in the bundle and each member is
      // stored under its own id.
      for (const userId of ids) store.putUser(userId, { ...bundle, userId });
    });
    const owner = users[0];
    if (!owner) throw new Error('no accounts');
    addGroup(store, users);
    return { owner, ids };
  });
}

export async function run(): Promise<BenchRow[]> {
  const folder = temporaryFolder();
  const client = new TarveskClient({ name: 'owner', userId: `user0:${DOMAIN}`, baseUrl: '' });
  await client.init();
  const { identity, preKeys } = client;
  if (!identity || !preKeys) throw new Error('no keys');
  const { publicBundle } = preKeys;
  const { owner, ids } = prepareGroup(folder, publicBundle);
  const homeserver = await startHomeserver(folder);
  client.baseUrl = `http://127.0.0.1:${homeserver.port}`;
  // The client was created before the store had accounts, so the owner's token can only be filled
  // in now.
  client.token = owner.token;

  const { priv, pub } = identity.identityKey;
  // Seals to the same public key 1,000 times, once for each member, with a payload of 64 hex
  // digits.
  const sealAll = async (): Promise<void> => {
    for (let n = 0; n < MEMBERS; n++) ekSeal(priv, pub, publicBundle.identityKey, { k: 'ab'.repeat(32) });
  };
  const checkAll = async (): Promise<void> => {
    for (let n = 0; n < MEMBERS; n++) await verifyPreKeyBundle(publicBundle);
  };

  // Six members, one for the first removal and one for each of the 5 rounds. The slice starts at 1
  // because the owner, at 0, does the removing. `pop` shortens the list, so nobody is removed
  // twice.
  const leavers = ids.slice(1, ROUNDS + 2);
  const removeNext = () => millisecondsOf(() => client.kickMember(ROOM, leavers.pop() ?? ''));
  // Has to come before the rounds: it is the only removal by a client that has not removed anybody
  // yet. Its floor therefore includes checking the bundles.
  const first = await removeNext();
  const firstFloor = await millisecondsOf(async () => {
    await checkAll();
    await sealAll();
  });
  // The floor has no `checkAll` here, so time that a later removal spends on checking bundles
  // raises the ratio.
  const { later, floor } = await inTurn(ROUNDS, { later: removeNext, floor: () => millisecondsOf(sealAll) });

  const row = (name: string, value: number | number[], floor: number | number[]): BenchRow =>
    beside(`removing one of ${MEMBERS} members, ${name}`, 'ms', value, floor);
  return [row('the first time', first, firstFloor), row('the next times', later, floor)];
}
