import { Component, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** What can be done with one entry of a list. */
@Component({
  selector: 'app-entry-tools',
  imports: [ionic, TranslatePipe],
  template: `
    @if (canMove()) {
      <ion-button
        fill="clear"
        [attr.aria-label]="'website.blocks.up' | translate: { name: name() }"
        (click)="moveUp.emit()"
      >
        <ion-icon slot="icon-only" name="arrow-up" />
      </ion-button>
    }
    <ion-button
      fill="clear"
      [attr.aria-label]="'website.editNamed' | translate: { name: name() }"
      (click)="edit.emit()"
    >
      <ion-icon slot="icon-only" name="create-outline" />
    </ion-button>
    <ion-button
      fill="clear"
      [attr.aria-label]="'website.deleteNamed' | translate: { name: name() }"
      (click)="remove.emit()"
    >
      <ion-icon slot="icon-only" name="trash-outline" />
    </ion-button>
  `,
  host: { style: 'display: contents' },
})
export class EntryToolsComponent {
  readonly name = input.required<string>();
  /** There is an entry above it. */
  readonly canMove = input(false);
  readonly moveUp = output();
  readonly edit = output();
  readonly remove = output();
}

/** The list with one entry a place further up. */
export function movedUp<T>(list: readonly T[], at: number): T[] {
  const moved = [...list];
  moved.splice(at - 1, 0, ...moved.splice(at, 1));
  return moved;
}
