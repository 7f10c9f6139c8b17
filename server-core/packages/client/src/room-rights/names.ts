/** What a room is called. */
export const defaultRoomName = (type: unknown): string => (type === 'channel' ? 'Канал' : 'Группа');

/** Such a text is an identifier and is never shown as a name: older clients once stored a room's id as one. */
export const looksLikeRoomId = (value: unknown): boolean =>
  typeof value === 'string' && /^![0-9a-f]{8,}(:|$)/i.test(value.trim());

export function displayRoomName(room: { name?: unknown; type?: unknown } | null | undefined): string {
  const name = typeof room?.name === 'string' ? room.name.trim() : '';
  return name && !looksLikeRoomId(name) ? name : defaultRoomName(room?.type);
}
