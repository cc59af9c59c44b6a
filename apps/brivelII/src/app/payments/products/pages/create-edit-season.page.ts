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

type Edge = 'startTimestamp' | 'endTimestamp';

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
          (ionInput)="change({ title: $event.detail.value ?? '' })"
        />
      }
      <div class="pair">
        <ion-input
          type="date"
          min="2018-01-01"
          [max]="lastDay"
          labelPlacement="stacked"
          [label]="'manageClub.clubSeason.startMonth' | translate"
          [value]="day(season().startTimestamp)"
          (ionInput)="updateDate($event.detail.value, 'startTimestamp')"
        />
        <ion-input
          type="date"
          min="2018-01-01"
          [max]="lastDay"
          labelPlacement="stacked"
          [label]="'manageClub.clubSeason.endMonth' | translate"
          [value]="day(season().endTimestamp)"
          (ionInput)="updateDate($event.detail.value, 'endTimestamp')"
        />
      </div>
      @if (!isInOrder()) {
        <p class="soft" role="alert">{{ 'manageClub.clubSeason.wrongOrder' | translate }}</p>
      }
      <ion-textarea
        labelPlacement="stacked"
        rows="2"
        autoGrow
        [label]="'manageClub.clubSeason.description' | translate"
        [value]="season().description"
        (ionInput)="change({ description: $event.detail.value ?? '' })"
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
          <ion-button [disabled]="!isInOrder() || !hasTitle() || save.running()" (click)="save.run()">{{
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
  private readonly cps = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);

  readonly clubSeason = input<ClubSeason>();

  private readonly seasons = resource({ loader: () => this.cps.getAllClubSeasons({ remembered: true }) });
  private readonly latestEnd = computed(() => {
    const seasons = (this.seasons.hasValue() && this.seasons.value()) || [];
    return Math.max(0, ...seasons.map(({ endTimestamp }) => endTimestamp));
  });

  /** Only what the user has changed, so that it stays when the other seasons have loaded. */
  private readonly changes = signal<Partial<ClubSeason>>({});
  protected readonly season = computed<ClubSeason>(() => ({
    ...(this.clubSeason() ?? this.nextYear(this.latestEnd())),
    ...this.changes(),
  }));
  protected readonly isNew = computed(() => !(this.season().clubSeasonId > 0));
  protected readonly hasTitle = computed(() => this.isNew() || !!this.season().title.trim());
  protected readonly isInOrder = computed(() => {
    const { startTimestamp, endTimestamp } = this.season();
    return startTimestamp > 0 && (endTimestamp === -1 || endTimestamp > startTimestamp);
  });
  /** Once members can see a season, it can't be hidden again. */
  protected readonly isLiveEditable = computed(() => !this.clubSeason()?.live);

  protected readonly lastDay = `${Math.max(2030, this.dates.getLocal().year + 4)}-12-31`;

  protected readonly save = new Task(async () => {
    // Another administrator may have changed other fields of the season meanwhile.
    const seasons = this.isNew() ? [] : await this.cps.getAllClubSeasons({ force: true });
    if (!seasons) return;
    const latest = seasons.find(({ clubSeasonId }) => clubSeasonId === this.season().clubSeasonId);
    const saved = await this.cps.saveClubSeason({ ...this.season(), ...latest, ...this.changes() });
    if (saved) {
      await this.close(saved);
    }
  });

  protected day(time: number): string {
    return time > 0 ? this.dates.toFormat(time, 'yyyy-MM-dd') : '';
  }

  protected change(changes: Partial<ClubSeason>): void {
    this.changes.update((before) => ({ ...before, ...changes }));
  }

  /** The end date includes the whole day. */
  protected updateDate(day: string | null | undefined, edge: Edge): void {
    const date = this.dates.fromISO(day ?? '');
    if (!date.isValid) {
      if (edge === 'endTimestamp' && !day) {
        this.change({ endTimestamp: -1 });
      }
      return;
    }
    this.change({ [edge]: (edge === 'startTimestamp' ? date.startOf('day') : date.endOf('day')).toMillis() });
  }

  protected async setLive(live: boolean): Promise<void> {
    this.change({ live });
    if (!live || this.isNew()) return;
    const isSure = await this.alerts.confirm(
      'manageClub.clubSeason.goLive',
      'manageClub.clubSeason.goLiveExplain',
      'productEditor.confirm',
    );
    if (!isSure) {
      this.change({ live: false });
    }
  }

  /** Suggests a season after the latest one. For the first season, it begins in the usual month of the club's sport. */
  private nextYear(latestEnd: number): ClubSeason {
    // From three months before that month, it suggests the coming season.
    const soon = this.dates.getLocal().plus({ months: 3 });
    const month = seasonStartMonth(this.clubs.getCurrentClub());
    const start = soon.set({ month, day: 1 }).startOf('day');
    const usual = start > soon ? start.minus({ years: 1 }) : start;
    const first = latestEnd > 0 ? this.dates.fromMillis(latestEnd).plus({ days: 1 }).startOf('day') : usual;
    return {
      clubSeasonId: -1,
      title: '',
      description: '',
      live: false,
      archived: -1,
      startTimestamp: first.toMillis(),
      endTimestamp: first.plus({ years: 1 }).minus({ days: 1 }).endOf('day').toMillis(),
    };
  }
}
