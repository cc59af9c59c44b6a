/*
 * Turns clicks on two icon buttons into the outputs `edit` and `remove`; the parent does the
 * actual work, including any question before deletion.
 */
import { Component, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** The buttons of a list entry, to edit or delete it. */
@Component({
  selector: 'app-entry-tools',
  imports: [ionic, TranslatePipe],
  template: `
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
  /**
   * Used only in the labels for screen readers, where it tells the buttons of one entry from those
   * of the next.
   */
  readonly name = input.required<string>();
  readonly edit = output();
  readonly remove = output();
}
