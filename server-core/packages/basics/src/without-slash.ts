/** An address from somebody's settings, so that a path can follow it. */
export const withoutSlash = (address: string): string => address.trim().replace(/\/+$/, '');
