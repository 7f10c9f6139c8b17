/** What `ingest` returns when an item waits in the undecrypted buffer: its position must not be registered yet. */
export const PARKED: unique symbol = Symbol('parked');
