import assert from 'node:assert/strict';
import { Socket } from 'node:net';
import { test } from 'node:test';
import { createConnections, vouchFor } from '@tarvesk/basics/connections';

/** A made-up connection from any address. No test could open a real one from there. */
class From extends Socket {
  override readonly remoteAddress: string;

  constructor(address: string) {
    super();
    this.remoteAddress = address;
  }
}

/** Opens connections from these addresses. `known` names the users of some of them. */
function opened(addresses: readonly string[], most: number, known: readonly string[] = []) {
  const connections = createConnections(most, most);
  const sockets = addresses.map((address) => new From(address));
  for (const [at, socket] of sockets.entries()) {
    connections.add(socket);
    if (known[at]) vouchFor(socket, [known[at]]);
  }
  return sockets.map(({ destroyed }) => (destroyed ? '-' : '+')).join('');
}

const HOME = '2a00:1:2:3::1';
const SAME_CUSTOMER = '2a00:1:2:4::9';

for (const [name, addresses, most, known, expected] of [
  ['whoever has most loses the oldest', [HOME, SAME_CUSTOMER, '8.8.8.8', HOME], 3, [], '-+++'],
  ['one address may have all', ['8.8.8.8', '8.8.8.8', '8.8.8.8', '8.8.8.8'], 4, [], '++++'],
  ['users take no place of strangers', [HOME, HOME, HOME, HOME], 2, ['ann', 'ben'], '++++'],
  ['nor one user that of others', [HOME, HOME, HOME, HOME], 3, ['eve', 'eve', 'ann', 'eve'], '-+++'],
] as const)
  test(`connections: ${name}`, () => assert.equal(opened(addresses, most, known), expected));
