import { Service, signal } from '@angular/core';

/** The table cell that contains the cursor. Each editor provides its own instance. */
@Service({ autoProvided: false })
export class TablePlace {
  readonly row = signal(0);
  readonly column = signal(0);

  moveTo(row: number, column: number): void {
    this.row.set(row);
    this.column.set(column);
  }

  isAt(row: number, column: number): boolean {
    return this.row() === row && this.column() === column;
  }
}
