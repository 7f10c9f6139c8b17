import assert from 'node:assert/strict';
import { test } from 'node:test';
import { eventually } from './homeserver-process.ts';
import { BOB, bothHear, hearsSignal, twoCallers } from './two-callers.ts';

test('a call finds its way through every change of the network', async (t) => {
  const callers = await twoCallers(t, 1);
  const { alice, bob } = callers;
  const { callId, a, b } = await callers.connect({ video: true });
  const areOn = (path: string) => eventually(async () => a.path === path && b.path === path, Boolean);
  await bothHear(callers, performance.now());
  await areOn('udp');

  const blockedAt = performance.now();
  bob.network.weather.udpUpBlocked = true;
  await areOn('relay');
  const blocked = await bothHear(callers, blockedAt);

  // Her connections stay open and silent, also those by which she is to hang up.
  const movedAt = performance.now();
  await alice.network.move();
  await eventually(
    async () => alice.talk.audio.at(-1)?.at ?? 0,
    (at) => at > movedAt + 500,
  );
  const moved = await bothHear(callers, movedAt);
  t.diagnostic(
    `without sound: ${Math.round(blocked)} ms with UDP blocked one way, ${Math.round(moved)} ms after the move`,
  );
  assert.ok(blocked < 7000 && moved < 10_000);

  await alice.device.client.hangupCall(BOB, callId);
  await hearsSignal(bob.device, callId, 'hangup');
});
