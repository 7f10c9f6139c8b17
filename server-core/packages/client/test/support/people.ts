/** Clients that know each other without a homeserver. */
import { TarveskClient } from '@tarvesk/client/inside';

export async function person(name: string): Promise<TarveskClient> {
  const client = new TarveskClient({ name, userId: `${name}:x.org`, baseUrl: 'http://localhost:1' });
  await client.init();
  return client;
}

export /** The client meets the others by their bundles. */
function introduce(client: TarveskClient, others: readonly TarveskClient[]): void {
  client.fetchBundle = async (userId) => {
    const bundle = others.find((other) => other.userId === userId)?.preKeys?.publicBundle;
    if (!bundle) throw new Error(`nobody knows ${userId}`);
    return bundle;
  };
}
