/** What the programs of the network compute alike, byte for byte. Runs everywhere; nothing here reads or sends. */
export * from './blob.ts';
export * from './bootstrap.ts';
export * from './bootstrap-bundle.ts';
export * from './bootstrap-channels.ts';
export * from './drive-owner.ts';
export * from './endpoint.ts';
export * from './group-record.ts';
export * from './node-claim.ts';
export * from './node-proofs.ts';
export * from './node-record.ts';
export * from './padding.ts';
export * from './placement.ts';
export * from './proof-of-work.ts';
export * from './record-age.ts';
export * from './server-record.ts';
export * from './server-signature.ts';
export * from './signature.ts';
