/*
 * Displays a table and lets its cells, rows and columns be edited in place. Each edit starts from
 * changedTable, builds a new table and goes through changeTable(), which stores it there and emits
 * it to the parent. The template draws the input table, so a change appears once the parent has
 * passed it back. TablePlace remembers the current cell, which the cells report on focus. Adding a
 * row or column has a fixed order: change the table, render it, then focus the new cell.
 */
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
  host: { '(keydown.tab)': 'addRowAfterLastCell($event)' },
  template: `
    <div [class.grow]="isEditing()">
      <div class="scrolls">
        <table class="times" [class]="table().style" [style.min-inline-size]="minWidth(table())">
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
                    [isReadOnly]="isReadOnly()"
                    [attr.aria-label]="'website.blocks.cell' | translate: { row: r + 1, column: c + 1 }"
                    [attr.data-hint]="isEditing() ? ('website.editor.cellHint' | translate) : null"
                    [attr.data-at]="isEditing() && currentCell.isAt(r, c) ? '' : null"
                    (focus)="currentCell.moveTo(r, c)"
                    (written)="setCellText(r, c, $event)"
                    (pastedCells)="insertPastedCells(r, c, $event)"
                  ></th>
                } @else {
                  <td
                    [appRichWritten]="cell"
                    [isReadOnly]="isReadOnly()"
                    [attr.aria-label]="'website.blocks.cell' | translate: { row: r + 1, column: c + 1 }"
                    [attr.data-hint]="isEditing() ? ('website.editor.cellHint' | translate) : null"
                    [attr.data-at]="isEditing() && currentCell.isAt(r, c) ? '' : null"
                    (focus)="currentCell.moveTo(r, c)"
                    (written)="setCellText(r, c, $event)"
                    (pastedCells)="insertPastedCells(r, c, $event)"
                  ></td>
                }
              }
            </tr>
          }
        </table>
      </div>
      @if (isEditing()) {
        @if (table().cols.length < maxColumns) {
          <button
            type="button"
            class="column"
            [attr.aria-label]="'website.blocks.addColumn' | translate"
            (click)="addColumn()"
          >
            <ion-icon name="add" size="small" />
          </button>
        }
        @if (table().data.length < maxRows) {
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
  /**
   * Set by the focus handler of the cells and not cleared here when the focus leaves, so it can
   * still point to a cell while a button has the focus. The component doesn't provide it itself,
   * so the instance comes from an outer injector.
   */
  protected readonly currentCell = inject(TablePlace);

  readonly table = input.required<TableBlockData>();
  readonly isReadOnly = input(false);
  readonly isEditing = input(false);
  readonly changed = output<TableBlockData>();
  /** The table with the latest changes. The input `table` gets them a moment later, from the parent component. */
  private readonly changedTable = linkedSignal(() => this.table());

  protected readonly colour = headerColour;
  protected readonly minWidth = minTableWidth;
  protected readonly maxRows = MAX_ROWS;
  protected readonly maxColumns = MAX_COLUMNS;

  constructor() {
    // Put the cursor into a new table, so that the person can type immediately.
    afterNextRender(() => {
      // Checked once, after the first rendering. Switching to editing later doesn't move the
      // cursor.
      if (this.isEditing()) {
        // Focusing a cell runs its focus handler, which changes currentCell. The timeout lets this
        // happen in a later task, outside the render callback.
        setTimeout(() => this.focusCell(0, 0));
      }
    });
  }

  protected setCellText(row: number, column: number, text: string): void {
    // Copies the rows as well as the outer array, because the cells still belong to the table that
    // the parent passed in.
    const data = this.changedTable().data.map((cells) => [...cells]);
    const changedRow = data[row];
    // A text for a row that no longer exists is dropped.
    if (!changedRow) return;

    changedRow[column] = text;
    // Builds on changedTable and not on the input, so that two edits in quick succession don't
    // undo each other.
    this.changeTable({ ...this.changedTable(), data });
  }

  protected insertPastedCells(row: number, column: number, cells: string[][]): void {
    this.changeTable(insertCells(this.changedTable(), row, column, cells));
    // The number of pasted columns that fit, counted from the target cell. With a limit of 6, a
    // paste into column 2 would have 4 free columns, and slice(4) below would return the cells
    // beyond them.
    const freeColumns = MAX_PASTED_COLUMNS - column;
    // Cells with nothing but spaces can be cut off without a message.
    const isTextLost = cells.some((pastedRow) => pastedRow.slice(freeColumns).some((cell) => cell.trim()));
    if (isTextLost) {
      void this.toasts.presentAtBottom('website.blocks.tooWide');
    }
  }

  /** In the last cell, the Tab key adds another row, unless the last row is still empty. */
  protected addRowAfterLastCell(event: Event): void {
    // The host listens for Tab without modifier keys, so Shift+Tab isn't handled here and still
    // moves backwards.
    if (!this.isEditing()) return;

    const { data, cols } = this.changedTable();
    // Tab presses on the add buttons bubble up to the host too, while currentCell may still be the
    // last cell. Without this check, they would add a row as well.
    const isInCell = event.target instanceof Element && event.target.matches('td, th');
    const isInLastCell = isInCell && this.currentCell.isAt(data.length - 1, cols.length - 1);
    // A row is empty if all its cells are empty strings, and a table without rows counts as empty
    // too. This stops repeated Tab presses from piling up blank rows.
    const isLastRowEmpty = !data.at(-1)?.some(Boolean);
    const canAddRow = data.length < MAX_ROWS && !isLastRowEmpty;
    if (isInLastCell && canAddRow) {
      // Stops the browser from moving the focus itself. In the other cases Tab keeps its normal
      // effect, so the person can leave the table.
      event.preventDefault();
      this.addRow();
    }
  }

  protected addRow(): void {
    // The old row count is also the index of the new row: with 3 rows, at 0 to 2, the new one is
    // at 3. The limit isn't checked here, but by the Tab handler and by the template, which hides
    // the button.
    const rowCount = this.changedTable().data.length;
    this.changeTable(insertRow(this.changedTable(), rowCount));
    this.focusNewCell(rowCount, 0);
  }

  protected addColumn(): void {
    // As with rows, the old count is the index of the new column. The cursor goes to its top cell.
    const columnCount = this.changedTable().cols.length;
    this.changeTable(insertColumn(this.changedTable(), columnCount));
    this.focusNewCell(0, columnCount);
  }

  private changeTable(table: TableBlockData): void {
    // Stored before emitting, so that the next edit starts from this table even if the parent
    // hasn't passed it back yet. A new input value replaces it.
    this.changedTable.set(table);
    this.changed.emit(table);
  }

  /** Moves the cursor to a new cell. The table is rendered immediately, so that no key press gets lost. */
  private focusNewCell(row: number, column: number): void {
    // The cell has to exist before it can get the focus. Since the template draws the input, this
    // relies on the parent storing the emitted table immediately, while changed.emit() runs.
    this.application.tick();
    this.focusCell(row, column);
  }

  private focusCell(row: number, column: number): void {
    const rows = this.element.querySelectorAll('tr');
    // Header cells and normal cells both count as cells of a row, so the indexes match those of
    // the table data. If the cell doesn't exist, nothing happens.
    rows[row]?.cells[column]?.focus();
  }
}
