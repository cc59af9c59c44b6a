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

/** What stands in a cell. It is given the table's rows only to know their type, and to the table as its `cell`. */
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
  /** Where one begins that stays in sight. */
  start?: number;
  /** How many it stands for that nobody sees. */
  span?: number;
}

/** In pixels. */
const ROW = 48;
const HEAD = 40;
/** Of a sum at the foot, and what is around it. */
const DIGIT = 8;
const AROUND = 16;

/** In pixels, for letters of the usual size. */
const widthOf = (heading: string): number => {
  const canvas = document.createElement('canvas').getContext('2d');
  if (!canvas) return 0;
  canvas.font = `650 13px ${getComputedStyle(document.body).fontFamily}`;
  return Math.ceil(canvas.measureText(heading).width);
};

/** Thousands of members or invoices, one in a row. A column named "action" holds the boxes to tick. */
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

  /** By what the rows were chosen, as a text: with another one the table begins at its top. */
  readonly view = input('');
  /** Undefined while they load. */
  readonly rows = input.required<readonly Row[] | undefined>();
  readonly cell = input.required<CentreCellDirective<Row>>();
  readonly idOf = input.required<(row: Row) => number>();
  readonly nameOf = input.required<(row: Row) => string>();
  readonly columns = input.required<readonly { key: string; width: number }[]>();
  /** In the dictionary, before a column's key. */
  readonly headings = input.required<string>();
  /** In place of these, for narrow columns. */
  readonly shortHeadings = input<Partial<Record<string, string>>>({});
  /** Columns with numbers that are read as sums. */
  readonly sums = input<readonly string[]>([]);
  /** What all rows come to, in a line that stays at the foot. */
  readonly footer = input<(column: string) => string>();
  /** Rows that add up others. */
  readonly isTotal = input<(row: Row) => boolean>(() => false);
  /** Nothing can be done with the others. */
  readonly canTick = input<(row: Row) => boolean>(() => true);
  /** So many columns stay in sight when the others scroll, as far as there is room. */
  readonly pinned = input(0);
  /** Those that stay in sight at the other edge. */
  readonly held = input<readonly string[]>([]);
  /** By what a column sorts; those without can't. */
  readonly sortKeys = input<Partial<Record<string, string>>>({});
  readonly sortedBy = input('');
  readonly direction = input<1 | -1>(1);
  readonly ticked = input<ReadonlySet<number>>(new Set());
  /** Who is open beside the table. */
  readonly selected = input(0);
  readonly isLoading = input(false);

  readonly sorted = output<string>();
  readonly opened = output<Row>();
  readonly chosen = output<{ row: Row; isTicked: boolean }>();
  /** Who is ticked from then on, with those whom an earlier search had found. */
  readonly allChosen = output<number[]>();

  protected readonly skeletons = [1, 2, 3, 4, 5];
  private readonly headingWidths = computed(() => {
    this.language.current();
    const heading = (key: string) => this.language.text(this.shortHeadings()[key] ?? this.headings() + key);
    const withWords = this.columns().filter(({ key }) => key !== 'action' && key !== 'profile');
    return new Map(withWords.map(({ key }) => [key, widthOf(heading(key))]));
  });
  /**
   * Wider for who reads larger letters, for the sums of a large club and for a long heading, so that dates, sums and
   * headings stay whole.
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
  /** How far from that edge each of these ends. */
  protected readonly ends = computed(() => {
    let end = 0;
    const held = this.sized().filter(({ key }) => this.held().includes(key));
    return new Map(held.reverse().map(({ key, width }) => [key, (end += width) - width]));
  });
  /** The first of them, under which the others go on. */
  protected readonly edge = computed(() => [...this.ends().keys()].at(-1));
  protected readonly width = computed(() => this.sized().reduce((sum, { width }) => sum + width, 0));
  private readonly inSight = new VisibleColumns();
  /** Those of the columns that are worth drawing; the others are one empty cell on each side. */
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
    // A window that was made larger shows columns that nobody has drawn yet.
    effect((onCleanup) => {
      const scroller = this.scroller()?.nativeElement;
      const sizes = new ResizeObserver(() => this.look());
      if (scroller) {
        sizes.observe(scroller);
      }
      onCleanup(() => sizes.disconnect());
    });
    // What is said in place of rows stands at the left.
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

  /** Brings a column into sight. */
  showColumn(key: string): void {
    const at = this.sized().findIndex((column) => column.key === key);
    const scroller = this.scroller()?.nativeElement;
    if (at < 0 || !scroller) return;
    const covered = this.starts()[this.pinned()] ?? 0;
    scroller.scrollTo({ left: Math.max(0, (this.starts()[at] ?? 0) - covered - 40), behavior: 'smooth' });
  }
}
