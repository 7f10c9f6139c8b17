/** What all updaters agree on: signed manifests, versions, mirrors. */
export * from './build-settings.ts';
export * from './manifest.ts';
export * from './mirrors.ts';
export * from './version-order.ts';
