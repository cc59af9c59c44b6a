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
 * The template for the cells of an `app-centre-table`. Pass this directive to the table as `cellTemplate`. It needs the
 * rows only to tell the compiler their type.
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
const SCROLL_MARGIN_PX = 40;

/** Returns the width of a heading in pixels, at the normal font size. */
const measureHeadingWidth = (heading: string): number => {
  const context = document.createElement('canvas').getContext('2d');
  if (!context) return 0;

  context.font = `650 13px ${getComputedStyle(document.body).fontFamily}`;
  return Math.ceil(context.measureText(heading).width);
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
            @for (column of sizedColumns(); track column.key; let index = $index) {
              @let sort = sortKeys()[column.key];
              <th
                [class.sum]="numberColumns().includes(column.key)"
                [class.pinned]="index < pinnedColumnCount()"
                [class.held]="pinnedEndOffsets().has(column.key)"
                [class.edge]="column.key === firstPinnedEndColumn()"
                [style.--start.px]="index < pinnedColumnCount() ? columnOffsets()[index] : null"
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
            @let isTotal = isTotalRow()(row);
            <tr
              [class.total]="isTotal"
              [attr.aria-selected]="openRowId() === id || selectedRowIds().has(id)"
              (click)="openRow(row, $event)"
            >
              @for (column of renderedCells(); track column.key) {
                <td
                  [class.clip]="!isTotal"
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
        @if (rows()?.length && getColumnTotal(); as getTotal) {
          <tfoot>
            <tr class="total">
              @for (column of sizedColumns(); track column.key) {
                <td
                  [class.sum]="numberColumns().includes(column.key)"
                  [class.held]="pinnedEndOffsets().has(column.key)"
                  [class.edge]="column.key === firstPinnedEndColumn()"
                  [style.--end.px]="pinnedEndOffsets().get(column.key)"
                >
                  {{ getTotal(column.key) }}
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
    // Measure the headings again when the language changes.
    this.language.current();
    const columnsWithHeading = this.columns().filter(({ key }) => key !== 'action' && key !== 'profile');
    const widths = new Map<string, number>();
    for (const { key } of columnsWithHeading) {
      const headingKey = this.shortHeadingKeys()[key] ?? this.headingKeyPrefix() + key;
      widths.set(key, measureHeadingWidth(this.language.text(headingKey)));
    }
    return widths;
  });
  /**
   * The columns with their widths. A column gets wider if its heading or its total needs more room, or if people use a
   * larger font.
   */
  protected readonly sizedColumns = computed(() => {
    const getColumnTotal = this.getColumnTotal();
    return this.columns().map(({ key, width }) => {
      const total = getColumnTotal?.(key) ?? '';
      const totalWidth = total.length * DIGIT_WIDTH_PX;
      const headingWidth = this.headingWidths().get(key) ?? 0;
      const minWidth = CELL_PADDING_PX + Math.max(totalWidth, headingWidth);
      return { key, width: scaleWithFontSize(Math.max(width, minWidth)) };
    });
  });
  /** The distance in pixels of each column from the left edge of the table. */
  protected readonly columnOffsets = computed(() => {
    const offsets: number[] = [];
    let offset = 0;
    for (const { width } of this.sizedColumns()) {
      offsets.push(offset);
      offset += width;
    }
    return offsets;
  });
  /** The distance in pixels from the right edge, for each column that stays visible there. */
  protected readonly pinnedEndOffsets = computed(() => {
    const pinnedKeys = this.pinnedEndColumns();
    const pinnedColumns = this.sizedColumns().filter(({ key }) => pinnedKeys.includes(key));
    const offsets = new Map<string, number>();
    let offset = 0;
    for (const { key, width } of pinnedColumns.reverse()) {
      offsets.set(key, offset);
      offset += width;
    }
    return offsets;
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
    const columnOffsets = this.columnOffsets();
    const pinnedColumnCount = this.pinnedColumnCount();
    const pinnedEndOffsets = this.pinnedEndOffsets();
    const cells: RenderedCell[] = [];
    for (const [index, { key, width }] of this.sizedColumns().entries()) {
      const offset = columnOffsets[index] ?? 0;
      const previousCell = cells.at(-1);
      if (index < pinnedColumnCount) {
        cells.push({ key, pinnedOffset: offset });
      } else if (pinnedEndOffsets.has(key) || this.visibleColumns.isDrawn(offset, width)) {
        cells.push({ key });
      } else if (previousCell?.replacedColumnCount) {
        previousCell.replacedColumnCount++;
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
    const selectableIds = this.selectableRowIds();
    const selectedIds = this.selectedRowIds();
    return selectableIds.length > 0 && selectableIds.every((id) => selectedIds.has(id));
  });

  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly tableBody = viewChild<ElementRef<HTMLElement>>('body');
  protected readonly virtualRows = new VirtualList<Row>({
    rows: computed(() => this.rows() ?? []),
    key: (row) => this.getRowId()(row),
    estimatedHeight: () => ROW_HEIGHT_PX,
    scroller: this.scroller,
    body: this.tableBody,
    coveredHeight: () => HEADER_HEIGHT_PX,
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

  protected selectOrClearAllRows(isSelected: boolean): void {
    const visibleIds = new Set(this.selectableRowIds());
    const hiddenSelectedIds = [...this.selectedRowIds()].filter((id) => !visibleIds.has(id));
    this.selectionReplaced.emit(isSelected ? [...hiddenSelectedIds, ...visibleIds] : hiddenSelectedIds);
  }

  protected updateVisibleColumns(): void {
    this.visibleColumns.updateArea(this.scroller()?.nativeElement);
  }

  protected openRow(row: Row, { target }: Event): void {
    const isOnCheckbox = target instanceof Element && !!target.closest('.tick');
    if (!isOnCheckbox) {
      this.rowOpened.emit(row);
    }
  }

  scrollToColumn(columnKey: string): void {
    const columnIndex = this.sizedColumns().findIndex(({ key }) => key === columnKey);
    const scroller = this.scroller()?.nativeElement;
    if (columnIndex === -1 || !scroller) return;

    const columnOffset = this.columnOffsets()[columnIndex] ?? 0;
    const pinnedColumnsWidth = this.columnOffsets()[this.pinnedColumnCount()] ?? 0;
    const left = Math.max(0, columnOffset - pinnedColumnsWidth - SCROLL_MARGIN_PX);
    scroller.scrollTo({ left, behavior: 'smooth' });
  }
}
