/**
 * How long a program waits for one address of a host before it tries the next. Node's own 250 ms are too short for an
 * answer from the other side of the world.
 */
export const ADDRESS_TRY_MS = 2000;
