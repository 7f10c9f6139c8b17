/**
 * Lets a program go on when nobody reads its log any more. Each line fails then, as an uncaught error; a program that logs
 * those would write the next line, and so on without end.
 */
export function outliveLog(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}
