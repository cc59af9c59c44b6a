import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  Directive,
  effect,
  type ElementRef,
  inject,
  input,
  output,
  TemplateRef,
  viewChild,
} from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { scaleWithFontSize } from '../data/row-height';
import { VirtualList } from '../virtual-list';
import { VisibleColumns } from '../visible-columns';

/**
 * The template for the cells of an `app-centre-table`. Pass this directive to the table as `cellTemplate`. The rows only
 * tell the compiler their type.
 */
@Directive({ selector: 'ng-template[centreCell]', exportAs: 'centreCell' })
export class CentreCellDirective<Row> {
  readonly centreCell = input.required<readonly Row[] | undefined>();
  readonly template = inject<TemplateRef<{ $implicit: Row; column: string }>>(TemplateRef);

  static ngTemplateContextGuard<Row>(
    _cell: CentreCellDirective<Row>,
    context: unknown,
  ): context is { $implicit: Row; column: string } {
    return !!context;
  }
}

interface RenderedCell {
  key: string;
  /** The distance in pixels from the left edge, for a column that stays visible while the table scrolls. */
  pinnedOffset?: number;
  /** For an empty cell that is drawn in place of several hidden columns: their number. */
  replacedColumnCount?: number;
}

const ROW_HEIGHT_PX = 48;
const HEADER_HEIGHT_PX = 40;
const DIGIT_WIDTH_PX = 8;
const CELL_PADDING_PX = 16;

/** Returns the width of a heading in pixels, at the normal font size. */
const measureHeading = (heading: string): number => {
  const canvas = document.createElement('canvas').getContext('2d');
  if (!canvas) return 0;
  canvas.font = `650 13px ${getComputedStyle(document.body).fontFamily}`;
  return Math.ceil(canvas.measureText(heading).width);
};

/**
 * A table for thousands of rows, such as members or invoices. A column with the key "action" contains the checkboxes.
 */
@Component({
  selector: 'app-centre-table',
  imports: [ionic, NgTemplateOutlet, TranslatePipe],
  template: `
    <div #scroller class="scroller" (scroll)="updateVisibleColumns()">
      <table class="grid" [style.min-inline-size.px]="tableWidth()">
        <colgroup>
          @for (column of sizedColumns(); track column.key) {
            <col [style.inline-size.px]="column.width" />
          }
        </colgroup>
        <thead>
          <tr>
            @for (column of sizedColumns(); track column.key; let at = $index) {
              @let sort = sortKeys()[column.key];
              <th
                [class.sum]="numberColumns().includes(column.key)"
                [class.pinned]="at < pinnedColumnCount()"
                [class.held]="pinnedEndOffsets().has(column.key)"
                [class.edge]="column.key === firstPinnedEndColumn()"
                [style.--start.px]="at < pinnedColumnCount() ? columnOffsets()[at] : null"
                [style.--end.px]="pinnedEndOffsets().get(column.key)"
                [attr.aria-sort]="
                  sort && sort === sortKey() ? (sortDirection() === 1 ? 'ascending' : 'descending') : null
                "
              >
                @if (column.key === 'action') {
                  <input
                    type="checkbox"
                    [checked]="areAllRowsSelected()"
                    [attr.aria-label]="'paymentCentre.chooseAll' | translate"
                    (change)="selectOrClearAllRows($any($event.target).checked)"
                  />
                } @else if (sort) {
                  <button type="button" (click)="sortRequested.emit(sort)">
                    {{ shortHeadingKeys()[column.key] ?? headingKeyPrefix() + column.key | translate }}
                    @if (sort === sortKey()) {
                      <ion-icon size="small" [name]="sortDirection() === 1 ? 'chevron-up' : 'chevron-down'" />
                    }
                  </button>
                } @else if (column.key !== 'profile') {
                  {{ shortHeadingKeys()[column.key] ?? headingKeyPrefix() + column.key | translate }}
                }
              </th>
            }
          </tr>
        </thead>
        <tbody #body>
          <tr aria-hidden="true"></tr>
          @for (row of virtualRows.drawn(); track getRowId()(row)) {
            @let id = getRowId()(row);
            @let adds = isTotalRow()(row);
            <tr
              [class.total]="adds"
              [attr.aria-selected]="openRowId() === id || selectedRowIds().has(id)"
              (click)="openRow(row, $event)"
            >
              @for (column of renderedCells(); track column.key) {
                <td
                  [class.clip]="!adds"
                  [attr.colspan]="column.replacedColumnCount"
                  [class.sum]="numberColumns().includes(column.key)"
                  [class.pinned]="column.pinnedOffset !== undefined"
                  [class.held]="pinnedEndOffsets().has(column.key)"
                  [class.edge]="column.key === firstPinnedEndColumn()"
                  [style.--start.px]="column.pinnedOffset"
                  [style.--end.px]="pinnedEndOffsets().get(column.key)"
                >
                  @if (column.key === 'action') {
                    @if (canSelectRow()(row)) {
                      <label class="tick">
                        <input
                          type="checkbox"
                          [checked]="selectedRowIds().has(id)"
                          [attr.aria-label]="getRowName()(row)"
                          (change)="rowSelectionChanged.emit({ row, isTicked: $any($event.target).checked })"
                        />
                      </label>
                    }
                  } @else if (!column.replacedColumnCount) {
                    <ng-container
                      *ngTemplateOutlet="
                        cellTemplate().template;
                        context: { $implicit: row, column: column.key }
                      "
                    />
                  }
                </td>
              }
            </tr>
          }
          <tr aria-hidden="true"></tr>
        </tbody>
        @if (rows()?.length && getColumnTotal(); as sumOf) {
          <tfoot>
            <tr class="total">
              @for (column of sizedColumns(); track column.key) {
                <td
                  [class.sum]="numberColumns().includes(column.key)"
                  [class.held]="pinnedEndOffsets().has(column.key)"
                  [class.edge]="column.key === firstPinnedEndColumn()"
                  [style.--end.px]="pinnedEndOffsets().get(column.key)"
                >
                  {{ sumOf(column.key) }}
                </td>
              }
            </tr>
          </tfoot>
        }
      </table>
      @if (isLoading()) {
        @for (line of skeletons; track line) {
          <ion-skeleton-text aria-busy="true" />
        }
      }
      <ng-content />
    </div>
  `,
  styleUrl: './centre-table.css',
  host: { style: 'display: contents' },
})
export class CentreTableComponent<Row> {
  private readonly language = inject(LanguageService);

  /** Identifies the current search and filters. When it changes, the table scrolls back to the top. */
  readonly filterKey = input('');
  /** The rows, or undefined while they are loading. */
  readonly rows = input.required<readonly Row[] | undefined>();
  readonly cellTemplate = input.required<CentreCellDirective<Row>>();
  readonly getRowId = input.required<(row: Row) => number>();
  readonly getRowName = input.required<(row: Row) => string>();
  readonly columns = input.required<readonly { key: string; width: number }[]>();
  /** The heading of a column is translated with this prefix, followed by the column's key. */
  readonly headingKeyPrefix = input.required<string>();
  /** Complete translation keys of shorter headings, by the key of their column. */
  readonly shortHeadingKeys = input<Partial<Record<string, string>>>({});
  /** The keys of columns that contain amounts or other numbers. */
  readonly numberColumns = input<readonly string[]>([]);
  /** Returns the total of a column. With this function, the table shows the totals in a row at the bottom. */
  readonly getColumnTotal = input<(column: string) => string>();
  /** Returns true for a row that contains the sums of other rows. */
  readonly isTotalRow = input<(row: Row) => boolean>(() => false);
  /** Returns true if a row can be selected with its checkbox. */
  readonly canSelectRow = input<(row: Row) => boolean>(() => true);
  /** The number of columns at the left that stay visible while the table scrolls. */
  readonly pinnedColumnCount = input(0);
  /** The keys of the columns at the right that stay visible while the table scrolls. */
  readonly pinnedEndColumns = input<readonly string[]>([]);
  /** The sort key of each column. Columns without one can't be sorted. */
  readonly sortKeys = input<Partial<Record<string, string>>>({});
  readonly sortKey = input('');
  readonly sortDirection = input<1 | -1>(1);
  readonly selectedRowIds = input<ReadonlySet<number>>(new Set());
  /** The id of the row whose details are open beside the table. */
  readonly openRowId = input(0);
  readonly isLoading = input(false);

  readonly sortRequested = output<string>();
  readonly rowOpened = output<Row>();
  readonly rowSelectionChanged = output<{ row: Row; isTicked: boolean }>();
  /** Emits the ids of all selected rows, including rows that the current search hides. */
  readonly selectionReplaced = output<number[]>();

  protected readonly skeletons = [1, 2, 3, 4, 5];
  private readonly headingWidths = computed(() => {
    this.language.current();
    const heading = (key: string) =>
      this.language.text(this.shortHeadingKeys()[key] ?? this.headingKeyPrefix() + key);
    const withWords = this.columns().filter(({ key }) => key !== 'action' && key !== 'profile');
    return new Map(withWords.map(({ key }) => [key, measureHeading(heading(key))]));
  });
  /**
   * The columns with their widths. A column gets wider if its heading or its total needs more room, or if people use a
   * larger font.
   */
  protected readonly sizedColumns = computed(() => {
    const sumOf = this.getColumnTotal() ?? (() => '');
    const least = (key: string) =>
      CELL_PADDING_PX + Math.max(sumOf(key).length * DIGIT_WIDTH_PX, this.headingWidths().get(key) ?? 0);
    return this.columns().map(({ key, width }) => ({
      key,
      width: scaleWithFontSize(Math.max(width, least(key))),
    }));
  });
  protected readonly columnOffsets = computed(() => {
    let start = 0;
    return this.sizedColumns().map(({ width }) => (start += width) - width);
  });
  /** The distance in pixels from the right edge, for each column that stays visible there. */
  protected readonly pinnedEndOffsets = computed(() => {
    let end = 0;
    const held = this.sizedColumns().filter(({ key }) => this.pinnedEndColumns().includes(key));
    return new Map(held.reverse().map(({ key, width }) => [key, (end += width) - width]));
  });
  /** The leftmost of the columns that stay visible at the right. Other columns disappear under its left edge. */
  protected readonly firstPinnedEndColumn = computed(() => [...this.pinnedEndOffsets().keys()].at(-1));
  protected readonly tableWidth = computed(() =>
    this.sizedColumns().reduce((sum, { width }) => sum + width, 0),
  );
  private readonly visibleColumns = new VisibleColumns();
  /**
   * The cells of each row. Columns outside the visible part are replaced by one empty cell on each side, to keep the
   * table fast.
   */
  protected readonly renderedCells = computed<RenderedCell[]>(() => {
    const [columns, starts, pinned, held] = [
      this.sizedColumns(),
      this.columnOffsets(),
      this.pinnedColumnCount(),
      this.pinnedEndOffsets(),
    ];
    const cells: RenderedCell[] = [];
    for (const [at, { key, width }] of columns.entries()) {
      const start = starts[at] ?? 0;
      const last = cells.at(-1);
      if (at < pinned) {
        cells.push({ key, pinnedOffset: start });
      } else if (held.has(key) || this.visibleColumns.has(start, width)) {
        cells.push({ key });
      } else if (last?.replacedColumnCount) {
        last.replacedColumnCount++;
      } else {
        cells.push({ key, replacedColumnCount: 1 });
      }
    }
    return cells;
  });
  private readonly selectableRowIds = computed(() =>
    (this.rows() ?? []).filter(this.canSelectRow()).map(this.getRowId()),
  );
  protected readonly areAllRowsSelected = computed(() => {
    const [ids, ticked] = [this.selectableRowIds(), this.selectedRowIds()];
    return ticked.size > 0 && ids.length > 0 && ids.every((id) => ticked.has(id));
  });

  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly tableBody = viewChild<ElementRef<HTMLElement>>('body');
  protected readonly virtualRows = new VirtualList<Row>({
    rows: computed(() => this.rows() ?? []),
    key: (row) => this.getRowId()(row),
    height: () => ROW_HEIGHT_PX,
    scroller: this.scroller,
    body: this.tableBody,
    covered: () => HEADER_HEIGHT_PX,
    view: () => [this.filterKey(), this.sortKey(), this.sortDirection()].join('\n'),
  });

  constructor() {
    // Draw more columns when the window gets larger.
    effect((onCleanup) => {
      const scroller = this.scroller()?.nativeElement;
      const sizes = new ResizeObserver(() => this.updateVisibleColumns());
      if (scroller) {
        sizes.observe(scroller);
      }
      onCleanup(() => sizes.disconnect());
    });
    // Scroll back to the left if there are no rows, so that the message in their place is visible.
    effect(() => {
      if (this.rows()?.length === 0) {
        this.scroller()?.nativeElement.scrollTo({ left: 0 });
      }
    });
  }

  protected selectOrClearAllRows(isTicked: boolean): void {
    const shown = new Set(this.selectableRowIds());
    const others = [...this.selectedRowIds()].filter((id) => !shown.has(id));
    this.selectionReplaced.emit(isTicked ? [...others, ...shown] : others);
  }

  protected updateVisibleColumns(): void {
    this.visibleColumns.look(this.scroller()?.nativeElement);
  }

  protected openRow(row: Row, { target }: Event): void {
    if (!(target instanceof Element && target.closest('.tick'))) {
      this.rowOpened.emit(row);
    }
  }

  scrollToColumn(key: string): void {
    const at = this.sizedColumns().findIndex((column) => column.key === key);
    const scroller = this.scroller()?.nativeElement;
    if (at < 0 || !scroller) return;
    const covered = this.columnOffsets()[this.pinnedColumnCount()] ?? 0;
    scroller.scrollTo({
      left: Math.max(0, (this.columnOffsets()[at] ?? 0) - covered - 40),
      behavior: 'smooth',
    });
  }
}
