/** Who a room message addresses. */
const MAX_MENTIONS = 50;
const EVERYBODY = '*';
const USER_ID = /^[^\s@]+:[^\s@:]+$/;

const asText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

/** The usable entries of a mention list, at most 50; null when there are none. */
export function mentionsRef(list: unknown): string[] | null {
  if (!Array.isArray(list)) return null;
  const mentions = new Set<string>();
  for (const entry of list) {
    const id = asText(entry).trim().slice(0, 256);
    if (id === EVERYBODY || USER_ID.test(id)) mentions.add(id);
    if (mentions.size === MAX_MENTIONS) break;
  }
  return mentions.size > 0 ? [...mentions] : null;
}
