/** Control messages: packets of a call whose payload begins with 7, which media never does. */
export const CTRL = 7;

/** Asks the peer for a keyframe. */
export const CTRL_PLI = 1;
/** Two kinds of messages whose content belongs to the host app's media engine. */
export const CTRL_NACK = 2;
export const CTRL_REPORT = 3;
/**
 * The addresses at which the sender may be reached over UDP. The host hands them on:
 * `call.addPeerCandidates(payload.subarray(2))`.
 */
export const CTRL_CAND = 4;
/** Tells the other leg that this one is there, also while muted. Host apps don't see it. */
export const CTRL_ALIVE = 5;
/** The byte after `CTRL_ALIVE` when the sender hears the other side over UDP. */
export const HEARS_UDP = 1;

export const isControl = (payload: Uint8Array): boolean => payload[0] === CTRL;
