/** Draws the title bar, by which the window is dragged, and shows scrollbars only while something scrolls. */
const SHOWN_MS = 1000;

document.documentElement.classList.toggle('mac', /Macintosh|Mac OS X/.test(navigator.userAgent));

const bar = document.createElement('div');
bar.id = 'tk-bar';
bar.textContent = document.title;
document.body.prepend(bar);

const timers = new WeakMap<Element, number>();

document.addEventListener(
  'scroll',
  ({ target }) => {
    const scrolled = target instanceof Element ? target : document.body;
    scrolled.classList.add('tk-scrolling');
    window.clearTimeout(timers.get(scrolled));
    timers.set(
      scrolled,
      window.setTimeout(() => scrolled.classList.remove('tk-scrolling'), SHOWN_MS),
    );
  },
  { capture: true, passive: true },
);
