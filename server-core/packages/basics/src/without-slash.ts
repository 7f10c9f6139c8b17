/** Removes the slashes at the end of an address, so that a path can follow it. */
export const withoutSlash = (address: string): string => address.trim().replace(/\/+$/, '');
