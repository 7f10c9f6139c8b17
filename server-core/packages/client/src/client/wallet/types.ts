/** The account's money at the network's wallet service. The homeserver's demonstration wallet is something else. */
import type { ErrorCode } from '@tarvesk/basics';
import type { KeyPair } from '@tarvesk/crypto/primitives';
import type { Fields } from '@tarvesk/wire';
import type { BankCheckRecord } from './roll-call.ts';

export interface SignedOptions {
  /**
   * Set for orders that move money. If it is unknown whether one was carried out, it is not signed again. It fails with
   * the code "outcome-unknown", and only the history can tell.
   */
  readonly isPayment?: boolean;
}

export interface BankHistory {
  readonly balance: number;
  readonly ops: unknown[];
  readonly more?: boolean;
  /** Why the history could not be read. Then `ops` is empty and the balance 0. */
  readonly error?: string;
  readonly code?: ErrorCode;
}

/** The members of `TarveskClient` for host apps. */
export interface WalletMembers {
  /** Addresses of the wallet service, in the order in which they are tried. The host app sets them after each start. */
  bankBases: string[];
  /** Time limits in ms. `_bankLastMs` is for the last address, `_bankTryMs` for each one before it. */
  _bankLastMs: number;
  _bankTryMs: number;
  setBankBases(list: readonly unknown[]): void;

  tovelPubHex(): string;

  /** Registers the account at the wallet service. Never throws; false when that has failed. */
  bankRegister(): Promise<boolean>;
  /** Registers the account once and confirms it now and then. The host stores `rec` from call to call. */
  bankCheckIn(
    rec: unknown,
    now?: number,
  ): Promise<{ rec: BankCheckRecord | null; ran: boolean; ok: boolean }>;

  /** The account's balance. It is 0 also when the service gives no answer. */
  bankBalance(): Promise<number>;
  wallet(): Promise<{ balance: number; tx: never[] }>;
  /** Reads the history. `before` is the id of the oldest entry that is shown: only older ones are read. */
  bankHistory(options?: { before?: unknown; limit?: number }): Promise<BankHistory>;
  /** Transfers money to another user. If it throws, nothing was transferred, except with the code "outcome-unknown". */
  sendTovels(to: string, amount: number): Promise<{ ok: true; balance: number }>;
  buyTovels(amount: number, method?: string, extra?: unknown): Promise<Fields>;
  tovelsPayUrl(ref: unknown): Promise<Fields>;
  cryptoStatus(ref: unknown): Promise<Fields>;

  xmrWalletCreate(label?: unknown): Promise<Fields>;
  xmrWalletList(): Promise<Fields>;
  xmrWalletRename(walletId: unknown, label: unknown): Promise<Fields>;
  xmrWalletAddress(walletId: unknown): Promise<Fields>;
  xmrWalletHistory(walletId: unknown): Promise<Fields>;
  /** Sends Monero between two wallets that the service keeps. */
  xmrSendInternal(transfer: {
    fromWalletId: unknown;
    toUser: unknown;
    toWalletId?: unknown;
    amount: number;
  }): Promise<Fields>;
  xmrSendExternal(payment: { fromWalletId: unknown; address: unknown; amount: number }): Promise<Fields>;
  xmrResolve(username: unknown): Promise<Fields>;

  // What operators of exits and drive nodes earn
  partnerInfo(): Promise<Fields>;
  partnerWithdraw(tovels: number, details?: unknown): Promise<Fields>;
  partnerDeposit(action?: 'lock' | 'return'): Promise<Fields>;
  partnerDriveSettle(): Promise<Fields>;

  /** Binds a dead-drop node to the account, which then gets what the node earns. `code` was made by the node. */
  bindNode(code: unknown): Promise<{ ok: true; relayId: unknown }>;
  bankMyNodes(): Promise<{ balance: number; nodes: unknown[] }>;
}

/** For other areas of the client. Host apps don't see it. */
export interface Bank {
  /** Asks the service. Resolves with the answer of the first address that has reached it, whatever the status. */
  fetch(path: string, options?: RequestInit): Promise<Response>;
  noteClock(reply: Response): void;
  signed(path: string, fields: Fields, options?: SignedOptions): Promise<Fields>;
  key(): { readonly priv: Uint8Array; readonly pub: KeyPair['publicKey'] };
  sign(text: string, key?: Uint8Array): string;
  ensureRegistered(): Promise<void>;
}
