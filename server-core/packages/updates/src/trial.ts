/** The first minutes of a new release: it is kept once it has run for a while and answers. */

import { rmSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { rmForce } from './force-remove.ts';
import type { Profile } from './profiles.ts';
import { PENDING, type Pending, REFUSED, readRecord } from './start/records.ts';
import type { Trial } from './start/trial-watch.ts';

const AGAIN_MS = 10_000;
const LEFTOVER = /\.stuck-\d+$|^failed-/;

const trial = (): Trial | undefined =>
  (globalThis as { [name: symbol]: unknown })[Symbol.for('tarvesk.trial')] as Trial | undefined;

/**
 * Tells an older `start.mjs` of long work, such as a change of a large database. Otherwise it would end the program,
 * which answers nobody for more than five minutes.
 */
export function duringLongWork<T>(work: () => T): T {
  trial()?.pause?.(true);
  try {
    return work();
  } finally {
    trial()?.pause?.(false);
  }
}

type Place = Pick<Confirmation, 'profile' | 'app'>;

/** The update folder with the running release's record. Undefined when the release isn't on trial. */
const trialFolder = ({ profile, app }: Place): string | undefined =>
  profile.folders(app).find((folder) => readRecord<Pending>(folder, PENDING));

/** Nothing is installed while a release is on trial: the way back would lead to one that nobody has seen working. */
export const isOnTrial = (place: Place): boolean => trialFolder(place) !== undefined;

export interface Confirmation {
  readonly profile: Profile;
  /** The folder of the release. */
  readonly app: string;
  /** Whether the program answers on its own port. */
  readonly answers: () => Promise<boolean>;
  /** Whether a release is being prepared, whose files must stay. */
  readonly isStaging?: () => boolean;
  readonly afterMs?: number;
  readonly log: (line: string) => void;
}

function confirm(confirmation: Confirmation): void {
  const { profile, log } = confirmation;
  const folder = trialFolder(confirmation);
  const record = folder && readRecord<Pending>(folder, PENDING);
  if (!record || record.at !== trial()?.at) return;
  const { version = '' } = record;
  // The record goes first: without it no start brings the former release back.
  rmSync(join(folder, PENDING), { force: true });
  const { kept } = profile.texts;
  log(typeof kept === 'string' ? kept : kept(version));
  rmSync(join(folder, REFUSED), { force: true });
}

async function cleanUp(confirmation: Confirmation): Promise<void> {
  const { profile, app, isStaging, log } = confirmation;
  if (isOnTrial(confirmation)) return;
  for (const folder of profile.folders(app)) {
    const leftovers = (await readdir(folder).catch(() => [])).filter((name) => LEFTOVER.test(name));
    if (profile.cleansUp && !isStaging?.()) leftovers.push('prev', 'stage');
    for (const name of leftovers) await rmForce(join(folder, name), log);
  }
}

/** Keeps the release once it has run for the profile's time and answers. Returns a function that stops the waiting. */
export function confirmWhenWorking(confirmation: Confirmation): () => void {
  const { profile, answers, log, afterMs = profile.confirmMs } = confirmation;
  async function look(): Promise<void> {
    try {
      if (!(await answers())) return wait(Math.min(AGAIN_MS, afterMs));
      // The watch ends first. A program that works must not be ended because its record can't be removed.
      trial()?.passed();
      confirm(confirmation);
      await cleanUp(confirmation);
    } catch (error) {
      log(`обновление не подтверждено: ${error instanceof Error ? error.message : error}`);
    }
  }
  let timer: NodeJS.Timeout | undefined;
  function wait(ms: number): void {
    timer = setTimeout(() => void look(), ms);
    timer.unref();
  }
  wait(afterMs);
  return () => clearTimeout(timer);
}
