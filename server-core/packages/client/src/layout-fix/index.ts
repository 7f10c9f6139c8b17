/** Offers to correct a message that was typed with the wrong keyboard layout. Also a plain script for pages. */
export { score, toEn, toRu } from './score.ts';
export { judge, type Suggestion, suggest } from './suggest.ts';
