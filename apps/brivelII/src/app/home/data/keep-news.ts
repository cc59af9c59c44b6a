/**
 * How long after scrolling the position isn't corrected, because a correction would stop the movement.
 */
const SCROLL_END_MS = 150;
/** How long taps are ignored after the page has moved. People may have wanted to tap on something else. */
const IGNORE_TAPS_MS = 400;

/**
 * Keeps the last part of a page, the news, in place when something above it is loaded or changes its height. Browsers
 * don't always do this themselves. Returns a function to stop it.
 */
export function keepNewsInPlace(page: HTMLElement, scroller: HTMLElement): () => void {
  const news = page.lastElementChild as HTMLElement | null;
  if (!news) return () => undefined;

  const newsPosition = new NewsPosition(page, scroller, news);
  newsPosition.startWatching();
  return () => newsPosition.stopWatching();
}

class NewsPosition {
  private previousTop?: number;
  private previousScrollTop = 0;
  private scrolledAt = 0;
  private hasTappedAboveNews = false;
  private tapTimer?: ReturnType<typeof setTimeout>;

  // A `ResizeObserver` also notices changes before the page is drawn.
  private readonly sizeObserver = new ResizeObserver(() => this.handleMovedNews());
  private readonly partsObserver = new MutationObserver(() => this.observePartsAboveNews());
  private readonly listeners = new AbortController();

  constructor(
    private readonly page: HTMLElement,
    private readonly scroller: HTMLElement,
    private readonly news: HTMLElement,
  ) {}

  startWatching(): void {
    this.observePartsAboveNews();
    this.partsObserver.observe(this.page, { childList: true });

    const options = { passive: true, signal: this.listeners.signal };
    this.scroller.addEventListener('scroll', () => this.handleScroll(), options);
    for (const eventName of ['pointerdown', 'keydown']) {
      this.page.addEventListener(eventName, ({ target }) => this.handleTap(target as Node), options);
    }
  }

  stopWatching(): void {
    this.sizeObserver.disconnect();
    this.partsObserver.disconnect();
    this.listeners.abort();
  }

  private observePartsAboveNews(): void {
    for (const part of this.page.children) {
      if (part !== this.news) {
        this.sizeObserver.observe(part);
      }
    }
  }

  private measureTop(): number {
    return this.news.getBoundingClientRect().top;
  }

  /** Scrolls the page if the news have moved while the person is reading them. */
  private handleMovedNews(): void {
    // While another page covers this one, it has no height, and nothing has a position.
    if (!this.scroller.clientHeight) return;

    const previousTop = this.previousTop ?? this.measureTop();
    const movedBy = this.measureTop() - previousTop;
    const hasMoved = Math.abs(movedBy) >= 1;
    const isScrolling = performance.now() - this.scrolledAt <= SCROLL_END_MS;
    if (hasMoved && this.isReadingNews(previousTop) && !isScrolling) {
      this.scroller.scrollTop += movedBy;
      this.previousScrollTop = this.scroller.scrollTop;
    } else if (hasMoved) {
      this.ignoreTapsForMoment();
    }
    this.previousTop = this.measureTop();
  }

  /** Whether the news fill most of the screen, and the person hasn't just tapped on something above them. */
  private isReadingNews(newsTop: number): boolean {
    const { top, height } = this.scroller.getBoundingClientRect();
    const middleOfScreen = top + height / 2;
    const hasScrolled = this.scroller.scrollTop > 0;
    return hasScrolled && newsTop < middleOfScreen && !this.hasTappedAboveNews;
  }

  private ignoreTapsForMoment(): void {
    this.news.style.pointerEvents = 'none';
    clearTimeout(this.tapTimer);
    this.tapTimer = setTimeout(() => (this.news.style.pointerEvents = ''), IGNORE_TAPS_MS);
  }

  private handleScroll(): void {
    this.previousTop = this.measureTop();
    // Ignore the scrolling of `handleMovedNews`.
    if (this.scroller.scrollTop === this.previousScrollTop) return;

    this.previousScrollTop = this.scroller.scrollTop;
    this.scrolledAt = performance.now();
    this.hasTappedAboveNews = false;
  }

  private handleTap(target: Node): void {
    this.hasTappedAboveNews = !this.news.contains(target);
  }
}
