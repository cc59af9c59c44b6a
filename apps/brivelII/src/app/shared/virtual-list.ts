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

/** So much is drawn beyond both edges, in heights of the window. */
const AHEAD = 1;
/** So much of that may be missing before more is drawn: a row or two at a time hold up no frame. */
const MISSING = 0.2;
/** After so long without a movement, the scroll has ended. */
const STILL = 150;
const GLIDE = 300;
/** Of a row of which no more is in sight, that is only the space below it. */
const SPACE = 12;

export interface LongListOptions<Row> {
  rows: Signal<readonly Row[]>;
  key: (row: Row) => unknown;
  /** About how high a row is before it was drawn. */
  height: (row: Row) => number;
  scroller: Signal<ElementRef<HTMLElement> | undefined>;
  /** Holds one element for each of `drawn()`, between two that keep the place of the others. */
  body: Signal<ElementRef<HTMLElement> | undefined>;
  /** Whether this row can always reach the top, however little follows it. */
  reaches?: (row: Row) => boolean;
  /** How much of the upper edge is covered by what stays there. */
  covered?: () => number;
  /** What the person chose to see, such as a filter and an order. When that changes, the list begins at its top. */
  view?: () => unknown;
  /** A row came to the top by the person's own doing. */
  scrolled?: (row: Row) => void;
}

/**
 * A list of thousands of rows of different heights, of which only those near sight are drawn. What is in sight stays in
 * its place while rows above it grow, come and go. Make it while its component is made.
 */
export class VirtualList<Row> {
  private readonly range = signal({ start: 0, end: 0 });
  readonly drawn = computed(() => this.options.rows().slice(this.range().start, this.range().end));

  private list: readonly Row[] = [];
  private view?: unknown;
  private places = new Map<unknown, number>();
  /** What stands in the page now, while `range` may be ahead of it. */
  private shown = { start: 0, end: 0 };
  private readonly heights = new Map<unknown, number>();
  /** Of all rows, in their order. */
  private sizes: number[] = [];
  /** Where each row begins, and the end. */
  private offsets = [0];
  /** How far the rows stand below their offsets, until the scroll ends: to change its position stops a fling. */
  private shift = 0;
  /** The row that can always reach the top. */
  private reaching = -1;
  private width = 0;
  /** Where the scroll stood when it last moved. */
  private stood = 0;
  private still?: ReturnType<typeof setTimeout>;
  private readonly resizes = new ResizeObserver(() => this.measure());
  private readonly observed = new WeakSet<Element>();
  private glide = 0;
  private isGliding = false;
  private told?: Row;
  /** A movement that ends before this was not the person's. */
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
      // In a dialog that still opens it has no height yet.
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

  /** How far the row with this key is below the upper edge; negative above it. */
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

  /** The person's finger or wheel takes over. */
  private onTouch(): void {
    this.glide++;
    this.isGliding = false;
    this.quietUntil = 0;
  }

  /** Brings the row with this key to the top. True once it is there, false when the person went elsewhere meanwhile. */
  async show(key: unknown, { margin = 0, glides = true } = {}): Promise<boolean> {
    const turn = ++this.glide;
    const isOver = () => turn !== this.glide || !this.element?.clientHeight;
    const place = () =>
      Math.max(0, this.topOf(this.places.get(key) ?? 0) + this.before - this.covered - margin);
    if (!this.element || !this.places.has(key)) return false;

    this.isGliding = true;
    this.settle();
    // Nobody sees what lies far between, so it isn't drawn.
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
    // Rows that were drawn on the way may be higher than expected.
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

  /** What stands above the list and scrolls with it. */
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

  /** What was drawn of a longer list is beyond the end of a filtered one. */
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

  /** Other rows: what was at the top stays there, or else what followed it, unless they are another view. */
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

  /** New rows may take less than those in whose place they stand until all are measured: then the browser has gone back. */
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

  /** Draws what is near. */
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

  /** Takes the real heights, and moves the rows so that what is in sight stays. */
  private measure(): void {
    // Before anything is read: rows that were taken away left less to scroll, and the browser would go back.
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
    // What was seen before stays; a row that has just been drawn may be higher than expected.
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
    // There is nothing above the first row to take the place from.
    if (this.topOf(start) < 0) return this.settle();

    // Read before anything is written: with less above and not yet more below, the browser would go back.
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
    // Places are rounded to whole pixels.
    const row = this.list[this.indexAt(this.top + 2)];
    if (!row || row === this.told || this.isGliding || performance.now() < this.quietUntil) return;
    this.told = row;
    this.options.scrolled?.(row);
  }
}

const frame = () => new Promise<unknown>((drawn) => requestAnimationFrame(drawn));
