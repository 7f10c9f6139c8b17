/** `npm run bench [-- --json] [name …]`: prints each figure beside its floor; names choose groups. */
import { endAll } from './homeserver/process.ts';
import type { BenchRow } from './row.ts';

/**
 * Each group is a function that imports its module, so a run loads only the modules of the groups
 * it measures. The order of the keys is the order in which groups run and are listed in the help.
 */
const GROUPS: Record<string, () => Promise<{ run(): Promise<BenchRow[]> }>> = {
  crypto: () => import('./crypto.ts'),
  'catch-up': () => import('./catch-up.ts'),
  markup: () => import('./markup.ts'),
  'journal-page': () => import('./journal-page.ts'),
  attachments: () => import('./attachments.ts'),
  'member-removal': () => import('./member-removal.ts'),
  messages: () => import('./homeserver/messages.ts'),
  neighbours: () => import('./homeserver/neighbours.ts'),
  retention: () => import('./homeserver/retention.ts'),
  'quiet-chats': () => import('./homeserver/quiet-chats.ts'),
  rooms: () => import('./homeserver/rooms.ts'),
  sockets: () => import('./homeserver/sockets.ts'),
  start: () => import('./homeserver/start.ts'),
  federation: () => import('./homeserver/federation.ts'),
  media: () => import('./homeserver/media.ts'),
  drive: () => import('./drive.ts'),
  'bad-lines': () => import('./bad-lines.ts'),
  'dead-drop-node': () => import('./dead-drop-node.ts'),
  calls: () => import('./calls/relays.ts'),
};

const args = process.argv.slice(2);
if (args.includes('--help') || args.includes('-h')) {
  console.log(
    `npm run bench -- [--json] [name …]\n\nMeasures speeds beside their floors: ${Object.keys(GROUPS).join(', ')}`,
  );
  process.exit(0);
}
const asJson = args.includes('--json');
/**
 * Only words with two leading dashes are dropped here. Any other word, `-x` included, counts as a
 * group's name and must pass the check below.
 */
const chosen = args.filter((arg) => !arg.startsWith('--'));
/**
 * `Object.hasOwn` keeps inherited names such as `toString` from passing as groups.
 */
const unknown = chosen.filter((name) => !Object.hasOwn(GROUPS, name));
if (unknown.length > 0) {
  console.error(`unknown: ${unknown.join(', ')}; there are ${Object.keys(GROUPS).join(', ')}`);
  process.exit(1);
}

/**
 * Keeps about three significant digits: 1234.6 becomes `1235`, 0.01234 becomes `0.0123`.
 */
const short = (value: number): string => (value >= 100 ? value.toFixed(0) : value.toPrecision(3));

for (const [name, load] of Object.entries(GROUPS)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  // Groups run one after another. `endAll` is called even when loading or measuring fails, and the
  // error then stops the whole run.
  const rows = await load()
    .then(({ run }) => run())
    .finally(endAll);
  for (const row of rows) {
    const { unit, value, floor, ratio, aim } = row;
    // With `--json` each row is one line with its unrounded values.
    if (asJson) console.log(JSON.stringify(row));
    else {
      const figures = `${short(value)} ${unit}, floor ${short(floor)}, ratio ${ratio.toFixed(2)}`;
      console.log(`${row.name}: ${figures}${aim ? ` (aim ${aim})` : ''}`);
    }
  }
}
