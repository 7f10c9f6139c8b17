/** A homeserver's process that behaves as its argument says. */
const [behaviour] = process.argv.slice(2);

process.on('message', () => {
  if (behaviour === 'deaf') return;
  process.disconnect();
  // Its work takes longer than a deaf one would be given.
  setTimeout(() => process.exit(0), behaviour === 'slow' ? 1400 : 10);
});
if (behaviour === 'fails') process.exit(3);
console.log('Привет');
process.send?.({ type: 'ready', info: { running: true, users: process.pid } });
