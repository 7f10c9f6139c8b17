/** Opens what was sealed with a room's key, and finds the key that everybody in the room holds now. */
import { decryptBlob } from '@tarvesk/crypto';
import { hexToBytes } from '@tarvesk/crypto/bytes';
import { type Fields, isFields } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import { isSharedKeyGroup, type RoomView } from '../room-view.ts';
import type { RoomKey } from '../shared-key/sending.ts';

const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** Null when the key does not fit, or what it opens is no object. */
export function openObject(key: string, nonce: string, ct: string): Fields | null {
  try {
    const opened = decryptBlob(hexToBytes(key), hexToBytes(nonce), hexToBytes(ct));
    const object: unknown = JSON.parse(decoder.decode(opened));
    return isFields(object) ? object : null;
  } catch {
    return null;
  }
}

/** For content that everybody in the room may read; null when this device can have no such key. */
export const rootKey = (c: Pick<Client, '_gkKeyFor' | 'rooms'>, room: RoomView): Promise<RoomKey | null> =>
  isSharedKeyGroup(room) ? c._gkKeyFor(room) : c.rooms.writingKey(room);
