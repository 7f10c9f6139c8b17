/**
 * How long one address of a host is tried before the next. Node's own 250 ms are less than the way around the world: a
 * host whose second address can't be reached from here could then not be reached at all.
 */
export const ADDRESS_TRY_MS = 2000;
