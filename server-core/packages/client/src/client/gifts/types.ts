/** Gifts: users buy them at the wallet service, and the chat tells of them. */
import type { Fields } from '@tarvesk/wire';

export type GiftFile =
  | { readonly type: 'lottie'; readonly mime: 'application/json'; readonly text: string }
  | { readonly type: string; readonly mime: string; readonly bytes: Uint8Array; readonly b64: string };

export interface GiftSent {
  readonly ok: true;
  readonly balance: number;
  readonly gift: Fields;
  /** Null: the recipient has the gift, but the message about it was not sent. */
  readonly msgId: string | null;
}

export interface GiftMembers {
  giftCatalog(): Promise<Fields>;
  sendGift(to: string, gift: { giftId: number; msg?: string; anon?: boolean }): Promise<GiftSent>;
  /** `h`: the hash of the animation. */
  giftMedia(h: string): Promise<GiftFile>;
  /** The gifts of a user that everybody may see. */
  giftsOf(userId: string): Promise<unknown[]>;
  myGifts(): Promise<Fields>;
  giftsSent(): Promise<unknown[]>;
  /** Turns a gift back into a part of its price. */
  convertGift(id: number): Promise<Fields>;
  hideGift(id: number, hidden: boolean): Promise<Fields>;
}
