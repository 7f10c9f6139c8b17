/** Random lives of accounts: whatever a thief does and whichever answers get lost, the owner stays in, and nobody else. */
import assert from 'node:assert/strict';
import crypto, { createHash } from 'node:crypto';
import { syncBuiltinESMExports } from 'node:module';
import { test } from 'node:test';
import { seededRandom } from '../../../../../tests/random.ts';

// Hundreds of secrets are proven here, and how long that takes is no matter of this test.
const digest = (secret: string) => createHash('sha512').update(secret).digest();
const scrypt = (secret: string, _salt: unknown, _length: number, _cost: unknown, done: unknown) =>
  typeof done === 'function' && done(null, digest(secret));
Object.assign(crypto, { scrypt });
syncBuiltinESMExports();
const { startFixture } = await import('../http/fixture.ts');
const { accountRoutes } = await import('../../src/http/accounts/index.ts');
const { accountEndRoutes } = await import('../../src/http/account-end/index.ts');
const { peopleRoutes } = await import('../../src/http/people/index.ts');

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/** Each has turned out differently. */
const SEEDS = [7, 26, 59];

interface Device {
  readonly deviceId: string;
  token: string;
}

for (const stolen of ['password', 'phrase', 'login'] as const)
  test(`the owner keeps an account whose ${stolen} was stolen`, async (t) => {
    const server = await startFixture((services) =>
      [accountRoutes, accountEndRoutes, peopleRoutes].flatMap((routes) => routes(services)),
    );
    t.after(() => server.close());

    async function live(seed: number): Promise<void> {
      const random = seededRandom(seed);
      const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)] as T;
      const userId = `u${seed}:${server.cfg.domain}`;
      const key = (secret: string) => digest(secret).toString('hex', 0, 32);
      const told: string[] = [];
      let made = 0;
      let isOwner = true;

      async function post(path: string, { token }: Partial<Device>, body: object = {}) {
        for (;;) {
          const reply = await server.request('POST', path, { body, ...(token && { token }) });
          told.push(`${isOwner ? 'owner' : 'thief'} ${path} ${reply.status} ${reply.body.code ?? ''}`);
          // Without an answer he does the same again.
          if (!isOwner || random() > 0.15) return reply;
          server.clock.now += 60_000;
        }
      }
      async function enter(device: Device, path: string, secrets: object): Promise<boolean> {
        const former = { formerToken: device.token };
        const { status, body } = await post(path, {}, { userId, ...former, ...secrets });
        if (status !== 200) return false;
        device.token = body.token;
        await post('devices/publish', device, { deviceId: device.deviceId, bundle: { ik: 1 } });
        return true;
      }
      const signIn = (device: Device, password: string) => enter(device, 'login', { authKey: key(password) });
      const recover = (device: Device, phrase: string, password: string) =>
        enter(device, 'recover-seed', { seedAuth: key(phrase), newAuthKey: key(password) });
      async function change(device: Device, old: string, next: string): Promise<boolean> {
        const secrets = { oldAuthKey: key(old), newAuthKey: key(next), revokeOthers: true };
        const { body } = await post('devices/new-token', device, secrets);
        device.token = body.token ?? device.token;
        return (await post('change-password', device, secrets)).status === 200;
      }
      async function renewPhrase(device: Device, phrase: string, password: string): Promise<boolean> {
        const backup = { seedBackup: 'keys', seedAuth: key(phrase), password: key(password) };
        return (await post('seed-backup', device, backup)).status === 200;
      }
      const isIn = async ({ token }: Device) =>
        (await server.request('GET', 'account/delete-status', { token })).status === 200;
      const another = (): Device => ({ deviceId: `device ${++made}`, token: '' });

      let [password, phrase] = ['password', 'phrase'];
      const phone = { deviceId: 'phone', token: '' };
      await enter(phone, 'register', { authKey: key(password) });
      if (!phone.token) await signIn(phone, password);
      await renewPhrase(phone, phrase, password);
      server.clock.now += 30 * DAY;

      const [passwords, phrases, devices] = [[''], [''], [another()]];
      const crimes: ((device: Device, secret: string) => unknown)[] = [
        (device) => signIn(device, pick(passwords)),
        async (device, secret) => (await recover(device, pick(phrases), secret)) && passwords.push(secret),
        async (device, secret) => (await change(device, pick(passwords), secret)) && passwords.push(secret),
        async (device, secret) =>
          (await renewPhrase(device, secret, pick(passwords))) && phrases.push(secret),
        (device) => post('account/delete', device, { authKey: key(pick(passwords)) }),
        (device) => post('devices/end-others', device),
        (device) => post('devices/revoke', device, phone),
        () => devices.push(another()),
      ];

      for (let round = 0; round < 5; round++) {
        isOwner = false;
        if (stolen === 'password') passwords.push(password);
        if (stolen === 'phrase') phrases.push(phrase);
        if (stolen === 'login') devices.push({ ...phone });
        // The owner is away for up to five days.
        for (let crime = 0; crime < 6; crime++) {
          await pick(crimes)(pick(devices), `secret ${++made}`);
          server.clock.now += pick([0, HOUR, 10 * HOUR, 20 * HOUR]);
        }

        isOwner = true;
        const next = `password ${++made}`;
        const isSignedIn = (await isIn(phone)) || (await signIn(phone, password));
        if (!isSignedIn || !(await change(phone, password, next))) {
          assert.ok(await recover(phone, phrase, next), `${seed}: the owner is out\n${told.join('\n')}`);
          // Somebody may have seen it.
          if (stolen === 'phrase') phrase = `phrase ${++made}`;
          if (stolen === 'phrase') assert.ok(await renewPhrase(phone, phrase, next));
        }
        password = next;

        isOwner = false;
        const opened = await Promise.all([
          ...devices.map(isIn),
          ...passwords.map((secret) => signIn(another(), secret)),
          // Of one that he has only seen nobody knows yet.
          ...phrases.map((words) => words !== phrase && recover(another(), words, 'mine now')),
        ]);
        assert.ok(!opened.includes(true), `${seed}: the thief is in: ${opened}\n${told.join('\n')}`);
      }
      isOwner = true;
      const { body } = await server.request('GET', 'account/delete-status', { token: phone.token });
      assert.equal(body.deleteAt, null);
      assert.ok(await signIn(another(), password));
      assert.ok(await recover(another(), phrase, password), `${seed}: no phrase\n${told.join('\n')}`);
    }
    for (const seed of SEEDS) await live(seed);
  });
