/** Whether this answer will stay the same: silence, a busy server and a proxy's page say nothing about what was asked. */
export function isFinal(refusal: unknown): boolean {
  const status = refusal instanceof Error && 'status' in refusal ? Number(refusal.status) : 0;
  return status >= 400 && status < 500 && status !== 408 && status !== 429;
}
