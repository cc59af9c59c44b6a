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
import { pageDrawn } from './rendered-signal';

/** The height of the area that is drawn above and below the visible part, as a multiple of the visible height. */
const DRAWN_AHEAD = 1;
/** This area is empty at first and grows in steps, so that the visible rows appear soon on a slow phone. */
const DRAWN_AHEAD_STEP = 0.5;
/** How long new rows above the visible ones may move the list. */
const MOVED_BY_NEW_ROWS_MS = 1000;
/**
 * The part of this area that may be missing before more rows are drawn. Drawing several rows at once keeps scrolling
 * smooth.
 */
const MAX_MISSING_AHEAD = 0.2;
/** Scrolling has ended if there was no movement for this time. */
const SCROLL_END_MS = 150;
const SCROLL_DURATION_MS = 300;
/** The height of the space below each row. If only this space is still visible, the row counts as invisible. */
const SPACE_BELOW_ROW = 12;

export interface VirtualListOptions<Row> {
  rows: Signal<readonly Row[]>;
  key: (row: Row) => unknown;
  /** The estimated height of a row that has never been drawn. */
  estimatedHeight: (row: Row) => number;
  scroller: Signal<ElementRef<HTMLElement> | undefined>;
  /**
   * Contains an element for each row of `drawn()`. Its first and last child are empty elements that take the place of
   * all other rows.
   */
  body: Signal<ElementRef<HTMLElement> | undefined>;
  /** Returns true for a row that can always be scrolled to the top, even if there are few rows below it. */
  canReachTop?: (row: Row) => boolean;
  /** The height of anything that covers the top of the list, such as a fixed header. */
  coveredHeight?: () => number;
  /** The current filter and order of the list. When it changes, the list scrolls back to the top. */
  view?: () => unknown;
  /** Called when people scroll and another row reaches the top. */
  onTopRowChange?: (row: Row) => void;
}

/**
 * A list for thousands of rows with different heights. It only draws those near the visible part. The visible rows
 * don't move when others above them are added, removed or resized. Create it in the constructor of a component.
 */
export class VirtualList<Row> {
  private readonly range = signal({ start: 0, end: 0 });
  readonly drawn = computed(() => this.options.rows().slice(this.range().start, this.range().end));

  private currentRows: readonly Row[] = [];
  private currentView?: unknown;
  private indexByKey = new Map<unknown, number>();
  /** The rows that are in the page now. `range` can already contain the next ones. */
  private renderedRange = { start: 0, end: 0 };
  private readonly measuredHeights = new Map<unknown, number>();
  /** The heights of all rows, in their order. */
  private rowHeights: number[] = [];
  /** The position of each row, followed by the end of the list. */
  private offsets = [0];
  /**
   * The distance in pixels between the rows and their positions in `offsets`. It is corrected when scrolling has ended,
   * because a change of `scrollTop` would stop the movement.
   */
  private offsetError = 0;
  /** The index of the row that can always be scrolled to the top, or -1. */
  private reachingIndex = -1;
  private width = 0;
  /** The current height of the area that is drawn above and below the visible part. It grows up to `DRAWN_AHEAD`. */
  private drawnAhead = 0;
  private isDrawingAhead = false;
  /** The last known `scrollTop`. */
  private lastScrollTop = 0;
  private scrollEndTimer?: ReturnType<typeof setTimeout>;
  private readonly rowResizeObserver = new ResizeObserver(() => this.measureDrawnRows());
  private readonly observedRows = new WeakSet<Element>();
  private scrollNumber = 0;
  private isAutoScrolling = false;
  private reportedRow?: Row;
  /** Until this time, movements were caused by the code and not by the person. */
  private ignoreScrollsUntil = 0;

  constructor(private readonly options: VirtualListOptions<Row>) {
    afterRenderEffect(() => {
      const rows = options.rows();
      this.drawn();
      this.renderedRange = this.range();
      if (!options.body() || !this.element) return;

      const view = options.view?.();
      if (rows !== this.currentRows) {
        this.replaceRows(rows, view !== this.currentView);
      }
      this.currentView = view;
      this.measureDrawnRows();
      const hasDrawnRows = this.renderedRange.end > 0;
      if (hasDrawnRows && !this.isDrawingAhead) {
        this.isDrawingAhead = true;
        void this.drawRowsAhead();
      }
    });
    effect((onCleanup) => {
      const { element } = this;
      // Draw the rows when the list gets its height. In a dialog, this happens after the opening animation.
      const sizes = new ResizeObserver(() => this.drawNearbyRows());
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
        on(name, () => this.stopAutoScroll());
      }
    });
    inject(DestroyRef).onDestroy(() => {
      this.rowResizeObserver.disconnect();
      clearTimeout(this.scrollEndTimer);
      this.stopAutoScroll();
    });
  }

  private async drawRowsAhead(): Promise<void> {
    while (this.drawnAhead < DRAWN_AHEAD) {
      await pageDrawn();
      // New rows would delay the list on its way to its first position.
      if (this.isAutoScrolling) continue;

      this.drawnAhead += DRAWN_AHEAD_STEP;
      this.drawNearbyRows();
      const hasPersonScrolled = !this.ignoreScrollsUntil;
      if (!hasPersonScrolled) {
        this.ignoreScrollsUntil = performance.now() + MOVED_BY_NEW_ROWS_MS;
      }
    }
  }

  /** Returns the distance in pixels between a row and the top of the visible part. It is negative for rows above. */
  distanceTo(key: unknown): number | undefined {
    const index = this.indexByKey.get(key);
    if (index === undefined) return undefined;
    return this.positionOf(index) - this.visibleTop;
  }

  private onScroll(): void {
    this.lastScrollTop = this.element?.scrollTop ?? 0;
    this.drawNearbyRows();
    this.reportTopRow();
    clearTimeout(this.scrollEndTimer);
    this.scrollEndTimer = setTimeout(() => this.onScrollEnd(), SCROLL_END_MS);
  }

  private onScrollEnd(): void {
    this.scrollEndTimer = undefined;
    if (!this.element?.clientHeight) return;
    this.correctScrollTop();
    this.reportTopRow();
  }

  /** Stops an automatic movement when the person touches the list or uses the wheel. */
  private stopAutoScroll(): void {
    this.scrollNumber++;
    this.isAutoScrolling = false;
    this.ignoreScrollsUntil = 0;
  }

  /** Scrolls a row to the top. Returns false if the person scrolls elsewhere in the meantime. */
  async scrollToRow(key: unknown, { margin = 0, glides = true } = {}): Promise<boolean> {
    this.stopAutoScroll();
    const { scrollNumber } = this;
    const { element } = this;
    if (!element || !this.indexByKey.has(key)) return false;

    const isReplaced = () => scrollNumber !== this.scrollNumber;
    const isOver = () => isReplaced() || !this.element?.clientHeight;
    // Calculate the target again in each step, because rows may be higher than estimated.
    const targetTop = () => {
      const rowPosition = this.positionOf(this.indexByKey.get(key) ?? 0) + this.heightAbove;
      return Math.max(0, rowPosition - this.coveredHeight - margin);
    };

    this.isAutoScrolling = true;
    this.correctScrollTop();
    const visibleHeight = element.clientHeight;
    const distance = targetTop() - element.scrollTop;
    if (!glides) {
      await this.jumpTo(targetTop());
    } else if (Math.abs(distance) > visibleHeight) {
      // If the row is far away, jump near it first, so that the rows in between needn't be drawn.
      await this.jumpTo(targetTop() - Math.sign(distance) * visibleHeight);
    }
    const isAnimated = glides && !matchMedia('(prefers-reduced-motion: reduce)').matches;
    if (isAnimated) {
      await this.animateScroll(element, targetTop, isOver);
    }
    await this.correctFinalPosition(element, targetTop, isOver);
    if (isReplaced()) return false;

    this.isAutoScrolling = false;
    this.ignoreScrollsUntil = performance.now() + 2 * SCROLL_END_MS;
    return true;
  }

  private async animateScroll(
    element: HTMLElement,
    targetTop: () => number,
    isOver: () => boolean,
  ): Promise<void> {
    const startTop = element.scrollTop;
    const startedAt = performance.now();
    let progress = 0;
    while (progress < 1 && !isOver()) {
      await nextFrame();
      progress = Math.min(1, (performance.now() - startedAt) / SCROLL_DURATION_MS);
      const slowingProgress = 1 - (1 - progress) ** 3;
      element.scrollTop = startTop + (targetTop() - startTop) * slowingProgress;
      this.drawNearbyRows();
    }
  }

  /** Scrolls again if new rows were higher than estimated. */
  private async correctFinalPosition(
    element: HTMLElement,
    targetTop: () => number,
    isOver: () => boolean,
  ): Promise<void> {
    const maxAttempts = 4;
    for (let attempt = 0; attempt < maxAttempts && !isOver(); attempt++) {
      this.correctScrollTop();
      const isAtTarget = Math.abs(targetTop() - element.scrollTop) < 1;
      if (isAtTarget) return;
      await this.jumpTo(targetTop());
    }
  }

  private get element(): HTMLElement | undefined {
    return this.options.scroller()?.nativeElement;
  }

  /** The height of everything above the list that scrolls with it. */
  private get heightAbove(): number {
    const { element } = this;
    const body = this.options.body()?.nativeElement;
    if (!element || !body) return 0;

    const distance = body.getBoundingClientRect().top - element.getBoundingClientRect().top;
    return distance + element.scrollTop;
  }

  private get visibleTop(): number {
    return (this.element?.scrollTop ?? 0) - this.heightAbove + this.coveredHeight;
  }

  private get coveredHeight(): number {
    return this.options.coveredHeight?.() ?? 0;
  }

  /** Returns the position of a row. After filtering, the index may be beyond the end of the list. */
  private positionOf(index: number): number {
    const offset = this.offsets[Math.min(index, this.currentRows.length)] ?? 0;
    return offset + this.offsetError;
  }

  /** Returns the index of the row at this position, with a binary search. */
  private indexAt(position: number): number {
    let low = 0;
    let high = this.currentRows.length - 1;
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if (this.positionOf(middle) <= position) {
        low = middle;
      } else {
        high = middle - 1;
      }
    }
    return low;
  }

  /**
   * Replaces the rows. The row at the top keeps its position. If it was removed, the next remaining row moves up to the
   * top. After a change of `view`, the list starts with its first row instead.
   */
  private replaceRows(rows: readonly Row[], isNewView: boolean): void {
    const { key, canReachTop } = this.options;
    const { browserScrollBack } = this;
    this.indexByKey = new Map(rows.map((row, index) => [key(row), index]));
    const visibleTop = this.visibleTop + browserScrollBack;
    const topIndex = this.topRowIndex(visibleTop);
    const anchorIndex = this.currentRows.findIndex(
      (row, index) => index >= topIndex && this.indexByKey.has(key(row)),
    );
    const anchorRow = this.currentRows[anchorIndex];
    const topPosition = Math.max(this.positionOf(topIndex), visibleTop + SPACE_BELOW_ROW);
    const anchorPosition = Math.min(this.positionOf(anchorIndex), topPosition);

    this.currentRows = rows;
    this.reachingIndex = canReachTop ? rows.findIndex(canReachTop) : -1;
    this.rowHeights = this.heightsOf(rows);
    this.offsets = this.calculateOffsets();
    this.offsetError = 0;
    const newAnchorIndex = anchorRow && this.indexByKey.get(key(anchorRow));
    if (!isNewView && newAnchorIndex !== undefined) {
      this.offsetError = anchorPosition - (this.offsets[newAnchorIndex] ?? 0) - browserScrollBack;
    }
    if (isNewView && this.element) {
      this.element.scrollTop = 0;
    }
    this.drawNearbyRows();
  }

  /** Returns the index of the first row that people can see if the visible part begins at this position. */
  private topRowIndex(visibleTop: number): number {
    // Add 2 pixels, because browsers round positions.
    return this.indexAt(visibleTop + SPACE_BELOW_ROW + 2);
  }

  /**
   * The distance by which the browser has scrolled back on its own. This happens if the new rows are lower than the old
   * ones.
   */
  private get browserScrollBack(): number {
    const { scrollTop, clientHeight, scrollHeight } = this.element ?? document.body;
    const isAtEnd = clientHeight > 0 && scrollTop + clientHeight >= scrollHeight - 1;
    return isAtEnd ? Math.max(0, this.lastScrollTop - scrollTop) : 0;
  }

  private heightsOf(rows: readonly Row[]): number[] {
    const { key, estimatedHeight } = this.options;
    return rows.map((row) => this.measuredHeights.get(key(row)) ?? estimatedHeight(row));
  }

  private calculateOffsets(): number[] {
    const offsets = [0];
    let end = 0;
    for (const height of this.rowHeights) {
      end += height;
      offsets.push(end);
    }
    return offsets;
  }

  /** Draws all rows near the visible part. */
  private drawNearbyRows(): void {
    const height = this.element?.clientHeight;
    if (!height) return;

    const isBeforeFirstRow = this.offsetError > 0 && this.visibleTop < this.offsetError;
    if (isBeforeFirstRow) {
      this.correctScrollTop();
    }
    const { visibleTop } = this;
    const visibleBottom = visibleTop + height;
    const { start, end } = this.range();
    const heightAhead = this.drawnAhead * height;
    const requiredAhead = Math.max(0, heightAhead - MAX_MISSING_AHEAD * height);
    const hasRowsAbove = start <= this.indexAt(visibleTop - requiredAhead);
    const hasRowsBelow = end > this.indexAt(visibleBottom + requiredAhead);
    const rowCount = this.currentRows.length;
    if (hasRowsAbove && hasRowsBelow && end <= rowCount) return;

    this.range.set({
      start: this.indexAt(visibleTop - heightAhead),
      end: Math.min(rowCount, this.indexAt(visibleBottom + heightAhead) + 1),
    });
  }

  /** Measures the drawn rows, and corrects their position so that the visible ones don't move. */
  private measureDrawnRows(): void {
    // Do this before measuring. If rows were removed, the list is shorter now, and the browser would scroll back.
    this.resizeSpacers();
    const { element } = this;
    const body = this.options.body()?.nativeElement;
    if (!body || !element?.clientHeight) return;

    if (this.width !== body.clientWidth) {
      this.width = body.clientWidth;
      this.measuredHeights.clear();
      this.rowHeights = this.heightsOf(this.currentRows);
    }
    const anchorIndex = this.findMeasuredVisibleRow(element.clientHeight);
    const anchorPosition = this.positionOf(anchorIndex);
    const isChanged = this.updateHeights(body);
    if (isChanged) {
      this.offsets = this.calculateOffsets();
      this.offsetError = anchorPosition - (this.offsets[anchorIndex] ?? 0);
    }
    this.resizeSpacers();
    if (isChanged) {
      this.drawNearbyRows();
    }
    if (!this.scrollEndTimer && !this.isAutoScrolling) {
      this.correctScrollTop();
    }
  }

  /**
   * Returns the index of the row that has to keep its position. This is a row that was already visible, because new
   * rows may be higher than estimated.
   */
  private findMeasuredVisibleRow(visibleHeight: number): number {
    const { key } = this.options;
    const start = this.indexAt(this.visibleTop + SPACE_BELOW_ROW);
    const end = this.indexAt(this.visibleTop + visibleHeight);
    const visibleRows = this.currentRows.slice(start, end + 1);
    const measuredIndex = visibleRows.findIndex((row) => this.measuredHeights.has(key(row)));
    return start + Math.max(0, measuredIndex);
  }

  /** Measures the drawn rows. Returns true if the height of at least one row has changed. */
  private updateHeights(body: HTMLElement): boolean {
    const { key } = this.options;
    const rowElements = [...body.children].slice(1, -1);
    let isChanged = false;
    for (const [elementIndex, rowElement] of rowElements.entries()) {
      const index = this.renderedRange.start + elementIndex;
      const row = this.currentRows[index];
      if (!row) continue;

      if (!this.observedRows.has(rowElement)) {
        this.observedRows.add(rowElement);
        this.rowResizeObserver.observe(rowElement);
      }
      const { height } = rowElement.getBoundingClientRect();
      const previousHeight = this.measuredHeights.get(key(row)) ?? -1;
      if (Math.abs(previousHeight - height) < 0.5) continue;

      this.measuredHeights.set(key(row), height);
      this.rowHeights[index] = height;
      isChanged = true;
    }
    return isChanged;
  }

  /** Sets the height of the empty elements that take the place of all rows that aren't drawn. */
  private resizeSpacers(): void {
    const body = this.options.body()?.nativeElement;
    const above = body?.firstElementChild as HTMLElement | null | undefined;
    const below = body?.lastElementChild as HTMLElement | null | undefined;
    if (!above || !below) return;

    const { start, end } = this.renderedRange;
    const heightAbove = this.positionOf(start);
    // The space above can't be negative, so correct `scrollTop` instead.
    if (heightAbove < 0) {
      this.correctScrollTop();
      return;
    }
    const totalHeight = this.offsets.at(-1) ?? 0;
    const heightBelow = totalHeight - (this.offsets[end] ?? totalHeight);
    // Read the height of the list before changing the spaces. Otherwise the list would be too short for a moment, and
    // the browser would scroll back.
    const extraHeight = this.extraHeightAtEnd(totalHeight);
    above.style.height = `${heightAbove}px`;
    below.style.height = `${heightBelow + extraHeight}px`;
  }

  /** Returns the space below the last row that is needed to scroll the row of `canReachTop` to the top. */
  private extraHeightAtEnd(totalHeight: number): number {
    if (this.reachingIndex < 0) return 0;

    const visibleHeight = (this.element?.clientHeight ?? 0) - this.coveredHeight;
    const heightFromRow = totalHeight - (this.offsets[this.reachingIndex] ?? 0);
    return Math.max(0, visibleHeight - heightFromRow);
  }

  private correctScrollTop(): void {
    const { offsetError, element } = this;
    if (!offsetError || !element) return;

    const { scrollTop } = element;
    this.offsetError = 0;
    this.resizeSpacers();
    element.scrollTop = scrollTop - offsetError;
    this.lastScrollTop = element.scrollTop;
  }

  private async jumpTo(scrollTop: number): Promise<void> {
    if (!this.element) return;

    this.element.scrollTop = scrollTop;
    this.drawNearbyRows();
    await nextFrame();
    await nextFrame();
  }

  private reportTopRow(): void {
    const isMovedByCode = this.isAutoScrolling || performance.now() < this.ignoreScrollsUntil;
    if (isMovedByCode) return;

    const topRow = this.currentRows[this.topRowIndex(this.visibleTop)];
    if (!topRow || topRow === this.reportedRow) return;

    this.reportedRow = topRow;
    this.options.onTopRowChange?.(topRow);
  }
}

const nextFrame = () => new Promise<unknown>((drawn) => requestAnimationFrame(drawn));
