/** To move the page while it glides would stop it. */
const STILL = 150;
/** The finger is on its way when something opens: what it meant is somewhere else by then. */
const REACTION = 400;

/**
 * What loads above the last part of a page doesn't move that from where somebody reads it. Browsers keep no place by
 * themselves while what they hold on to is replaced, and some never do.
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

  /** It fills most of the window, and the person does nothing above it that makes room or takes it. */
  const isRead = (from: number) => {
    const { top: edge, height } = scroller.getBoundingClientRect();
    return scroller.scrollTop > 0 && from < edge + height / 2 && !isUsedAbove;
  };
  // It tells at once, too, when the page has been laid out anyway.
  const sizes = new ResizeObserver(() => {
    // Behind another page nothing has a place.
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
