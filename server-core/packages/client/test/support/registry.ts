/** A device registry in memory, for clients with real keys; `lie` changes what it answers. */
import { TarveskClient } from '@tarvesk/client/inside';
import { type Fields, fieldsOf } from '@tarvesk/wire';

interface Account {
  devices: Map<unknown, Fields>;
  manifest: Fields | null;
  settings: Fields | null;
}

const clone = (value: unknown): Fields => JSON.parse(JSON.stringify(value));

export function deviceRegistry() {
  const accounts = new Map<string, Account>();
  const posted: { path: string; body: Fields }[] = [];
  const server = { lie: (_path: string, reply: Fields): Fields => reply, posted, accounts };

  const accountOf = (userId: string): Account => {
    const account = accounts.get(userId) ?? { devices: new Map(), manifest: null, settings: null };
    accounts.set(userId, account);
    return account;
  };

  function read(caller: string, path: string): Fields {
    const { pathname, searchParams } = new URL(path, 'http://x');
    const account = accountOf(searchParams.get('userId') ?? caller);
    if (pathname.endsWith('/self/settings')) return { settings: account.settings };
    if (pathname.endsWith('/bundle')) return fieldsOf([...account.devices.values()][0]?.bundle);
    return { devices: [...account.devices.values()], manifest: account.manifest };
  }

  function write(caller: string, path: string, body: Fields): Fields {
    const account = accountOf(caller);
    const { devices, manifest } = account;
    if (path.endsWith('/devices/publish')) {
      const isNew = !devices.has(body.deviceId);
      devices.set(body.deviceId, body);
      const manifestIds = manifest ? { manifestIds: manifest.ids } : {};
      return { ok: true, isNew, manifest: Boolean(manifest), ...manifestIds, deviceIds: [...devices.keys()] };
    }
    if (path.endsWith('/devices/manifest')) account.manifest = body;
    if (path.endsWith('/devices/revoke')) devices.delete(body.deviceId);
    if (path.endsWith('/self/settings')) account.settings = fieldsOf(body.settings);
    return { ok: true };
  }

  /** A device of the account, whose keys come from `sibling` when it has one. */
  async function device(userId: string, deviceId: string, sibling?: TarveskClient): Promise<TarveskClient> {
    const client = new TarveskClient({ name: userId, userId, baseUrl: 'http://x', deviceId });
    if (sibling) client.account.importSecret(sibling.account.exportSecret());
    else await client.init();
    client._get = async (path) => server.lie(path, clone(read(userId, path)));
    client._post = async (path, body) => {
      posted.push({ path, body: clone(body) });
      return server.lie(path, clone(write(userId, path, clone(body))));
    };
    return client;
  }

  return Object.assign(server, { device });
}
