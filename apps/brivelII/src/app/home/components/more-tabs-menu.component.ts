/*
 * Shows the given entries as a list and closes the modal with the name of the tapped one; it
 * doesn't navigate itself.
 */
import { Component, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { TabEntry } from '../home.screens';

/** A menu with the tabs that don't fit in a narrow window. */
@Component({
  selector: 'app-more-tabs-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list lines="full">
      @for (entry of entries(); track entry.name) {
        <ion-item button [detail]="false" (click)="close(entry.name)">
          <ion-label>{{ entry.label | translate }}</ion-label>
          @if (entry.count) {
            <ion-badge slot="end">{{ entry.count }}</ion-badge>
          }
        </ion-item>
      }
    </ion-list>
  `,
})
export class MoreTabsMenuComponent extends ModalScreen<string> {
  /**
   * Names must be unique, because they identify the rows as well as the result. An entry whose
   * count is 0 or missing gets no badge.
   */
  readonly entries = input.required<TabEntry[]>();
}
