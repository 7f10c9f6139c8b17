/** The database file for a configured store path; none means a database in memory. */
export function dbPathFor(path: string): string {
  if (!path || /\.(sqlite|db)$/.test(path)) return path;
  return path.endsWith('.json') ? `${path.slice(0, -'.json'.length)}.sqlite` : `${path}.sqlite`;
}
