/** The database file for the configured path. Without a path the database is held in memory. */
export function dbPathFor(path: string): string {
  if (!path || /\.(sqlite|db)$/.test(path)) return path;
  return path.endsWith('.json') ? `${path.slice(0, -'.json'.length)}.sqlite` : `${path}.sqlite`;
}
