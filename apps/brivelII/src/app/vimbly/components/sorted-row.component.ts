import { CdkDrag, CdkDragHandle } from '@angular/cdk/drag-drop';
import { Component, inject, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * A row of a `cdkDropList`. People can move it by its handle or with the arrow keys, and remove it if that is allowed.
 */
@Component({
  selector: 'app-sorted-row',
  imports: [CdkDragHandle, ionic, TranslatePipe],
  template: `
    <div><ng-content /></div>
    @if (removable(); as name) {
      <ion-button
        fill="clear"
        color="danger"
        [attr.aria-label]="'mediaTags.remove' | translate: { name }"
        (click)="remove.emit()"
      >
        <ion-icon slot="icon-only" name="trash-outline" />
      </ion-button>
    }
    <button
      type="button"
      cdkDragHandle
      [attr.aria-label]="'Vimbly.builder.components.events.move' | translate"
      (keydown.arrowUp)="$event.preventDefault(); moved.emit(-1)"
      (keydown.arrowDown)="$event.preventDefault(); moved.emit(1)"
    >
      <ion-icon name="reorder-two" />
    </button>
  `,
  styleUrl: './sorted-row.component.css',
  hostDirectives: [CdkDrag],
})
export class SortedRowComponent {
  /** The name of the row, for the label of its remove button. Without a name, there is no such button. */
  readonly removable = input('');

  readonly remove = output<void>();
  /** Emits -1 to move the row up, and 1 to move it down. */
  readonly moved = output<-1 | 1>();

  constructor() {
    inject(CdkDrag).lockAxis = 'y';
  }
}
