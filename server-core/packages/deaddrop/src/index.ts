/** A dead-drop node as a part of another program. */

export { FORMATS_SCRIPT, formatBytes, formatUptime } from './http/formats.ts';
export { BOOT_PUB, type NodeOptions } from './settings.ts';
export { type NodeHandle, startNode, VERSION } from './start-node.ts';
export { stealthFetch } from './stealth/fetch.ts';
