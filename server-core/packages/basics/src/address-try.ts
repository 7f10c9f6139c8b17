/**
 * How long one address of a host is tried before the next. In Node's own 250 ms no answer comes from the other side of the
 * world.
 */
export const ADDRESS_TRY_MS = 2000;
