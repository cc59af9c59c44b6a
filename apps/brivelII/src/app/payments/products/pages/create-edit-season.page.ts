/*
 * Shows a modal form for one club season and closes with the saved season. The form doesn't hold a
 * full copy: the displayed season is computed from the season passed in, or from a suggested one,
 * with the user's changes laid on top. Each input writes into that set of changes, and the title,
 * date and live checks read the computed result. On saving, the same changes are applied again,
 * this time over the newest stored version.
 */
import { Component, computed, inject, input, resource, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService } from '@app/session/data/club.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { seasonStartMonth } from '@common/sports';
import type { ClubSeason } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ExplainComponent } from '../components/explain.component';
import { ClubProductsService } from '../data/club-products.service';

type SeasonDateField = 'startTimestamp' | 'endTimestamp';

/** Creates or edits a season: its dates, and whether members can see it yet. */
@Component({
  selector: 'app-create-edit-season-modal',
  imports: [ionic, ModalHeadComponent, ExplainComponent, TranslatePipe],
  template: `
    <app-modal-head
      [title]="
        (isNew() ? 'manageClub.clubSeason.defineSeason' : 'manageClub.clubSeason.editSeason') | translate
      "
    />
    <ion-content>
      @if (isNew()) {
        <p>{{ 'manageClub.clubSeason.defineSeasonExplain' | translate }}</p>
      } @else {
        <ion-input
          labelPlacement="stacked"
          [label]="'manageClub.clubSeason.seasonTitle' | translate"
          [value]="season().title"
          (ionInput)="changeSeason({ title: $event.detail.value ?? '' })"
        />
      }
      <div class="pair">
        <ion-input
          type="date"
          min="2018-01-01"
          [max]="maxDate"
          labelPlacement="stacked"
          [label]="'manageClub.clubSeason.startMonth' | translate"
          [value]="toDateInput(season().startTimestamp)"
          (ionInput)="updateDate($event.detail.value, 'startTimestamp')"
        />
        <ion-input
          type="date"
          min="2018-01-01"
          [max]="maxDate"
          labelPlacement="stacked"
          [label]="'manageClub.clubSeason.endMonth' | translate"
          [value]="toDateInput(season().endTimestamp)"
          (ionInput)="updateDate($event.detail.value, 'endTimestamp')"
        />
      </div>
      @if (!hasValidDates()) {
        <p class="soft" role="alert">{{ 'manageClub.clubSeason.wrongOrder' | translate }}</p>
      }
      <ion-textarea
        labelPlacement="stacked"
        rows="2"
        autoGrow
        [label]="'manageClub.clubSeason.description' | translate"
        [value]="season().description"
        (ionInput)="changeSeason({ description: $event.detail.value ?? '' })"
      />
      <ion-list>
        <ion-item>
          <ion-toggle
            [checked]="season().live"
            [disabled]="!isLiveEditable()"
            (ionChange)="setLive($event.detail.checked)"
          >
            {{ 'manageClub.clubSeason.seasonIsLive' | translate }}
            <p class="soft">{{ 'manageClub.clubSeason.liveForAll' | translate }}</p>
          </ion-toggle>
          <app-explain slot="end" about="seasonLive" />
        </ion-item>
      </ion-list>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <div class="buttons">
          <ion-button fill="outline" (click)="close()">{{ 'productEditor.cancel' | translate }}</ion-button>
          <ion-button [disabled]="!hasValidDates() || !hasTitle() || save.running()" (click)="save.run()">{{
            'productEditor.confirm' | translate
          }}</ion-button>
        </div>
      </ion-toolbar>
    </ion-footer>
  `,
  styleUrl: './product-steps.css',
})
export class CreateEditSeasonModalComponent extends ModalScreen<ClubSeason> {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly products = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);

  readonly clubSeason = input<ClubSeason>();

  /**
   * Used for suggesting the dates of a new season. Saving doesn't rely on this list, which may be
   * remembered, but loads the seasons again.
   */
  private readonly seasons = resource({
    loader: () => this.products.getAllClubSeasons({ remembered: true }),
  });
  /**
   * Gives 0 while the seasons are loading, after a failure and when there are none. The 0 in
   * `Math.max` also outweighs the -1 of seasons without an end, so they don't count as the latest.
   */
  private readonly latestSeasonEnd = computed(() => {
    const seasons = (this.seasons.hasValue() && this.seasons.value()) || [];
    return Math.max(0, ...seasons.map(({ endTimestamp }) => endTimestamp));
  });

  /**
   * The fields that the user has changed. They are stored separately, so that they aren't lost when the other seasons
   * have loaded.
   */
  private readonly changes = signal<Partial<ClubSeason>>({});
  /**
   * The changes come last, so a field that the user has edited wins even when the suggestion
   * underneath is computed again.
   */
  protected readonly season = computed<ClubSeason>(() => ({
    ...(this.clubSeason() ?? this.suggestNextSeason(this.latestSeasonEnd())),
    ...this.changes(),
  }));
  /**
   * A suggested season has the id -1. The negated comparison also treats a missing id as new,
   * which `<= 0` would not.
   */
  protected readonly isNew = computed(() => !(this.season().clubSeasonId > 0));
  /**
   * A new season has no title field in the form, so its empty title must not block saving. An
   * existing season can't be saved with a title of spaces.
   */
  protected readonly hasTitle = computed(() => this.isNew() || !!this.season().title.trim());
  /**
   * An end of -1 stands for a season without an end and is valid with any start above 0. A season
   * of one day passes too, because its end is stored as the end of that day.
   */
  protected readonly hasValidDates = computed(() => {
    const { startTimestamp, endTimestamp } = this.season();
    return startTimestamp > 0 && (endTimestamp === -1 || endTimestamp > startTimestamp);
  });
  /** Once members can see a season, it can't be hidden again. */
  protected readonly isLiveEditable = computed(() => !this.clubSeason()?.live);

  /**
   * Allows four more years, but at least until 2030: in 2025 the limit is 2030-12-31, in 2028 it
   * is 2032-12-31.
   */
  protected readonly maxDate = `${Math.max(2030, this.dates.getLocal().year + 4)}-12-31`;

  protected readonly save = new Task(async () => {
    // Another administrator may have changed other fields of the season meanwhile.
    const seasons = this.isNew() ? [] : await this.products.getAllClubSeasons({ force: true });
    // Without the current list, the changes can't be merged, so nothing is saved and the modal
    // stays open.
    if (!seasons) return;

    const latestVersion = seasons.find(({ clubSeasonId }) => clubSeasonId === this.season().clubSeasonId);
    // Later spreads win: stored values replace those shown, and the user's own changes replace
    // both. If the user edits the title while someone else moves the end date, both edits survive.
    // For a new season `latestVersion` is undefined and adds nothing.
    const editedSeason = { ...this.season(), ...latestVersion, ...this.changes() };
    const savedSeason = await this.products.saveClubSeason(editedSeason);
    if (savedSeason) {
      await this.close(savedSeason);
    }
  });

  /**
   * A time of -1 or 0 becomes an empty field instead of a date around 1970.
   */
  protected toDateInput(time: number): string {
    return time > 0 ? this.dates.toFormat(time, 'yyyy-MM-dd') : '';
  }

  protected changeSeason(newChanges: Partial<ClubSeason>): void {
    this.changes.update((changes) => ({ ...changes, ...newChanges }));
  }

  /** Sets the first or the last day of the season. An empty last day means that the season has no end yet. */
  protected updateDate(day: string | null | undefined, field: SeasonDateField): void {
    // Text that isn't a date yet is ignored, so the earlier value stays. Clearing the first day is
    // ignored as well, since a season needs a start.
    const date = this.dates.fromISO(day ?? '');
    if (date.isValid) {
      // The end is the last moment of the chosen day, so that the day itself still belongs to the
      // season.
      const time = field === 'startTimestamp' ? date.startOf('day') : date.endOf('day');
      this.changeSeason({ [field]: time.toMillis() });
    } else if (field === 'endTimestamp' && !day) {
      this.changeSeason({ endTimestamp: -1 });
    }
  }

  protected async setLive(live: boolean): Promise<void> {
    // The change is stored before the question is asked. If the user declines, `live` then really
    // goes from true to false, which makes the binding switch the toggle back.
    this.changeSeason({ live });
    if (!live || this.isNew()) return;

    const isConfirmed = await this.alerts.confirm(
      'manageClub.clubSeason.goLive',
      'manageClub.clubSeason.goLiveExplain',
      'productEditor.confirm',
    );
    if (!isConfirmed) {
      this.changeSeason({ live: false });
    }
  }

  /** Suggests a season of one year, which begins after the latest season. */
  private suggestNextSeason(latestSeasonEnd: number): ClubSeason {
    // If the latest season ends on 31 August 2025, the suggestion runs from 1 September 2025 to
    // the end of 31 August 2026.
    const hasEarlierSeason = latestSeasonEnd > 0;
    const firstDay = hasEarlierSeason
      ? this.dates.fromMillis(latestSeasonEnd).plus({ days: 1 }).startOf('day')
      : this.getUsualSeasonStart();
    const lastDay = firstDay.plus({ years: 1 }).minus({ days: 1 });
    return {
      clubSeasonId: -1,
      title: '',
      description: '',
      live: false,
      archived: -1,
      startTimestamp: firstDay.toMillis(),
      endTimestamp: lastDay.endOf('day').toMillis(),
    };
  }

  /** The first day of the month in which seasons of the club's sport usually begin. */
  private getUsualSeasonStart() {
    // During the three months before the usual month, suggest the next season and not the current one.
    const inThreeMonths = this.dates.getLocal().plus({ months: 3 });
    const month = seasonStartMonth(this.clubs.getCurrentClub());
    const seasonStart = inThreeMonths.set({ month, day: 1 }).startOf('day');
    // With September as the usual month, 10 July 2025 gives 10 October, so 1 September 2025 is
    // suggested. On 10 May 2025, three months ahead is 10 August, before that year's start, so the
    // result is 1 September 2024.
    return seasonStart > inThreeMonths ? seasonStart.minus({ years: 1 }) : seasonStart;
  }
}
