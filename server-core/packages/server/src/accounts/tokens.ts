/** Session tokens. */
import { randomHex } from '@tarvesk/crypto/bytes';

export { tokHash } from '../store/index.ts';

export const newToken = (): string => randomHex(32);
