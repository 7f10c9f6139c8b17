/** What a device tells its account's other devices about itself. */
export const DEVICE_INFO_FIELDS = ['kind', 'os', 'model', 'host', 'app', 'ver'] as const;

export type DeviceInfo = { [field in (typeof DEVICE_INFO_FIELDS)[number]]?: string };
