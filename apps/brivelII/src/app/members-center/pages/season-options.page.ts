/*
 * Shows the season actions as a list and hands the tapped one to the inherited close(). Each
 * option string is also the end of its translation key, so a new option needs a text under
 * membersCenter.season.
 */
import { Component, computed, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { SeasonOption } from '../members-center.screens';

/** The menu of the club's season. */
@Component({
  selector: 'app-season-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
        @for (option of options(); track option) {
          <ion-item button [detail]="false" (click)="close(option)">
            <ion-label>{{ 'membersCenter.season.' + option | translate }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class SeasonOptionsPage extends ModalScreen<SeasonOption> {
  readonly hasSeason = input.required<boolean>();

  /**
   * The array order is the order on screen. Without a season, 'create' is the only entry.
   */
  protected readonly options = computed<SeasonOption[]>(() =>
    this.hasSeason() ? ['create', 'edit', 'editOptIn', 'archive'] : ['create'],
  );
}
