/** Derives each key from a password once in a process: real keys, without the wait for those that tests repeat. */
import crypto from 'node:crypto';
import { syncBuiltinESMExports } from 'node:module';

const derive = crypto.scryptSync;
const known = new Map<string, Buffer>();

crypto.scryptSync = (password, salt, length, options) => {
  const name = [password, salt]
    .map((part) => Buffer.from(part as Uint8Array).toString('hex'))
    .concat(JSON.stringify([length, options]))
    .join();
  const key = known.get(name) ?? derive(password, salt, length, options);
  known.set(name, key);
  return Buffer.from(key);
};
syncBuiltinESMExports();
