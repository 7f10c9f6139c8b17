/** Signed manifests, versions and mirrors, as all updaters use them. */

export { cmpVersion, isNewer } from '@tarvesk/basics';
export * from './build-settings.ts';
export * from './manifest.ts';
export * from './mirrors.ts';
