/*
 * Shows the title and dates of a season and offers up to two actions. It carries out neither: a
 * tap closes the menu with 'changeSeason' or 'download', and the opener has to act on that value.
 */
import { Component, input } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** A menu that shows the current season, lets the person change it, and downloads its figures. */
@Component({
  selector: 'app-team-stats-options',
  imports: [ionic, DateTimePipe, TranslatePipe],
  template: `
    <ion-content [scrollY]="false">
      <div>
        <h1>{{ seasonTitle() || ('teamPage.stats.lastWeeks' | translate) }}</h1>
        <p class="soft">
          {{ startDate() | dateTime: 'toFormat' : 'dd/MM/yyyy' }} –
          {{ endDate() | dateTime: 'toFormat' : 'dd/MM/yyyy' }}
        </p>
      </div>
      <ion-list>
        @if (seasonCount()) {
          <ion-item button [detail]="false" (click)="close('changeSeason')">
            <ion-label>{{ 'teamPage.stats.changeSeason' | translate }}</ion-label>
          </ion-item>
        }
        @if (canDownload()) {
          <ion-item button [detail]="false" (click)="close('download')">
            <ion-label>{{ 'teamPage.stats.download' | translate }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
  styles: 'h1 { font: var(--kit-title); }',
})
export class TeamStatsOptionsComponent extends ModalScreen<'changeSeason' | 'download'> {
  /**
   * An empty title makes the heading fall back to the text 'teamPage.stats.lastWeeks'.
   */
  readonly seasonTitle = input.required<string>();
  readonly startDate = input.required<number>();
  readonly endDate = input.required<number>();
  /**
   * Used just as a yes or no: 0 hides the item for changing the season, and 1 is enough to show
   * it.
   */
  readonly seasonCount = input.required<number>();
  /**
   * If this is false and there are no seasons, the menu has no items.
   */
  readonly canDownload = input.required<boolean>();
}
