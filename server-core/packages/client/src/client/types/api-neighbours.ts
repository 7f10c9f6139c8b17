/**
 * What the client calls of areas that are still to come. This package does not provide these members yet: call them as
 * `c.member?.(...)` and go on without them.
 */
interface DriveMembers {
  /** Opens the account's drive backups. */
  _driveKey(): Uint8Array;
  driveForget(chunkIds: readonly string[]): Promise<unknown>;
}

export type NeighbourApi = Partial<DriveMembers>;
