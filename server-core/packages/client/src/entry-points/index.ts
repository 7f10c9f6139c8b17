/** New addresses for the network's services when the old ones are blocked: a signed document, found in several places. */
export { BOOTSTRAP_DNS_NAME, DOH_RESOLVERS } from '../client/build.ts';
export * from './dns-text.ts';
export * from './document.ts';
export * from './search.ts';
