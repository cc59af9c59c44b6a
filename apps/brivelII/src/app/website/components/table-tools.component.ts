/*
 * Combines the text formatting buttons with three menus that change a table. The component doesn't
 * store the changed table: its handlers build one from the input and emit it, and the parent has
 * to pass it back in before the tools show it. The current cell comes from the injected
 * TablePlace, limited to the table's present size. One popover serves all three menus, with one
 * signal for its content and another that opens and positions it.
 */
import { Component, computed, inject, input, output, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ColorPickerComponent } from '@app/shared/components/color-picker.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { TableBlockData } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { isBlankHtml } from '../data/blocks';
import {
  insertColumn,
  insertRow,
  MAX_COLUMNS,
  MAX_ROWS,
  removeColumn,
  removeRow,
  resizeColumn,
} from '../data/table-block';
import { TablePlace } from '../data/table-place';
import { TextToolsComponent } from './text-tools.component';

/**
 * The values are also the endings of translation keys, such as website.table.row, and the cases of
 * the template's switch.
 */
type Menu = 'row' | 'column' | 'look';

/** The tools for a table, which change the current row, the current column or the table's design. */
@Component({
  selector: 'app-table-tools',
  imports: [ionic, ColorPickerComponent, FormsModule, TextToolsComponent, TranslatePipe],
  template: `
    <app-text-tools [inTable]="true" [hasLittleSpace]="true" />
    @for (menu of menus; track menu) {
      <button type="button" class="worded" aria-haspopup="menu" (click)="showMenu(menu, $event)">
        @if (menu === 'look') {
          <span class="dye"></span>
        }
        {{ 'website.table.' + menu | translate
        }}<ion-icon class="only-wide" name="chevron-down" size="small" />
      </button>
    }
    <ion-popover [isOpen]="!!tap()" [event]="tap()" (didDismiss)="tap.set(undefined)">
      <ng-template>
        <ion-list>
          @switch (openMenu()) {
            @case ('row') {
              <ion-item
                button
                [detail]="false"
                [disabled]="table().data.length >= maxRows"
                (click)="changeAndCloseMenu(withNewRow(0))"
              >
                <ion-label>{{ 'website.table.above' | translate }}</ion-label>
              </ion-item>
              <ion-item
                button
                [detail]="false"
                [disabled]="table().data.length >= maxRows"
                (click)="changeAndCloseMenu(withNewRow(1))"
              >
                <ion-label>{{ 'website.table.below' | translate }}</ion-label>
              </ion-item>
              <ion-item button [detail]="false" [disabled]="table().data.length < 2" (click)="deleteRow()">
                <ion-label>{{ 'website.table.dropRow' | translate }}</ion-label>
              </ion-item>
              <ion-item lines="none">
                <ion-toggle
                  [checked]="table().hasHead"
                  (ionChange)="changed.emit({ ...table(), hasHead: $event.detail.checked })"
                >
                  <span class="ion-text-wrap">{{ 'website.blocks.hasHead' | translate }}</span>
                </ion-toggle>
              </ion-item>
            }
            @case ('column') {
              <ion-item
                button
                [detail]="false"
                [disabled]="table().cols.length >= maxColumns"
                (click)="changeAndCloseMenu(withNewColumn(0))"
              >
                <ion-label>{{ 'website.table.before' | translate }}</ion-label>
              </ion-item>
              <ion-item
                button
                [detail]="false"
                [disabled]="table().cols.length >= maxColumns"
                (click)="changeAndCloseMenu(withNewColumn(1))"
              >
                <ion-label>{{ 'website.table.after' | translate }}</ion-label>
              </ion-item>
              <ion-item button [detail]="false" [disabled]="table().cols.length < 2" (click)="deleteColumn()">
                <ion-label>{{ 'website.table.dropColumn' | translate }}</ion-label>
              </ion-item>
              @if (table().cols.length > 1) {
                <ion-item lines="none">
                  <ion-range
                    labelPlacement="stacked"
                    pin
                    snaps
                    min="1"
                    [max]="13 - table().cols.length"
                    [label]="'website.table.width' | translate: { width: table().cols[column()] }"
                    [value]="table().cols[column()] ?? 1"
                    (ionInput)="setWidth($event.detail.value)"
                  />
                </ion-item>
              }
            }
            @case ('look') {
              @for (style of styles; track style) {
                <ion-item
                  button
                  [detail]="false"
                  [attr.aria-current]="table().style === style || null"
                  (click)="setStyle(style)"
                >
                  <ion-label>{{ 'website.table.styles.' + style | translate }}</ion-label>
                  @if (table().style === style) {
                    <ion-icon slot="end" name="checkmark" />
                  }
                </ion-item>
              }
              @if (table().style === 'coloured') {
                <ion-item>
                  <ion-label>{{ 'website.table.primary' | translate }}</ion-label>
                  <color-picker
                    slot="end"
                    [ngModel]="colours().primary"
                    (ngModelChange)="onColorChange($event, 'primary')"
                  />
                </ion-item>
                <ion-item lines="none">
                  <ion-label>{{ 'website.table.contrast' | translate }}</ion-label>
                  <color-picker
                    slot="end"
                    [ngModel]="colours().contrast"
                    (ngModelChange)="onColorChange($event, 'contrast')"
                  />
                </ion-item>
              }
            }
          }
        </ion-list>
      </ng-template>
    </ion-popover>
  `,
  styles: `
    :host {
      display: contents;
    }
    .dye {
      inline-size: 20px;
      block-size: 20px;
      border-radius: 6px;
      background: linear-gradient(var(--club-first) 45%, var(--card) 45%);
      box-shadow: 0 0 0 1.5px var(--line-strong);
    }
    :host-context(html:not(.wide)) .dye {
      display: none;
    }
  `,
})
export class TableToolsComponent {
  private readonly alerts = inject(AlertsService);
  private readonly currentCell = inject(TablePlace);

  readonly table = input.required<TableBlockData>();
  /**
   * Carries the whole table after a change, so the parent can replace its data with it.
   */
  readonly changed = output<TableBlockData>();

  protected readonly menus: Menu[] = ['row', 'column', 'look'];
  /**
   * Also the endings of the keys under website.table.styles. The template and setStyle both
   * compare with 'coloured', so that word must be the same in all of these places.
   */
  protected readonly styles = ['brand', 'grey', 'plain', 'coloured'];
  /**
   * The template can only read members of the class, so the imported limits are repeated as
   * fields. The items that add a row are disabled once the table has this many.
   */
  protected readonly maxRows = MAX_ROWS;
  protected readonly maxColumns = MAX_COLUMNS;
  protected readonly openMenu = signal<Menu>('row');
  /**
   * The popover is open exactly while this holds an event, and takes its position from it. The
   * template clears it on didDismiss, so that a tap outside the popover also resets the state.
   */
  protected readonly tap = signal<Event | undefined>(undefined);
  /**
   * Limited to the last column, because the table can shrink while the stored place stays the
   * same. If the last of 4 columns (index 3) is deleted, Math.min(3, 2) gives 2, a column that
   * still exists.
   */
  protected readonly column = computed(() =>
    Math.min(this.currentCell.column(), this.table().cols.length - 1),
  );
  private readonly row = computed(() => Math.min(this.currentCell.row(), this.table().data.length - 1));
  /**
   * The pair that the pickers show if the table has no colours of its own. It only becomes part of
   * the table when setStyle chooses 'coloured' or a picker changes.
   */
  protected readonly colours = computed(
    () => this.table().colours ?? { primary: '#313b44', contrast: '#ffffff' },
  );

  protected showMenu(menu: Menu, tap: Event): void {
    this.openMenu.set(menu);
    this.tap.set(tap);
  }

  /**
   * For commands that are finished after one tap. The header switch, the width, the style and the
   * colours are emitted without closing the menu, so the person can keep adjusting them.
   */
  protected changeAndCloseMenu(table: TableBlockData): void {
    this.changed.emit(table);
    this.tap.set(undefined);
  }

  /**
   * The number is added to the current index. If the current row has index 2, then 0 inserts at 2,
   * which is above it, and 1 inserts at 3, which is below it. This only builds the table, and
   * changeAndCloseMenu emits it.
   */
  protected readonly withNewRow = (after: number) => insertRow(this.table(), this.row() + after);
  protected readonly withNewColumn = (after: number) => insertColumn(this.table(), this.column() + after);

  protected async deleteRow(): Promise<void> {
    // Read once before the question, so that the deleted row is the one that was checked for text,
    // even if the current cell changes in the meantime.
    const row = this.row();
    const cells = this.table().data[row] ?? [];
    if (await this.confirmDeletion('website.table.dropRow', cells)) {
      // Reads the table again after the wait, so that changes made while the question was open are
      // kept.
      this.changed.emit(removeRow(this.table(), row));
    }
  }

  protected async deleteColumn(): Promise<void> {
    const column = this.column();
    // Takes one cell from each row. A row that is too short counts as empty here and doesn't cause
    // a question.
    const cells = this.table().data.map((row) => row[column] ?? '');
    if (await this.confirmDeletion('website.table.dropColumn', cells)) {
      this.changed.emit(removeColumn(this.table(), column));
    }
  }

  /** Closes the menu, and asks whether to delete these cells. Empty cells need no question. */
  private async confirmDeletion(header: string, cells: readonly string[]): Promise<boolean> {
    // Happens before the question, so the menu is closed even if the person then decides against
    // deleting.
    this.tap.set(undefined);
    // Markup alone isn't text: a cell with '<p><br></p>' is blank, but a cell with just a picture
    // isn't.
    const hasText = cells.some((cell) => !isBlankHtml(cell));
    // Without text this is true at once, and the confirmation isn't opened.
    return !hasText || this.alerts.confirm(header, 'website.table.dropSure', 'Delete');
  }

  /**
   * The value of an ion-range can be a number or a pair of numbers, so it is accepted as unknown
   * and converted. The template limits it to 1 up to 13 minus the number of columns, which is 10
   * for 3 columns.
   */
  protected setWidth(width: unknown): void {
    const oldWidths = this.table().cols;
    const newWidths = resizeColumn(oldWidths, this.column(), Number(width));
    // Compares the widths by value, since two arrays are never equal by reference: [4, 4, 4]
    // becomes '4,4,4' on both sides. The slider reports its value repeatedly during a drag, and
    // this avoids emitting a table with the same widths.
    const hasChanged = newWidths.join() !== oldWidths.join();
    if (hasChanged) {
      this.changed.emit({ ...this.table(), cols: newWidths });
    }
  }

  protected setStyle(style: string): void {
    // A copy, so that setting the colours below doesn't change the parent's object.
    const table = { ...this.table(), style };
    if (style === 'coloured') {
      // Stores the visible colours, so that a table without any gets the default pair. Other
      // styles leave existing colours in the table, and they reappear when 'coloured' is chosen
      // again.
      table.colours = this.colours();
    }
    this.changed.emit(table);
  }

  protected onColorChange(colour: string, part: 'primary' | 'contrast'): void {
    // Copies both colours before replacing one. If a table has none yet, changing primary also
    // stores '#ffffff' as contrast.
    this.changed.emit({ ...this.table(), colours: { ...this.colours(), [part]: colour } });
  }
}
