import {
  afterNextRender,
  ApplicationRef,
  Component,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
} from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { TableBlockData } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import {
  headerColour,
  insertCells,
  insertColumn,
  insertRow,
  MAX_COLUMNS,
  MAX_PASTED_COLUMNS,
  MAX_ROWS,
  minTableWidth,
} from '../data/table-block';
import { TablePlace } from '../data/table-place';
import { RichWrittenDirective } from './rich-written.directive';

/** A table on a page. Its cells are edited in place. */
@Component({
  selector: 'app-block-table',
  imports: [ionic, RichWrittenDirective, TranslatePipe],
  host: { '(keydown.tab)': 'goOn($event)' },
  template: `
    <div [class.grow]="isWriting()">
      <div class="scrolls">
        <table class="times" [class]="table().style" [style.min-inline-size]="leastWidth(table())">
          <colgroup>
            @for (width of table().cols; track $index) {
              <col [style.inline-size.%]="(width / 12) * 100" />
            }
          </colgroup>
          @for (row of table().data; track $index; let r = $index) {
            <tr>
              @for (cell of row; track $index; let c = $index) {
                @if (!r && table().hasHead) {
                  <th
                    scope="col"
                    [style.background]="colour(table(), 'primary')"
                    [style.color]="colour(table(), 'contrast')"
                    [appRichWritten]="cell"
                    [isFixed]="isFixed()"
                    [attr.aria-label]="'website.blocks.cell' | translate: { row: r + 1, column: c + 1 }"
                    [attr.data-hint]="isWriting() ? ('website.editor.cellHint' | translate) : null"
                    [attr.data-at]="isWriting() && place.isAt(r, c) ? '' : null"
                    (focus)="place.moveTo(r, c)"
                    (written)="write(r, c, $event)"
                    (cells)="fill(r, c, $event)"
                  ></th>
                } @else {
                  <td
                    [appRichWritten]="cell"
                    [isFixed]="isFixed()"
                    [attr.aria-label]="'website.blocks.cell' | translate: { row: r + 1, column: c + 1 }"
                    [attr.data-hint]="isWriting() ? ('website.editor.cellHint' | translate) : null"
                    [attr.data-at]="isWriting() && place.isAt(r, c) ? '' : null"
                    (focus)="place.moveTo(r, c)"
                    (written)="write(r, c, $event)"
                    (cells)="fill(r, c, $event)"
                  ></td>
                }
              }
            </tr>
          }
        </table>
      </div>
      @if (isWriting()) {
        @if (table().cols.length < mostColumns) {
          <button
            type="button"
            class="column"
            [attr.aria-label]="'website.blocks.addColumn' | translate"
            (click)="addColumn()"
          >
            <ion-icon name="add" size="small" />
          </button>
        }
        @if (table().data.length < mostRows) {
          <button type="button" (click)="addRow()">
            <ion-icon name="add" size="small" />{{ 'website.blocks.addRow' | translate }}
          </button>
        }
      }
    </div>
  `,
})
export class BlockTableComponent {
  private readonly application = inject(ApplicationRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly toasts = inject(ToastService);
  protected readonly place = inject(TablePlace);

  readonly table = input.required<TableBlockData>();
  readonly isFixed = input(false);
  readonly isWriting = input(false);
  readonly changed = output<TableBlockData>();
  /** The table with the latest changes. The input `table` gets them a moment later, from the parent component. */
  private readonly latest = linkedSignal(() => this.table());

  protected readonly colour = headerColour;
  protected readonly leastWidth = minTableWidth;
  protected readonly mostRows = MAX_ROWS;
  protected readonly mostColumns = MAX_COLUMNS;

  constructor() {
    // Put the cursor into a new table, so that the person can type immediately.
    afterNextRender(() => this.isWriting() && setTimeout(() => this.focus(0, 0)));
  }

  protected write(row: number, column: number, text: string): void {
    const data = this.latest().data.map((cells, r) =>
      r === row ? cells.map((cell, c) => (c === column ? text : cell)) : cells,
    );
    this.change({ ...this.latest(), data });
  }

  protected fill(row: number, column: number, cells: string[][]): void {
    this.change(insertCells(this.latest(), row, column, cells));
    const isCut = cells.some((line) => line.slice(MAX_PASTED_COLUMNS - column).some((cell) => cell.trim()));
    if (isCut) {
      void this.toasts.presentAtBottom('website.blocks.tooWide');
    }
  }

  /** In the last cell, the Tab key adds another row, unless the last row is still empty. */
  protected goOn(event: Event): void {
    const { data, cols } = this.latest();
    const isCell = event.target instanceof Element && event.target.matches('td, th');
    const isLast = isCell && this.place.isAt(data.length - 1, cols.length - 1);
    if (!this.isWriting() || !isLast || data.length >= MAX_ROWS || !data.at(-1)?.some(Boolean)) return;

    event.preventDefault();
    this.addRow();
  }

  protected addRow(): void {
    const rows = this.latest().data.length;
    this.change(insertRow(this.latest(), rows));
    this.goTo(rows, 0);
  }

  protected addColumn(): void {
    const columns = this.latest().cols.length;
    this.change(insertColumn(this.latest(), columns));
    this.goTo(0, columns);
  }

  private change(table: TableBlockData): void {
    this.latest.set(table);
    this.changed.emit(table);
  }

  /** Moves the cursor to a new cell. The table is rendered immediately, so that no key press gets lost. */
  private goTo(row: number, column: number): void {
    this.application.tick();
    this.focus(row, column);
  }

  private focus(row: number, column: number): void {
    this.element.querySelectorAll('tr')[row]?.cells[column]?.focus();
  }
}
