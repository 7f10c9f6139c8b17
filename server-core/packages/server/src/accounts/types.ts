export interface Lockout {
  authLocked(key: string): boolean;
  authFail(key: string): void;
}
