import {
  afterRenderEffect,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  signal,
  type Signal,
} from '@angular/core';

/** The height of the area that is drawn above and below the visible part, as a multiple of the visible height. */
const AHEAD = 1;
/**
 * The part of this area that may be missing before more rows are drawn. Drawing several rows at once keeps scrolling
 * smooth.
 */
const MISSING = 0.2;
/** The time in milliseconds without a movement after which scrolling has ended. */
const STILL = 150;
const GLIDE = 300;
/** The height in pixels of the space below a row. If only this space is still visible, the row counts as invisible. */
const SPACE = 12;

export interface LongListOptions<Row> {
  rows: Signal<readonly Row[]>;
  key: (row: Row) => unknown;
  /** The estimated height of a row that has never been drawn. */
  height: (row: Row) => number;
  scroller: Signal<ElementRef<HTMLElement> | undefined>;
  /**
   * Contains an element for each row of `drawn()`. Its first and last child are empty elements that take the place of
   * all other rows.
   */
  body: Signal<ElementRef<HTMLElement> | undefined>;
  /** Returns true for a row that can always be scrolled to the top, even if there are few rows below it. */
  reaches?: (row: Row) => boolean;
  /** The height of anything that covers the top of the list, such as a fixed header. */
  covered?: () => number;
  /** The current filter and order of the list. When it changes, the list scrolls back to the top. */
  view?: () => unknown;
  /** Called when people scroll and another row reaches the top. */
  scrolled?: (row: Row) => void;
}

/**
 * A list for thousands of rows with different heights. It only draws those near the visible part. The visible rows
 * don't move when others above them are added, removed or resized. Create it in the constructor of a component.
 */
export class VirtualList<Row> {
  private readonly range = signal({ start: 0, end: 0 });
  readonly drawn = computed(() => this.options.rows().slice(this.range().start, this.range().end));

  private list: readonly Row[] = [];
  private view?: unknown;
  private places = new Map<unknown, number>();
  /** The rows that are in the page now. `range` can already contain the next ones. */
  private shown = { start: 0, end: 0 };
  private readonly heights = new Map<unknown, number>();
  /** The heights of all rows, in their order. */
  private sizes: number[] = [];
  /** The position of each row, followed by the end of the list. */
  private offsets = [0];
  /**
   * The distance in pixels between the rows and their positions in `offsets`. It is corrected when scrolling has ended,
   * because a change of `scrollTop` would stop the movement.
   */
  private shift = 0;
  /** The index of the row that can always be scrolled to the top, or -1. */
  private reaching = -1;
  private width = 0;
  /** The last known `scrollTop`. */
  private stood = 0;
  private still?: ReturnType<typeof setTimeout>;
  private readonly resizes = new ResizeObserver(() => this.measure());
  private readonly observed = new WeakSet<Element>();
  private glide = 0;
  private isGliding = false;
  private told?: Row;
  /** Until this time, movements were caused by the code and not by the person. */
  private quietUntil = 0;

  constructor(private readonly options: LongListOptions<Row>) {
    afterRenderEffect(() => {
      const rows = options.rows();
      this.drawn();
      this.shown = this.range();
      if (!options.body() || !this.element) return;

      const view = options.view?.();
      if (rows !== this.list) {
        this.take(rows, view !== this.view);
      }
      this.view = view;
      this.measure();
    });
    effect((onCleanup) => {
      const { element } = this;
      // Draw the rows when the list gets its height. In a dialog, this happens after the opening animation.
      const sizes = new ResizeObserver(() => this.update());
      if (element) {
        sizes.observe(element);
      }
      onCleanup(() => sizes.disconnect());
      const on = (name: string, heard: () => void) => {
        element?.addEventListener(name, heard, { passive: true });
        onCleanup(() => element?.removeEventListener(name, heard));
      };
      on('scroll', () => this.onScroll());
      for (const name of ['touchstart', 'wheel', 'pointerdown', 'keydown']) {
        on(name, () => this.onTouch());
      }
    });
    inject(DestroyRef).onDestroy(() => {
      this.resizes.disconnect();
      clearTimeout(this.still);
      this.glide++;
    });
  }

  /** Returns the distance in pixels between a row and the top of the visible part. It is negative for rows above. */
  distanceTo(key: unknown): number | undefined {
    const index = this.places.get(key);
    return index === undefined ? undefined : this.topOf(index) - this.top;
  }

  private onScroll(): void {
    this.stood = this.element?.scrollTop ?? 0;
    this.update();
    this.tell();
    clearTimeout(this.still);
    this.still = setTimeout(() => this.end(), STILL);
  }

  /** Stops an automatic movement when the person touches the list or uses the wheel. */
  private onTouch(): void {
    this.glide++;
    this.isGliding = false;
    this.quietUntil = 0;
  }

  /** Scrolls a row to the top. Returns false if the person scrolls elsewhere in the meantime. */
  async show(key: unknown, { margin = 0, glides = true } = {}): Promise<boolean> {
    const turn = ++this.glide;
    const isOver = () => turn !== this.glide || !this.element?.clientHeight;
    const place = () =>
      Math.max(0, this.topOf(this.places.get(key) ?? 0) + this.before - this.covered - margin);
    if (!this.element || !this.places.has(key)) return false;

    this.isGliding = true;
    this.settle();
    // If the row is far away, jump near it first, so that the rows in between needn't be drawn.
    const far = this.element.clientHeight;
    const way = place() - this.element.scrollTop;
    if (Math.abs(way) > far || !glides) {
      await this.jump(place() - (glides ? Math.sign(way) * far : 0));
    }
    const calm = !glides || matchMedia('(prefers-reduced-motion: reduce)').matches;
    const from = this.element.scrollTop;
    const begun = performance.now();
    for (let part = calm ? 1 : 0; part < 1 && !isOver();) {
      await frame();
      part = Math.min(1, (performance.now() - begun) / GLIDE);
      this.element.scrollTop = from + (place() - from) * (1 - (1 - part) ** 3);
      this.update();
    }
    // Correct the position, because new rows may be higher than estimated.
    for (let turns = 0; turns < 4 && !isOver(); turns++) {
      this.settle();
      if (Math.abs(place() - this.element.scrollTop) < 1) break;
      await this.jump(place());
    }
    if (turn !== this.glide) return false;

    this.isGliding = false;
    this.quietUntil = performance.now() + 2 * STILL;
    return true;
  }

  private get element(): HTMLElement | undefined {
    return this.options.scroller()?.nativeElement;
  }

  /** The height of everything above the list that scrolls with it. */
  private get before(): number {
    const { element } = this;
    const body = this.options.body()?.nativeElement;
    if (!element || !body) return 0;
    return body.getBoundingClientRect().top - element.getBoundingClientRect().top + element.scrollTop;
  }

  private get top(): number {
    return (this.element?.scrollTop ?? 0) - this.before + this.covered;
  }

  private get covered(): number {
    return this.options.covered?.() ?? 0;
  }

  /** Returns the position of a row. After filtering, the index may be beyond the end of the list. */
  private topOf(index: number): number {
    return (this.offsets[Math.min(index, this.list.length)] ?? 0) + this.shift;
  }

  private indexAt(place: number): number {
    let [low, high] = [0, this.list.length - 1];
    while (low < high) {
      const middle = (low + high + 1) >> 1;
      if (this.topOf(middle) <= place) {
        low = middle;
      } else {
        high = middle - 1;
      }
    }
    return low;
  }

  /**
   * Replaces the rows. The row at the top keeps its position, or the next one if it was removed. After a change of
   * `view`, the list starts at the top instead.
   */
  private take(rows: readonly Row[], isOther: boolean): void {
    const { key } = this.options;
    const { lost } = this;
    this.places = new Map(rows.map((row, index) => [key(row), index]));
    const from = this.indexAt(this.top + lost);
    const stays = this.list.findIndex((row, index) => index >= from && this.places.has(key(row)));
    const staying = this.list[stays];
    const place = this.topOf(stays);
    this.list = rows;
    this.reaching = this.options.reaches ? rows.findIndex(this.options.reaches) : -1;
    this.sizes = this.sizesOf(rows);
    this.offsets = this.sum();
    const now = isOther ? undefined : staying && this.places.get(key(staying));
    this.shift = now === undefined ? 0 : place - (this.offsets[now] ?? 0) - lost;
    if (isOther && this.element) {
      this.element.scrollTop = 0;
    }
    this.update();
  }

  /**
   * The distance by which the browser has scrolled back on its own. This happens if the new rows are lower than the old
   * ones.
   */
  private get lost(): number {
    const { scrollTop, clientHeight, scrollHeight } = this.element ?? document.body;
    const isAtEnd = clientHeight > 0 && scrollTop + clientHeight >= scrollHeight - 1;
    return isAtEnd ? Math.max(0, this.stood - scrollTop) : 0;
  }

  private sizesOf(rows: readonly Row[]): number[] {
    const { key, height } = this.options;
    return rows.map((row) => this.heights.get(key(row)) ?? height(row));
  }

  private sum(): number[] {
    const offsets = [0];
    let end = 0;
    for (const size of this.sizes) {
      offsets.push((end += size));
    }
    return offsets;
  }

  /** Draws all rows near the visible part. */
  private update(): void {
    const { element } = this;
    const height = element?.clientHeight;
    if (!height) return;

    if (this.shift > 0 && this.top < this.shift) {
      this.settle();
    }
    const { top } = this;
    const { start, end } = this.range();
    const ahead = AHEAD * height;
    const near = ahead - MISSING * height;
    const isDrawn = start <= this.indexAt(top - near) && end > this.indexAt(top + height + near);
    if (isDrawn && end <= this.list.length) return;
    this.range.set({
      start: this.indexAt(top - ahead),
      end: Math.min(this.list.length, this.indexAt(top + height + ahead) + 1),
    });
  }

  /** Measures the drawn rows, and corrects their position so that the visible ones don't move. */
  private measure(): void {
    // Do this before measuring. If rows were removed, the list is shorter now, and the browser would scroll back.
    this.keepPlaces();
    const { element } = this;
    const body = this.options.body()?.nativeElement;
    if (!body || !element?.clientHeight) return;

    if (this.width !== body.clientWidth) {
      this.width = body.clientWidth;
      this.heights.clear();
      this.sizes = this.sizesOf(this.list);
    }
    const { start } = this.shown;
    const { key } = this.options;
    // Keep a row in place that was visible before, because new rows may be higher than estimated.
    const top = this.indexAt(this.top + SPACE);
    const end = this.indexAt(this.top + element.clientHeight);
    const seen = this.list.slice(top, end + 1).findIndex((row) => this.heights.has(key(row)));
    const first = top + Math.max(0, seen);
    const place = this.topOf(first);
    let isChanged = false;
    [...body.children].slice(1, -1).forEach((child, index) => {
      const row = this.list[start + index];
      if (!row) return;

      if (!this.observed.has(child)) {
        this.observed.add(child);
        this.resizes.observe(child);
      }
      const { height } = child.getBoundingClientRect();
      if (Math.abs((this.heights.get(key(row)) ?? -1) - height) < 0.5) return;

      this.heights.set(key(row), height);
      this.sizes[start + index] = height;
      isChanged = true;
    });
    if (isChanged) {
      this.offsets = this.sum();
      this.shift = place - (this.offsets[first] ?? 0);
    }
    this.keepPlaces();
    if (isChanged) {
      this.update();
    }
    if (!this.still && !this.isGliding) {
      this.settle();
    }
  }

  private keepPlaces(): void {
    const body = this.options.body()?.nativeElement;
    const [above, below] = [body?.firstElementChild, body?.lastElementChild] as (HTMLElement | undefined)[];
    if (!above || !below) return;

    const { start, end } = this.shown;
    const total = this.offsets.at(-1) ?? 0;
    // The space above can't be negative, so correct `scrollTop` instead.
    if (this.topOf(start) < 0) return this.settle();

    // Read the height before changing the spaces. Otherwise the list would be too short for a moment, and the browser
    // would scroll back.
    const { reaching } = this;
    const missing =
      reaching < 0
        ? 0
        : (this.element?.clientHeight ?? 0) - this.covered - (total - (this.offsets[reaching] ?? 0));
    above.style.height = `${this.topOf(start)}px`;
    below.style.height = `${total - (this.offsets[end] ?? total) + Math.max(0, missing)}px`;
  }

  private settle(): void {
    const { shift, element } = this;
    if (!shift || !element) return;

    const { scrollTop } = element;
    this.shift = 0;
    this.keepPlaces();
    element.scrollTop = scrollTop - shift;
    this.stood = element.scrollTop;
  }

  private async jump(place: number): Promise<void> {
    if (!this.element) return;
    this.element.scrollTop = place;
    this.update();
    await frame();
    await frame();
  }

  private end(): void {
    this.still = undefined;
    if (!this.element?.clientHeight) return;
    this.settle();
    this.tell();
  }

  private tell(): void {
    // Add 2 pixels, because browsers round positions.
    const row = this.list[this.indexAt(this.top + 2)];
    if (!row || row === this.told || this.isGliding || performance.now() < this.quietUntil) return;
    this.told = row;
    this.options.scrolled?.(row);
  }
}

const frame = () => new Promise<unknown>((drawn) => requestAnimationFrame(drawn));
