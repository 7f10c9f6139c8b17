import { test } from 'node:test';
import { storm } from './blocked-homeservers.ts';

// These variables make a longer run, for example SEED=7 ACTS=500 CHATS=10.
const { SEED = 1, ACTS = 25, CHATS = 2 } = process.env;

test(`all that is written while the way between two homeservers is blocked arrives once (seed ${SEED})`, async (t) => {
  const { held, late } = await storm(t, { seed: Number(SEED), acts: Number(ACTS), chats: Number(CHATS) });
  t.diagnostic(`${held} messages, ${late} of them passed by a later one`);
});
