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
 * The template of a table's cells. Its rows are only needed to infer their type. Pass the directive to the table as
 * `cell`.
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

interface NearColumn {
  key: string;
  /** The left offset in pixels, if the column stays visible while the table scrolls. */
  start?: number;
  /** The number of hidden columns that this empty cell replaces. */
  span?: number;
}

/** The height of a row in pixels. */
const ROW = 48;
const HEAD = 40;
/** The width in pixels of a digit in the footer, and of the space around a total. */
const DIGIT = 8;
const AROUND = 16;

/** The width of a heading in pixels, at the normal font size. */
const widthOf = (heading: string): number => {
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
    <div #scroller class="scroller" (scroll)="look()">
      <table class="grid" [style.min-inline-size.px]="width()">
        <colgroup>
          @for (column of sized(); track column.key) {
            <col [style.inline-size.px]="column.width" />
          }
        </colgroup>
        <thead>
          <tr>
            @for (column of sized(); track column.key; let at = $index) {
              @let sort = sortKeys()[column.key];
              <th
                [class.sum]="sums().includes(column.key)"
                [class.pinned]="at < pinned()"
                [class.held]="ends().has(column.key)"
                [class.edge]="column.key === edge()"
                [style.--start.px]="at < pinned() ? starts()[at] : null"
                [style.--end.px]="ends().get(column.key)"
                [attr.aria-sort]="
                  sort && sort === sortedBy() ? (direction() === 1 ? 'ascending' : 'descending') : null
                "
              >
                @if (column.key === 'action') {
                  <input
                    type="checkbox"
                    [checked]="allTicked()"
                    [attr.aria-label]="'paymentCentre.chooseAll' | translate"
                    (change)="chooseAll($any($event.target).checked)"
                  />
                } @else if (sort) {
                  <button type="button" (click)="sorted.emit(sort)">
                    {{ shortHeadings()[column.key] ?? headings() + column.key | translate }}
                    @if (sort === sortedBy()) {
                      <ion-icon size="small" [name]="direction() === 1 ? 'chevron-up' : 'chevron-down'" />
                    }
                  </button>
                } @else if (column.key !== 'profile') {
                  {{ shortHeadings()[column.key] ?? headings() + column.key | translate }}
                }
              </th>
            }
          </tr>
        </thead>
        <tbody #body>
          <tr aria-hidden="true"></tr>
          @for (row of list.drawn(); track idOf()(row)) {
            @let id = idOf()(row);
            @let adds = isTotal()(row);
            <tr
              [class.total]="adds"
              [attr.aria-selected]="selected() === id || ticked().has(id)"
              (click)="open(row, $event)"
            >
              @for (column of near(); track column.key) {
                <td
                  [class.clip]="!adds"
                  [attr.colspan]="column.span"
                  [class.sum]="sums().includes(column.key)"
                  [class.pinned]="column.start !== undefined"
                  [class.held]="ends().has(column.key)"
                  [class.edge]="column.key === edge()"
                  [style.--start.px]="column.start"
                  [style.--end.px]="ends().get(column.key)"
                >
                  @if (column.key === 'action') {
                    @if (canTick()(row)) {
                      <label class="tick">
                        <input
                          type="checkbox"
                          [checked]="ticked().has(id)"
                          [attr.aria-label]="nameOf()(row)"
                          (change)="chosen.emit({ row, isTicked: $any($event.target).checked })"
                        />
                      </label>
                    }
                  } @else if (!column.span) {
                    <ng-container
                      *ngTemplateOutlet="cell().template; context: { $implicit: row, column: column.key }"
                    />
                  }
                </td>
              }
            </tr>
          }
          <tr aria-hidden="true"></tr>
        </tbody>
        @if (rows()?.length && footer(); as sumOf) {
          <tfoot>
            <tr class="total">
              @for (column of sized(); track column.key) {
                <td
                  [class.sum]="sums().includes(column.key)"
                  [class.held]="ends().has(column.key)"
                  [class.edge]="column.key === edge()"
                  [style.--end.px]="ends().get(column.key)"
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
  readonly view = input('');
  /** The rows, or undefined while they are loading. */
  readonly rows = input.required<readonly Row[] | undefined>();
  readonly cell = input.required<CentreCellDirective<Row>>();
  readonly idOf = input.required<(row: Row) => number>();
  readonly nameOf = input.required<(row: Row) => string>();
  readonly columns = input.required<readonly { key: string; width: number }[]>();
  /** The start of the translation keys of all headings. The column's key follows it. */
  readonly headings = input.required<string>();
  /** Translation keys of shorter headings, for narrow columns. */
  readonly shortHeadings = input<Partial<Record<string, string>>>({});
  /** The keys of columns that contain amounts or other numbers. */
  readonly sums = input<readonly string[]>([]);
  /** Returns the total of a column, which is shown in a fixed footer. */
  readonly footer = input<(column: string) => string>();
  /** Returns true for a row that adds up other rows. */
  readonly isTotal = input<(row: Row) => boolean>(() => false);
  /** Returns true if a row can be selected with its checkbox. */
  readonly canTick = input<(row: Row) => boolean>(() => true);
  /** The number of columns at the start that stay visible while the table scrolls, if there is enough room. */
  readonly pinned = input(0);
  /** The keys of the columns at the end that stay visible while the table scrolls. */
  readonly held = input<readonly string[]>([]);
  /** The sort key of each column. Columns without one can't be sorted. */
  readonly sortKeys = input<Partial<Record<string, string>>>({});
  readonly sortedBy = input('');
  readonly direction = input<1 | -1>(1);
  readonly ticked = input<ReadonlySet<number>>(new Set());
  /** The id of the row whose details are open beside the table. */
  readonly selected = input(0);
  readonly isLoading = input(false);

  readonly sorted = output<string>();
  readonly opened = output<Row>();
  readonly chosen = output<{ row: Row; isTicked: boolean }>();
  /** The ids of all selected rows, including those from earlier searches. */
  readonly allChosen = output<number[]>();

  protected readonly skeletons = [1, 2, 3, 4, 5];
  private readonly headingWidths = computed(() => {
    this.language.current();
    const heading = (key: string) => this.language.text(this.shortHeadings()[key] ?? this.headings() + key);
    const withWords = this.columns().filter(({ key }) => key !== 'action' && key !== 'profile');
    return new Map(withWords.map(({ key }) => [key, widthOf(heading(key))]));
  });
  /**
   * The columns with their widths. They grow with the font size, the totals and the headings, so that nothing is cut
   * off.
   */
  protected readonly sized = computed(() => {
    const sumOf = this.footer() ?? (() => '');
    const least = (key: string) =>
      AROUND + Math.max(sumOf(key).length * DIGIT, this.headingWidths().get(key) ?? 0);
    return this.columns().map(({ key, width }) => ({
      key,
      width: scaleWithFontSize(Math.max(width, least(key))),
    }));
  });
  protected readonly starts = computed(() => {
    let start = 0;
    return this.sized().map(({ width }) => (start += width) - width);
  });
  /** The distance in pixels between each fixed column at the end and the table's edge. */
  protected readonly ends = computed(() => {
    let end = 0;
    const held = this.sized().filter(({ key }) => this.held().includes(key));
    return new Map(held.reverse().map(({ key, width }) => [key, (end += width) - width]));
  });
  /** The key of the first fixed column at the end. The other columns scroll under it. */
  protected readonly edge = computed(() => [...this.ends().keys()].at(-1));
  protected readonly width = computed(() => this.sized().reduce((sum, { width }) => sum + width, 0));
  private readonly inSight = new VisibleColumns();
  /** The columns that are drawn. All others are replaced by one empty cell on each side, to keep the table fast. */
  protected readonly near = computed<NearColumn[]>(() => {
    const [columns, starts, pinned, held] = [this.sized(), this.starts(), this.pinned(), this.ends()];
    const cells: NearColumn[] = [];
    for (const [at, { key, width }] of columns.entries()) {
      const start = starts[at] ?? 0;
      const last = cells.at(-1);
      if (at < pinned) {
        cells.push({ key, start });
      } else if (held.has(key) || this.inSight.has(start, width)) {
        cells.push({ key });
      } else if (last?.span) {
        last.span++;
      } else {
        cells.push({ key, span: 1 });
      }
    }
    return cells;
  });
  private readonly tickable = computed(() => (this.rows() ?? []).filter(this.canTick()).map(this.idOf()));
  protected readonly allTicked = computed(() => {
    const [ids, ticked] = [this.tickable(), this.ticked()];
    return ticked.size > 0 && ids.length > 0 && ids.every((id) => ticked.has(id));
  });

  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly body = viewChild<ElementRef<HTMLElement>>('body');
  protected readonly list = new VirtualList<Row>({
    rows: computed(() => this.rows() ?? []),
    key: (row) => this.idOf()(row),
    height: () => ROW,
    scroller: this.scroller,
    body: this.body,
    covered: () => HEAD,
    view: () => [this.view(), this.sortedBy(), this.direction()].join('\n'),
  });

  constructor() {
    // Draw more columns when the window gets larger.
    effect((onCleanup) => {
      const scroller = this.scroller()?.nativeElement;
      const sizes = new ResizeObserver(() => this.look());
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

  protected chooseAll(isTicked: boolean): void {
    const shown = new Set(this.tickable());
    const others = [...this.ticked()].filter((id) => !shown.has(id));
    this.allChosen.emit(isTicked ? [...others, ...shown] : others);
  }

  protected look(): void {
    this.inSight.look(this.scroller()?.nativeElement);
  }

  protected open(row: Row, { target }: Event): void {
    if (!(target instanceof Element && target.closest('.tick'))) {
      this.opened.emit(row);
    }
  }

  showColumn(key: string): void {
    const at = this.sized().findIndex((column) => column.key === key);
    const scroller = this.scroller()?.nativeElement;
    if (at < 0 || !scroller) return;
    const covered = this.starts()[this.pinned()] ?? 0;
    scroller.scrollTo({ left: Math.max(0, (this.starts()[at] ?? 0) - covered - 40), behavior: 'smooth' });
  }
}
