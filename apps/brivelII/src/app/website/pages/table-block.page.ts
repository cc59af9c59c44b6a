/*
 * Edits a table as a local draft, one cell at a time. Selecting a cell copies its markup into a
 * rich text field; typing there cleans the markup and writes it back to the selected position.
 * Changes replace the table object instead of altering the one passed in, and the draft leaves
 * only through the Done button. The template tracks the selected position by identity, so a new
 * selection creates a fresh text field while typing keeps the existing one.
 */
import { Component, computed, inject, input, linkedSignal, signal, viewChild } from '@angular/core';
import { RichTextComponent } from '@app/shared/components/rich-text.component';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { PasteCleanService } from '../data/paste-clean.service';
import { newTable, resized, type TableData } from '../data/table-block';

/**
 * These limits act through the disabled state of the add buttons: at 6 columns or 60 rows the
 * matching button stops working.
 */
const MOST_COLUMNS = 6;
const MOST_ROWS = 60;

/** Makes a table: its size, and what is in each cell. */
@Component({
  selector: 'app-table-block-editor',
  imports: [ionic, RichTextComponent, SafePipe, TranslatePipe, VimblyHeaderComponent],
  template: `
    <app-vimbly-header [otherTitle]="'website.blocks.TABLE' | translate" />
    <ion-content>
      <div class="buttons">
        <ion-button fill="outline" size="small" [disabled]="rows() >= mostRows" (click)="resize(1, 0)">{{
          'website.blocks.addRow' | translate
        }}</ion-button>
        <ion-button fill="outline" size="small" [disabled]="rows() < 2" (click)="resize(-1, 0)">{{
          'website.blocks.dropRow' | translate
        }}</ion-button>
        <ion-button
          fill="outline"
          size="small"
          [disabled]="columns() >= mostColumns"
          (click)="resize(0, 1)"
          >{{ 'website.blocks.addColumn' | translate }}</ion-button
        >
        <ion-button fill="outline" size="small" [disabled]="columns() < 2" (click)="resize(0, -1)">{{
          'website.blocks.dropColumn' | translate
        }}</ion-button>
      </div>
      <ion-toggle [checked]="table().hasHead" (ionChange)="setHead($event.detail.checked)">{{
        'website.blocks.hasHead' | translate
      }}</ion-toggle>
      <div class="scrolls card list">
        <table>
          @for (row of table().data; track $index; let r = $index) {
            <tr [class.head]="!r && table().hasHead">
              @for (cell of row; track $index; let c = $index) {
                <td>
                  <button
                    type="button"
                    [attr.aria-pressed]="r === at()[0] && c === at()[1]"
                    [attr.aria-label]="'website.blocks.cell' | translate: { row: r + 1, column: c + 1 }"
                    (click)="select(r, c)"
                  >
                    <span [innerHTML]="cell | safe: 'html'"></span>
                  </button>
                </td>
              }
            </tr>
          }
        </table>
      </div>
      @for (cell of [at()]; track cell) {
        <app-rich-text
          [label]="'website.blocks.cell' | translate: { row: cell[0] + 1, column: cell[1] + 1 }"
          [html]="started()"
          (changed)="typed()"
        />
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(table())">{{ 'Done' | translate }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .buttons {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
    }
    .scrolls {
      overflow-x: auto;
    }
    table {
      inline-size: 100%;
      border-collapse: collapse;
    }
    td {
      border: 1px solid var(--line);
    }
    td button {
      inline-size: 100%;
      min-inline-size: 72px;
      min-block-size: var(--touch);
      padding: var(--space-2);
      text-align: start;
    }
    td [aria-pressed='true'] {
      background: var(--first-tint);
    }
    .head {
      font-weight: 700;
    }
  `,
})
export class TableBlockEditorComponent extends ModalScreen<TableData> {
  private readonly cleaner = inject(PasteCleanService);

  readonly tableBlock = input<TableData>();

  private readonly editor = viewChild(RichTextComponent);
  protected readonly mostRows = MOST_ROWS;
  protected readonly mostColumns = MOST_COLUMNS;
  /**
   * Starts from the given table, or from a new one if none was passed. Being linked, it accepts
   * local edits but starts over if the input changes.
   */
  protected readonly table = linkedSignal<TableData>(() => this.tableBlock() ?? newTable());
  protected readonly rows = computed(() => this.table().data.length);
  /**
   * Counted from cols, not from the cells of a row, so cols and every row in data have to stay the
   * same length.
   */
  protected readonly columns = computed(() => this.table().cols.length);
  /**
   * Zero-based, whereas the labels add 1: [0, 0] is announced as row 1, column 1.
   */
  protected readonly at = signal<[row: number, column: number]>([0, 0]);
  /** What the text field began with: it keeps its own copy while somebody types. */
  protected readonly started = linkedSignal(() => this.tableBlock()?.data[0]?.[0] ?? '');

  /**
   * The draft already holds earlier typing, so switching cells needs no separate save. A new array
   * is set each time, which makes the template rebuild the text field with the text stored here,
   * even if the same cell is chosen again.
   */
  protected select(row: number, column: number): void {
    this.started.set(this.table().data[row]?.[column] ?? '');
    this.at.set([row, column]);
  }

  /**
   * The arguments are differences, not sizes: (-1, 0) drops one row and (0, 1) adds one column.
   */
  protected resize(rows: number, columns: number): void {
    this.table.update((table) => resized(table, this.rows() + rows, this.columns() + columns));
    const [row, column] = this.at();
    // The counts are recomputed after the update. With row index 2 selected in a three-row table,
    // dropping a row leaves 2 rows, and 2 >= 2 moves the selection to the first cell. Otherwise
    // typing would address a cell that no longer exists.
    if (row >= this.rows() || column >= this.columns()) this.select(0, 0);
  }

  /**
   * Only the flag changes. The first row keeps its cells and is merely drawn as a heading while
   * the flag is on.
   */
  protected setHead(hasHead: boolean): void {
    this.table.update((table) => ({ ...table, hasHead }));
  }

  /**
   * Takes the markup from the field itself, since the change event is used only as a signal.
   * Cleaning comes before storing, because the table draws each cell as HTML.
   */
  protected typed(): void {
    const [row, column] = this.at();
    const text = this.cleaner.cleanInput(this.editor()?.markup() ?? '');
    // Copies only the selected row and reuses the others. At [1, 0], just the first cell of the
    // second row gets the new text.
    this.table.update((table) => ({
      ...table,
      data: table.data.map((cells, r) =>
        r === row ? cells.map((cell, c) => (c === column ? text : cell)) : cells,
      ),
    }));
  }
}
