/*
 * Renders one button for each sort key and emits the key that is clicked. It doesn't sort or
 * remember anything itself, so the checkmark moves only when the parent passes a new `sortedBy`.
 */
import { Component, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import type { SortKey } from '../data/folder-view';

/** A menu to sort the content of a folder. Only files can be sorted by date. */
@Component({
  selector: 'app-sort-popover',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      <ion-list-header>{{ 'clubFolders.sort.heading' | translate }}</ion-list-header>
      @for (key of hasFiles() ? keys : keys.slice(0, 1); track key) {
        <ion-item
          button
          [detail]="false"
          [attr.aria-current]="key === sortedBy() || null"
          (click)="sort.emit(key)"
        >
          <ion-label>{{ 'clubFolders.sort.' + key | translate }}</ion-label>
          @if (key === sortedBy()) {
            <ion-icon slot="end" name="checkmark" />
          }
        </ion-item>
      }
    </ion-list>
  `,
})
export class SortPopoverComponent {
  readonly hasFiles = input(false);
  readonly sortedBy = input<SortKey>();
  readonly sort = output<SortKey>();

  /**
   * The order matters: without files, the template keeps only the first entry, so 'name' has to
   * stay in front.
   */
  protected readonly keys = ['name', 'date'] as const;
}
