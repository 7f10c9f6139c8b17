/** The name under which a room is shown. */
export const defaultRoomName = (type: unknown): string => (type === 'channel' ? 'Канал' : 'Группа');

/** Whether a room's name is only its id, as older clients have stored it. Users are shown another name then. */
export const looksLikeRoomId = (value: unknown): boolean =>
  typeof value === 'string' && /^![0-9a-f]{8,}(:|$)/i.test(value.trim());

export function displayRoomName(room: { name?: unknown; type?: unknown } | null | undefined): string {
  const name = typeof room?.name === 'string' ? room.name.trim() : '';
  return name && !looksLikeRoomId(name) ? name : defaultRoomName(room?.type);
}
