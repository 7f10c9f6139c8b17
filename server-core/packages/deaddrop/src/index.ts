/** A dead-drop node as a part of another program. */

export { formatBytes, formatUptime, PAGE_SCRIPT, TEXTS } from './http/page-script.ts';
export { BOOT_PUB, type NodeOptions } from './settings.ts';
export { type NodeHandle, startNode, VERSION } from './start-node.ts';
export { stealthFetch } from './stealth/fetch.ts';
