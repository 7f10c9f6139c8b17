import assert from 'node:assert/strict';
import { Socket } from 'node:net';
import { test } from 'node:test';
import { createConnections, vouchFor } from '@tarvesk/basics/connections';

/** A connection from anywhere, which no test could open for real. */
class From extends Socket {
  override readonly remoteAddress: string;

  constructor(address: string) {
    super();
    this.remoteAddress = address;
  }
}

function opened(addresses: readonly string[], maxStrangers: number, known: readonly number[] = []) {
  const connections = createConnections(maxStrangers);
  const sockets = addresses.map((address) => new From(address));
  for (const [at, socket] of sockets.entries()) {
    connections.add(socket);
    if (known.includes(at)) vouchFor(socket);
  }
  return sockets.map(({ destroyed }) => (destroyed ? '-' : '+')).join('');
}

const HOME = '2a00:1:2:3::1';
const SAME_CUSTOMER = '2a00:1:2:4::9';

for (const [name, addresses, maxStrangers, known, expected] of [
  ['whoever has most loses the oldest', [HOME, SAME_CUSTOMER, '8.8.8.8', HOME], 3, [], '-+++'],
  ['one address may have all', ['8.8.8.8', '8.8.8.8', '8.8.8.8', '8.8.8.8'], 4, [], '++++'],
  ['users are not counted', [HOME, HOME, HOME, HOME], 2, [0, 1], '++++'],
] as const)
  test(`connections: ${name}`, () => assert.equal(opened(addresses, maxStrangers, known), expected));
