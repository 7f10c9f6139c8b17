/** Ciphertexts as clients send them, and the key that a closed section asks for. */
import type { Fields } from '@tarvesk/wire';
import { asText } from '@tarvesk/wire';
import type { RoomRecord } from '../rooms/index.ts';
import { secById } from '../sections/index.ts';
import { Refusal, type RoomOpResult, refuse } from './context.ts';

const CT_MAX = 2 * 1024 * 1024;
export const ID_MAX = 128;

export interface Sealed {
  readonly epoch: number;
  readonly ct: string;
  readonly nonce: string;
}

/** Refuses with `tooLarge` what can't be stored. */
export function readSealed({ epoch, ct, nonce }: Fields, tooLarge: string): Sealed {
  if (typeof ct !== 'string' || ct.length > CT_MAX || asText(nonce).length > ID_MAX) {
    throw new Refusal(refuse(413, tooLarge));
  }
  return { epoch: Number(epoch) || 0, ct, nonce: asText(nonce) };
}

/** A text in a closed section is sealed with that section's key of its current epoch; null when this one is. */
export function sectionKeyRefusal(
  room: RoomRecord,
  sec: string,
  { sk, epoch }: Fields,
  { whileStale = false } = {},
): RoomOpResult | null {
  const section = secById(room, sec);
  const current = section?.keyEpoch ?? 1;
  const isUsable = section !== null && (whileStale || !section.keyStale);
  if (isUsable && sk && Number(epoch) === current) return null;
  const text = 'Подпапка закрыта: нужен её ключ текущей эпохи';
  return refuse(409, text, 'sec-epoch', { sec, epoch: current });
}
