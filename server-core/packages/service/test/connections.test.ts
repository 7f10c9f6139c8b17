/*
 * Checks which connections are closed when there are too many. `opened` adds fake sockets one by
 * one and returns a string in order of arrival, with `+` for a socket still open and `-` for a
 * destroyed one.
 */
import assert from 'node:assert/strict';
import { Socket } from 'node:net';
import { test } from 'node:test';
import { type ConnectionsOptions, createConnections, vouchFor } from '../src/connections.ts';

/** A connection from anywhere, which no test could open for real. */
class From extends Socket {
  override readonly remoteAddress: string;

  constructor(address: string) {
    super();
    this.remoteAddress = address;
  }
}

/**
 * `known` holds positions in `addresses`. Those sockets are vouched for before the next one is
 * added.
 */
function opened(addresses: readonly string[], options: ConnectionsOptions, known: readonly number[] = []) {
  const connections = createConnections(options);
  const sockets = addresses.map((address) => new From(address));
  for (const [at, socket] of sockets.entries()) {
    connections.add(socket);
    if (known.includes(at)) vouchFor(socket);
  }
  return sockets.map(({ destroyed }) => (destroyed ? '-' : '+')).join('');
}

/**
 * The first four groups agree, so both lie in one /64 and must count as one network.
 */
const HOME = '2a00:1:2:3::1';
const SAME_HOME = '2a00:1:2:3:ffff::9';

// In the first row the last address is the third from one network where two may stay, so position
// 0 goes: `-+++`.
for (const [name, addresses, options, known, expected] of [
  ['the oldest of one network gives way', [HOME, SAME_HOME, '8.8.8.8', HOME], {}, [], '-+++'],
  ['users behind a shared address are not counted', [HOME, HOME, HOME, HOME], {}, [0, 1], '++++'],
  ['a proxy may open more', ['8.8.8.8', '8.8.8.8', '8.8.8.8'], { proxies: ['8.8.8.8'] }, [], '+++'],
  ['so may this machine', ['127.0.0.1', '127.0.0.1', '127.0.0.1'], {}, [], '+++'],
  ['in all, the largest network gives way', ['8.8.8.8', HOME, HOME, '9.9.9.9'], { maxInAll: 3 }, [], '+-++'],
] as const)
  test(`connections: ${name}`, () =>
    assert.equal(opened(addresses, { maxStrangers: 2, ...options }, known), expected));
