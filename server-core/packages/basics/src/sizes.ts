export const KIB = 1024;
export const MIB = 1024 * KIB;
export const GIB = 1024 * MIB;

/** Of a new one, in characters. */
export const SHORTEST_PASSWORD = 8;
