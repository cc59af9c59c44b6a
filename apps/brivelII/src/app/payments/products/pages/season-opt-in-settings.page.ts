/*
 * Edits two settings of a club in a modal: the opt-in season and the optional cut-off date. The
 * editable values are linked signals, which start from the club's stored values and start again
 * from them if those change. Each handler sets its signal and marks `changes`, which enables the
 * save button. `save` then gathers the values, has the account service edit the club behind a
 * loader, and closes the modal with true.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Sets the season for which members are asked whether they will stay, and the date that decides who counts as an adult.
 */
@Component({
  selector: 'app-season-opt-in-settings',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'seasonOptInSettings.title' | translate" />
    <ion-content>
      <ion-select
        labelPlacement="stacked"
        interface="popover"
        [label]="'seasonOptInSettings.season' | translate"
        [placeholder]="'seasonOptInSettings.none' | translate"
        [value]="requireOptInSeasonId()"
        (ionChange)="selectSeason($event.detail.value)"
      >
        <ion-select-option [value]="-1">{{ 'seasonOptInSettings.none' | translate }}</ion-select-option>
        @for (season of seasons(); track season.clubSeasonId) {
          <ion-select-option [value]="season.clubSeasonId">{{ season.title }}</ion-select-option>
        }
      </ion-select>
      <ion-list>
        <ion-item>
          <ion-toggle [checked]="ageGroupDate()" (ionChange)="toggleCutOffDate($event.detail.checked)">{{
            'seasonOptInSettings.cutOff' | translate
          }}</ion-toggle>
        </ion-item>
      </ion-list>
      <div class="soft">
        <p>{{ 'seasonOptInSettings.explain' | translate }}</p>
        <p>{{ 'seasonOptInSettings.example' | translate }}</p>
      </div>
      @if (ageGroupDate()) {
        <ion-input
          type="date"
          labelPlacement="stacked"
          [label]="'seasonOptInSettings.day' | translate"
          [value]="cutOffDay()"
          (ionInput)="dateSelected($event.detail.value)"
        />
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!changes() || save.running()" (click)="save.run()">{{
          'productEditor.save' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class SeasonOptInSettingsComponent extends ModalScreen<boolean> {
  private readonly account = inject(UserAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly loader = inject(LoaderService);

  readonly currentClub = input.required<ClubRecord>();
  readonly clubSeason = input.required<ClubSeason>();
  readonly seasons = input.required<ClubSeason[]>();

  private readonly storedCutOffDate = computed(
    () => this.currentClub().registrationSettings?.juniorCutOffDate ?? 0,
  );
  /**
   * Stored values of 0 and 1 both count as no date, so the toggle starts off for them.
   */
  protected readonly ageGroupDate = linkedSignal(() => this.storedCutOffDate() > 1);
  /**
   * Without a stored date this starts at the beginning of the season, so the date field already
   * has a day when the toggle is turned on.
   */
  private readonly juniorCutOff = linkedSignal(() =>
    this.storedCutOffDate() > 1 ? this.storedCutOffDate() : this.clubSeason().startTimestamp,
  );
  /**
   * A date input accepts its value only in this format.
   */
  protected readonly cutOffDay = computed(() => this.dates.toFormat(this.juniorCutOff(), 'yyyy-MM-dd'));
  /**
   * A missing, zero or negative id becomes -1, the value of the "none" option, so the select
   * always has a matching choice for it.
   */
  protected readonly requireOptInSeasonId = linkedSignal(() => {
    const { requireOptInSeasonId = 0 } = this.currentClub();
    return requireOptInSeasonId > 0 ? requireOptInSeasonId : -1;
  });
  /**
   * Never goes back to false, so choosing the old value again still leaves the save button
   * enabled.
   */
  protected readonly changes = signal(false);

  /** Closes even after an error, which shows a message. The caller then loads the club again. */
  protected readonly save = new Task(async () => {
    // With the toggle off, 0 is stored, which is read as no date the next time. The chosen day is
    // then not kept.
    const juniorCutOffDate = this.ageGroupDate() ? this.juniorCutOff() : 0;
    const requireOptInSeasonId = this.requireOptInSeasonId();
    // Builds the change from the record it is given, and spreads that record's registration
    // settings so that only the cut-off date in them is replaced.
    const changeSettings = ({ registrationSettings }: ClubRecord) =>
      ({
        registrationSettings: { ...registrationSettings, juniorCutOffDate },
        requireOptInSeasonId,
      }) as Partial<ClubRecord>;
    await this.loader.withLoader(() => this.account.editClub(this.currentClub().club, changeSettings));
    await this.close(true);
  });

  protected selectSeason(id: number): void {
    this.requireOptInSeasonId.set(id);
    this.changes.set(true);
  }

  protected toggleCutOffDate(isOn: boolean): void {
    // Leaves `juniorCutOff` alone, so turning the toggle off and on again before saving brings
    // back the same day.
    this.ageGroupDate.set(isOn);
    this.changes.set(true);
  }

  /** Stores the end of the selected day as the cut-off date. */
  protected dateSelected(day: string | null | undefined): void {
    const date = this.dates.fromISO(day ?? '');
    // An emptied field gives an invalid date. The last valid day then stays, and nothing is marked
    // as changed.
    if (!date.isValid) return;
    // The last millisecond of the day, so that the whole selected day lies before the cut-off.
    this.juniorCutOff.set(date.endOf('day').toMillis());
    this.changes.set(true);
  }
}
