/**
 * Runs a background job or a host's callback. Its failure, now or later, must not end the host's process: jobs are
 * repeated by their next trigger, and a host knows its own failures.
 */
export async function attempt(job: () => unknown): Promise<void> {
  try {
    await job();
  } catch {}
}
