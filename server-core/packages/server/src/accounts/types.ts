/** What others use of the accounts. */
export interface Lockout {
  authLocked(key: string): boolean;
  authFail(key: string): void;
}
