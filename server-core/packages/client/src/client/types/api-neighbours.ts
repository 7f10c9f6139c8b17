/**
 * What the client calls of areas that are still to come. This package does not provide these members yet: call them as
 * `c.member?.(...)` and go on without them.
 */
interface DriveMembers {
  /** Opens the account's drive backups. */
  _driveKey(): Uint8Array;
  driveForget(chunkIds: readonly string[]): Promise<unknown>;
}

interface WalletMembers {
  tovelPubHex(): string;
  /** Resolves with the new balance; a failure raises, and then nothing was transferred. */
  sendTovels(to: string, amount: number): Promise<unknown>;
}

export type NeighbourApi = Partial<DriveMembers & WalletMembers>;
