/** The node's program, as a service starts it. */
import { guardFirst } from '@tarvesk/updates/guard-first';

await guardFirst(import.meta.url);
const { runConsole } = await import('./console.ts');
await runConsole();
