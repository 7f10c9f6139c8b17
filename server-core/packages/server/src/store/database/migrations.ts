/** One-time changes of rows that older versions wrote. */
import { tokHash } from '../accounts/token-hash.ts';
import type { StoreCore } from './core.ts';

export function migrate(core: StoreCore): void {
  hashPlainTokens(core);
  if (core._meta('rseq:v1')) return;
  core._tx(() => {
    numberPosts(core);
    core._meta('rseq:v1', String(core.now()));
  });
}

/** Idle logins of older versions would otherwise lie in the database in the clear for ever. */
function hashPlainTokens(core: StoreCore): void {
  core._tx(() => {
    // All texts but those that begin with "h:", as ranges of the key.
    const plain = core._p("SELECT token FROM tokens WHERE token < 'h:' OR token >= 'h;'").all();
    for (const { token } of plain) {
      if (typeof token !== 'string') continue;
      core._p('UPDATE OR IGNORE tokens SET token = ? WHERE token = ?').run(tokHash(token), token);
      core._p('DELETE FROM tokens WHERE token = ?').run(token);
    }
  });
}

/** Continues each room's numbering over its posts that have no number yet, in the order of their `seq`. */
export function numberPosts(core: StoreCore): void {
  core._once('CREATE TEMP TABLE unnumbered (seq INTEGER PRIMARY KEY, roomId TEXT, rseq INTEGER)').run();
  core
    ._once(`
      INSERT INTO unnumbered
      SELECT seq, roomId, row_number() OVER (PARTITION BY roomId ORDER BY seq) + max(
        coalesce((SELECT max(rseq) FROM channel_posts AS numbered WHERE numbered.roomId = posts.roomId), 0),
        coalesce((SELECT CAST(v AS INTEGER) FROM meta WHERE k = 'rseq:' || posts.roomId), 0))
      FROM channel_posts AS posts WHERE rseq IS NULL AND roomId IS NOT NULL`)
    .run();
  core
    ._once(`
      UPDATE channel_posts SET
        rseq = unnumbered.rseq,
        data = json_set(
          CASE WHEN json_valid(data) AND data LIKE '{%' THEN data ELSE '{}' END, '$.rseq', unnumbered.rseq)
      FROM unnumbered WHERE unnumbered.seq = channel_posts.seq`)
    .run();
  core
    ._once(`
      INSERT INTO meta (k, v) SELECT 'rseq:' || roomId, max(rseq) FROM unnumbered WHERE true GROUP BY roomId
      ON CONFLICT (k) DO UPDATE SET v = excluded.v`)
    .run();
  core._once('DROP TABLE unnumbered').run();
}
