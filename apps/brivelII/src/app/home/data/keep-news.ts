/**
 * The time in milliseconds after scrolling during which the position isn't corrected, because this would stop the
 * movement.
 */
const STILL = 150;
/**
 * The time in milliseconds for which taps are ignored after the page has moved. People may have wanted to tap on
 * something else.
 */
const REACTION = 400;

/**
 * Keeps the last part of a page, the news, in place when something above it is loaded or changes its height. Browsers
 * don't always do this themselves. Returns a function to stop it.
 */
export function keepNews(page: HTMLElement, scroller: HTMLElement): () => void {
  const news = page.lastElementChild as HTMLElement | null;
  if (!news) return () => undefined;

  const place = () => news.getBoundingClientRect().top;
  let top: number | undefined;
  let own = 0;
  let glidedAt = 0;
  let isUsedAbove = false;
  let held: ReturnType<typeof setTimeout>;

  /**
   * Whether the person is reading the news: it fills most of the screen, and they haven't just tapped on something
   * above.
   */
  const isRead = (from: number) => {
    const { top: edge, height } = scroller.getBoundingClientRect();
    return scroller.scrollTop > 0 && from < edge + height / 2 && !isUsedAbove;
  };
  // A `ResizeObserver` also notices changes before the page is drawn.
  const sizes = new ResizeObserver(() => {
    // Ignore changes while another page covers this one, because nothing has a position then.
    if (!scroller.clientHeight) return;
    top ??= place();
    const moved = place() - top;
    if (Math.abs(moved) >= 1) {
      if (isRead(top) && performance.now() - glidedAt > STILL) {
        scroller.scrollTop += moved;
        own = scroller.scrollTop;
      } else {
        news.style.pointerEvents = 'none';
        clearTimeout(held);
        held = setTimeout(() => (news.style.pointerEvents = ''), REACTION);
      }
    }
    top = place();
  });
  const watch = () => {
    for (const part of page.children) {
      if (part !== news) {
        sizes.observe(part);
      }
    }
  };
  const parts = new MutationObserver(watch);
  const ends = new AbortController();
  const listener = { passive: true, signal: ends.signal };
  const onScroll = () => {
    top = place();
    if (scroller.scrollTop === own) return;
    own = scroller.scrollTop;
    glidedAt = performance.now();
    isUsedAbove = false;
  };
  const onTouch = ({ target }: Event) => (isUsedAbove = !news.contains(target as Node));
  watch();
  parts.observe(page, { childList: true });
  scroller.addEventListener('scroll', onScroll, listener);
  for (const name of ['pointerdown', 'keydown']) {
    page.addEventListener(name, onTouch, listener);
  }
  return () => {
    sizes.disconnect();
    parts.disconnect();
    ends.abort();
  };
}
