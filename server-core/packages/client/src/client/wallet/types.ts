/** The account's money at the network's wallet service. The homeserver's demonstration wallet is something else. */
import type { ErrorCode } from '@tarvesk/basics';
import type { KeyPair } from '@tarvesk/crypto/primitives';
import type { Fields } from '@tarvesk/wire';
import type { BankCheckRecord } from './roll-call.ts';

export interface SignedOptions {
  /**
   * The operation moves money: it is never signed a second time while the first request may have been carried out. The code
   * "outcome-unknown" then says that only the history can tell.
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
  /** Time limits for the last address, and for each other one, ms. */
  _bankLastMs: number;
  _bankTryMs: number;
  setBankBases(list: readonly unknown[]): void;

  tovelPubHex(): string;

  /** Never throws. False: the account is not on record. */
  bankRegister(): Promise<boolean>;
  /** Registers every account once and confirms it now and then. The host stores `rec`. */
  bankCheckIn(
    rec: unknown,
    now?: number,
  ): Promise<{ rec: BankCheckRecord | null; ran: boolean; ok: boolean }>;

  /** 0 also when the service gives no answer. */
  bankBalance(): Promise<number>;
  wallet(): Promise<{ balance: number; tx: never[] }>;
  /** Reads entries that are older than `before`, the id of the oldest one that is shown. */
  bankHistory(options?: { before?: unknown; limit?: number }): Promise<BankHistory>;
  /** If this throws, nothing was transferred, except with the code "outcome-unknown". */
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

  /** Binds a dead-drop node, which has made the code, to the account. The account then gets what the node earns. */
  bindNode(code: unknown): Promise<{ ok: true; relayId: unknown }>;
  bankMyNodes(): Promise<{ balance: number; nodes: unknown[] }>;
}

/** For other areas of the client. Host apps don't see it. */
export interface Bank {
  /** Resolves with the answer of the first address that reached the service, whatever its status. */
  fetch(path: string, options?: RequestInit): Promise<Response>;
  noteClock(reply: Response): void;
  signed(path: string, fields: Fields, options?: SignedOptions): Promise<Fields>;
  key(): { readonly priv: Uint8Array; readonly pub: KeyPair['publicKey'] };
  sign(text: string, key?: Uint8Array): string;
  ensureRegistered(): Promise<void>;
}
