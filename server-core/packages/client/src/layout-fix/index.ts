/** Offers to correct a message that was typed with the wrong keyboard layout. Pages can load it as a plain script. */
export { score, toEn, toRu } from './score.ts';
export { judge, type Suggestion, suggest } from './suggest.ts';
