/**
 * Lets a program go on when nobody reads its log any more. Otherwise each line would cause an error, the line about
 * that error would cause the next one, and so on without end.
 */
export function outliveLog(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}
