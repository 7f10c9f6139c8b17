/** What an updater remembers of releases, so that it doesn't install the same one again and again. */
import { INSTALLED, type Installed, REFUSED, type Refused, readRecord } from './start/records.ts';

/** Why a newer release is left alone for now; undefined when nothing speaks against it. */
export function reasonToWait(
  folder: string,
  { offered, running, now = Date.now() }: { offered: string; running: string; now?: number },
): string | undefined {
  const refused = readRecord<Refused>(folder, REFUSED);
  if (refused?.version === offered && (refused.until ?? 0) > now) {
    const until = new Date(refused.until ?? 0).toISOString().slice(0, 16).replace('T', ' ');
    return `версия ${offered} не поднялась и была откачена; новая попытка не раньше ${until} UTC`;
  }
  const installed = readRecord<Installed>(folder, INSTALLED);
  if (installed?.manifest === offered && installed.version === running)
    return `версия ${offered} уже установлена, она называет себя ${running}`;
  return undefined;
}
