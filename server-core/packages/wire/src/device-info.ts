/** The facts about a device that the account's other devices are shown. */
export const DEVICE_INFO_FIELDS = ['kind', 'os', 'model', 'host', 'app', 'ver'] as const;

export type DeviceInfo = { [field in (typeof DEVICE_INFO_FIELDS)[number]]?: string };
