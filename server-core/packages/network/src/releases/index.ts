/** What all updaters agree on: signed manifests, versions, mirrors. */

export { cmpVersion, isNewer } from '@tarvesk/basics';
export * from './build-settings.ts';
export * from './manifest.ts';
export * from './mirrors.ts';
