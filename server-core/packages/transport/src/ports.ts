/** The usual ports of call relays. */
export const STEALTH_PORT = 8810;
export const REFLECTOR_PORT = 8811;
export const UDP_RELAY_PORT = 8812;
