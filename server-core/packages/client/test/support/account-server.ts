/** A homeserver's account routes over HTTP, as far as a client's keys and passwords depend on them. */
import { createServer } from 'node:http';
import type { TestContext } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import { listen } from '../../../../../tests/ports.ts';
import './scrypt-once.ts';

interface Account {
  /** The password of the old scheme, or the derived key. */
  credential: unknown;
  authV: 1 | 2;
  keyBackup: unknown;
  publicBundle: unknown;
  seed?: Fields;
}

const refuse = (status: number, error: string, code?: string): never => {
  throw { status, body: { error, code } };
};

async function startAccountServer({ authV2 = true } = {}) {
  const accounts = new Map<unknown, Account>();
  const requests: { path: string; body: Fields; token: string | undefined }[] = [];
  /** Answers that replace the next ones of a path: a status, or a whole body. */
  const faults = new Map<string, (number | object)[]>();
  let sessions = 0;

  const openSession = (userId: unknown, more: object) => ({
    ok: true,
    userId,
    token: String(++sessions),
    isAdmin: false,
    ...more,
  });
  const only = (): Account => [...accounts.values()][0] ?? refuse(404, 'Нет аккаунта');
  const prove = (account: Account, key: unknown, password: unknown): void => {
    if (account.authV === 1 && !password) refuse(409, 'Нужен вход паролем', 'auth-v1');
    if (account.authV === 2 && !key) refuse(426, 'Обновите приложение', 'upgrade-required');
    if (account.credential !== (account.authV === 2 ? key : password))
      refuse(401, 'Неверные логин или пароль');
  };

  const routes: Record<string, (body: Fields) => object> = {
    config: () => ({ domain: 'x.org', authV2 }),
    bundle: () => fieldsOf(only().publicBundle),
    'auth-status': () => ({ authV: only().authV }),
    register({ userId, authKey, password, publicBundle, keyBackup }) {
      const authV = authKey ? 2 : 1;
      accounts.set(userId, { credential: authKey ?? password, authV, publicBundle, keyBackup });
      return openSession(userId, { authV });
    },
    login(body) {
      const account = accounts.get(body.userId) ?? refuse(401, 'Неверные логин или пароль');
      prove(account, body.authKey, body.password);
      const { keyBackup } = account;
      if (!keyBackup) Object.assign(account, { publicBundle: body.publicBundle, keyBackup: body.keyBackup });
      return openSession(body.userId, { keyBackup: keyBackup ?? null, authV: account.authV });
    },
    'auth-upgrade'({ password, authKey, keyBackup }) {
      if (only().credential !== password) refuse(401, 'Неверный пароль');
      Object.assign(only(), { authV: 2, credential: authKey, keyBackup });
      return { ok: true, authV: 2 };
    },
    'change-password'(body) {
      prove(only(), body.oldAuthKey, body.oldPassword);
      const credential = body.newAuthKey ?? body.newPassword;
      Object.assign(only(), { authV: body.newAuthKey ? 2 : 1, credential, keyBackup: body.keyBackup });
      return { ok: true };
    },
    'seed-backup'(body) {
      if (body.password && body.password !== only().credential) refuse(401, 'Неверный пароль');
      only().seed = body;
      return { ok: true };
    },
    'recover-seed'({ userId, seedAuth, newAuthKey, newPassword }) {
      const { seed } = only();
      if (seed?.seedAuth !== seedAuth) refuse(401, 'Неверная фраза восстановления');
      Object.assign(only(), { authV: newAuthKey ? 2 : 1, credential: newAuthKey ?? newPassword });
      return openSession(userId, { seedBackup: seed?.seedBackup, authV: only().authV });
    },
    'key-backup'({ authKey, password, keyBackup }) {
      if (only().credential !== (authKey ?? password)) refuse(401, 'Неверный пароль');
      only().keyBackup = keyBackup;
      return { ok: true };
    },
  };

  function answer(path: string, body: Fields): { status: number; body: object } {
    const fault = faults.get(path)?.shift();
    if (typeof fault === 'number') return { status: fault, body: {} };
    if (fault) return { status: 200, body: fault };
    try {
      return { status: 200, body: routes[path]?.(body) ?? refuse(404, 'Нет такого пути') };
    } catch (refusal) {
      return refusal as { status: number; body: object };
    }
  }

  const server = createServer(async (req, res) => {
    const text = (await req.toArray()).join('');
    const body = fieldsOf(text && JSON.parse(text));
    const [path = ''] = (req.url ?? '').replace('/_tarvesk/client/v1/', '').split('?');
    requests.push({ path, body, token: req.headers.authorization });
    const reply = answer(path, body);
    res.writeHead(reply.status).end(JSON.stringify(reply.body));
  });
  const port = await listen(server);

  return {
    baseUrl: `http://127.0.0.1:${port}`,
    accounts,
    requests,
    faults,
    /** Whether a text went over the wire. */
    saw: (secret: string) =>
      requests.some(({ body }) => isFields(body) && JSON.stringify(body).includes(secret)),
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}

export const userId = 'anna:x.org';

/** The server for one test, with a maker of fresh devices of its one user. */
export async function homeserver(t: TestContext, options?: { authV2: boolean }) {
  const server = await startAccountServer(options);
  t.after(() => server.close());
  const device = () => new TarveskClient({ name: 'Анна', userId, baseUrl: server.baseUrl }).init();
  return { ...server, device };
}
