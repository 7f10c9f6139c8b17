/**
 * Lets a program go on when nobody reads its log any more. Each line would then be an uncaught error, which is logged
 * with a line that fails as well, and so on without end.
 */
export function outliveLog(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}
