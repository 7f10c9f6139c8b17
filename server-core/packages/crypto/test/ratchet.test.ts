/*
 * Exercises RatchetSession from both ends: an initiator, alice, and a responder, bob, who start
 * from one fresh secret. A long random conversation checks the rules together, and the other tests
 * pin single limits with exact numbers. Helpers carry messages and sessions through JSON and
 * compare snapshots, which shows that a refusal leaves a session as it was. Alice has to write
 * first, since bob can't encrypt before he has decrypted something.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { seededChoice } from '../../../../tests/random.ts';
import { newDhPair } from '../src/identity/dh-pair.ts';
import { deserializeMessage, RatchetSession, randomBytes, serializeMessage } from '../src/index.ts';
import type { RatchetPacket } from '../src/sessions/ratchet/wire.ts';

function newPair(): { alice: RatchetSession; bob: RatchetSession } {
  const [secret, signedPreKey] = [randomBytes(32), newDhPair()];
  return {
    alice: RatchetSession.initiator(secret, signedPreKey.pub),
    bob: RatchetSession.responder(secret, signedPreKey),
  };
}

const travel = (message: RatchetPacket): RatchetPacket =>
  deserializeMessage(JSON.parse(JSON.stringify(serializeMessage(message))));
const snapshot = (session: RatchetSession): string => JSON.stringify(session.serialize());
const reload = (session: RatchetSession): RatchetSession =>
  RatchetSession.fromJSON(JSON.parse(snapshot(session)));

const withHeader = (message: RatchetPacket, header: Partial<RatchetPacket['header']>): RatchetPacket => ({
  ...message,
  header: { ...message.header, ...header },
});

/**
 * Compares the whole saved state as text, so even a changed order of the kept keys counts as a
 * change.
 */
function assertRefused(session: RatchetSession, message: RatchetPacket, error?: RegExp): void {
  const before = snapshot(session);
  if (error) assert.throws(() => session.decrypt(message), error);
  else assert.throws(() => session.decrypt(message));
  assert.equal(snapshot(session), before, 'a refused message changed the session');
}

interface Side {
  session: RatchetSession;
  /** Messages opened so far, each counted once. */
  opened: number;
  inbox: { message: RatchetPacket; text: string; openedAs?: number }[];
}

/** Messages wait in the air for a random time, so they overtake each other, get lost and arrive twice. */
function converse(seed: number, steps: number): void {
  const random = seededChoice(seed);
  const { alice, bob } = newPair();
  // Lets bob speak from the first step on. This message isn't counted in `opened`, which does no
  // harm: its key is older than the counted ones and is the first to leave the last 64.
  bob.decrypt(alice.encrypt('first'));
  const left: Side = { session: alice, opened: 0, inbox: [] };
  const right: Side = { session: bob, opened: 0, inbox: [] };

  for (let step = 0; step < steps; step++) {
    const [self, peer] = random(2) ? [left, right] : [right, left];
    // With an empty inbox the index is drawn from a single choice and gives undefined, which the
    // `!waiting` branch passes over.
    const waiting = self.inbox[random(self.inbox.length || 1)];
    const action = random(20);
    if (action < 8) {
      const text = `${step} ${'ы'.repeat(random(40))}`;
      peer.inbox.push({ message: travel(self.session.encrypt(text)), text });
      // The oldest of more than 30 waiting messages is lost, opened or not.
      if (peer.inbox.length > 30) peer.inbox.shift();
    } else if (action === 8) {
      self.session = reload(self.session);
    } else if (!waiting) {
    } else if (action === 9) {
      const { message } = waiting;
      assertRefused(self.session, { ...message, ciphertext: message.ciphertext.map((byte) => byte ^ 1) });
      assertRefused(
        self.session,
        withHeader(message, { dh: newDhPair().pub, pn: random(50), n: random(50) }),
      );
    } else if (waiting.openedAs !== undefined && self.opened - waiting.openedAs >= 64) {
      // A message first opened as number 1 is refused once 65 are opened, because the last 64 are
      // then numbers 2 to 65.
      assertRefused(self.session, waiting.message);
    } else {
      assert.equal(self.session.decrypt(waiting.message), waiting.text);
      // Only the first opening raises the count; for a repeat `??=` skips the increment.
      waiting.openedAs ??= ++self.opened;
      // What stays in the air arrives again.
      if (action > 11) self.inbox.splice(self.inbox.indexOf(waiting), 1);
    }
  }
}

test('long conversations survive disorder, loss, repetition, forgery and reloading', () => {
  for (let run = 0; run < 4; run++) {
    const seed = Number(process.env.SEED ?? Math.floor(Math.random() * 2 ** 31));
    try {
      converse(seed, 1500);
    } catch (cause) {
      throw new Error(`conversation with SEED=${seed} failed: ${cause}`, { cause });
    }
  }
});

test('a responder speaks only after it has heard', () => {
  const { alice, bob } = newPair();
  assert.throws(() => bob.encrypt('too early'));
  bob.decrypt(alice.encrypt('hello'));
  assert.equal(alice.decrypt(bob.encrypt('hello yourself')), 'hello yourself');
});

test('each change of direction starts a chain that tells the length of the one before', () => {
  const { alice, bob } = newPair();
  const first = [alice.encrypt('0'), alice.encrypt('1'), alice.encrypt('2')];
  assert.deepEqual(
    first.map(({ header }) => header.n),
    [0, 1, 2],
  );
  for (const message of first) bob.decrypt(message);
  // Opening the reply makes alice begin a new sending chain: her next header has another dh, pn 3
  // for the three messages sent before, and n 0.
  alice.decrypt(bob.encrypt('reply'));
  const { header } = alice.encrypt('3');
  assert.notDeepEqual(header.dh, first[0]?.header.dh);
  assert.deepEqual([header.pn, header.n], [3, 0]);
});

test('a repeated message opens without a change while its key is among the last 64', () => {
  const { alice, bob } = newPair();
  const [early, late] = [alice.encrypt('early'), alice.encrypt('late')];
  assert.equal(bob.decrypt(late), 'late');
  assert.deepEqual(Object.keys(bob.serialize().skipped).length, 1);
  assert.equal(bob.decrypt(early), 'early');
  const before = snapshot(bob);
  assert.equal(bob.decrypt(early), 'early');
  assert.equal(snapshot(bob), before);
  // The same place in the chain with other bytes is tried under the known key only.
  assertRefused(bob, { ...early, ciphertext: late.ciphertext });

  // Bob has now opened 'late', 'early' and 63 more, 65 in all, so the last 64 begin with 'early'.
  // One more pushes it out.
  for (let i = 0; i < 63; i++) bob.decrypt(alice.encrypt('more'));
  assert.equal(bob.decrypt(early), 'early');
  bob.decrypt(alice.encrypt('more'));
  assertRefused(bob, early);
  assert.equal(bob.decrypt(alice.encrypt('next')), 'next');
});

test('at most 1000 messages are skipped, and the newest 300 keys are kept', () => {
  const { alice, bob } = newPair();
  bob.decrypt(alice.encrypt('first'));
  const messages = Array.from({ length: 1002 }, (_, i) => alice.encrypt(String(i + 1)));
  const at = (n: number): RatchetPacket => messages[n - 1] ?? assert.fail();

  // 'first' had n 0 and `at(n)` has n in its header. Bob expects 1, so this message would skip 1
  // to 1001, one too many.
  assertRefused(bob, at(1002), /too many skipped messages/);
  for (const n of [Number.NaN, null, '1'] as number[]) {
    assertRefused(bob, withHeader(at(1), { n }), /too many skipped messages/);
  }
  // The limit holds for the chain being left as well: pn 1002 means that 1 to 1001 are still owed
  // on it.
  assertRefused(bob, withHeader(at(1), { dh: newDhPair().pub, pn: 1002, n: 0 }), /too many skipped messages/);
  // Skips exactly 1000 messages, 1 to 1000, of which the newest 300 are 701 to 1000.
  assert.equal(bob.decrypt(at(1001)), '1001');
  assert.equal(bob.skipped.size, 300);
  assert.equal(bob.decrypt(at(701)), '701');
  assertRefused(bob, at(700));
});

test('a fresh responder has no chain on which messages could be owed', () => {
  const { alice, bob } = newPair();
  // Without a receiving chain there is nothing to measure pn against, so even 5000 passes.
  assert.equal(bob.decrypt(withHeader(alice.encrypt('hello'), { pn: 5000 })), 'hello');
});

test('a saved session keeps the order of its keys, and a damaged one is refused', () => {
  const { alice, bob } = newPair();
  const [first, second, third] = [alice.encrypt('1'), alice.encrypt('2'), alice.encrypt('3')];
  bob.decrypt(third);
  bob.decrypt(second);
  const saved = bob.serialize();
  assert.deepEqual(Object.keys(saved), [
    'DHs',
    'DHr',
    'RK',
    'CKs',
    'CKr',
    'Ns',
    'Nr',
    'PN',
    'skipped',
    'recent',
  ]);
  assert.equal(snapshot(reload(bob)), snapshot(bob));

  // Without `recent` the session loads with no repeatable messages, but '1' still opens, as its
  // key lies in `skipped`.
  const { recent: _, ...old } = saved;
  const loaded = RatchetSession.fromJSON(old);
  assert.equal(loaded.recent.size, 0);
  assert.equal(loaded.decrypt(first), '1');
  // The first RK is a character short; the second has the right length but ends in characters that
  // aren't hex digits.
  for (const RK of [saved.RK?.slice(1) ?? '', `${saved.RK?.slice(2)}zz`]) {
    assert.throws(() => RatchetSession.fromJSON({ ...saved, RK }));
  }
});
