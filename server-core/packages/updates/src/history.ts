/** Remembers a release that was taken back, so that it isn't installed again and again. */
import { REFUSED, type Refused, readRecord } from './start/records.ts';

/** The release that was taken back and is not to be tried again yet, with a text for the operator. */
export function takenBack(folder: string, now = Date.now()): { version: string; text: string } | undefined {
  const { version = '', until = 0 } = readRecord<Refused>(folder, REFUSED) ?? {};
  if (until <= now) return undefined;
  const time = new Date(until).toISOString().slice(0, 16).replace('T', ' ');
  const text = `версия ${version} не поднялась и была откачена; новая попытка не раньше ${time} UTC`;
  return { version, text };
}
