/** A node as a process of its own, with the options in its arguments. */
import { startNode } from '../src/start-node.ts';

await startNode(JSON.parse(process.argv[2] ?? '{}'));
process.send?.('ready');
// Nothing outlives the test, however that ends.
process.on('disconnect', () => process.exit());
