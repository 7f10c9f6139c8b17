#!/usr/bin/env node
/** Starts the UDP relay node. */
import { guardFirst } from '@tarvesk/updates/guard-first';

await guardFirst(import.meta.url);
const { runUdpNode } = await import('../src/udp-node/main.ts');
await runUdpNode(import.meta.url);
