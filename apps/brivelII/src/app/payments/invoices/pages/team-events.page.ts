/*
 * Loads one row of payment totals per event for a kind of fee, a team or the whole club, and a
 * season. The inputs and the chosen season are combined into the parameters of a resource, whose
 * loader picks the request for treasurers or the one for managers and merges the rows by event.
 * The template shows a growing slice of the result, which starts again when the fee type, team or
 * season changes. A payment change reloads the rows, and a click on one opens the review of its
 * event.
 */
import { Component, computed, inject, input, linkedSignal, numberAttribute, resource } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ChangeSeasonComponent } from '@app/shared/components/change-season.component';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import type { EventFeeSummary } from '@common/wire/payments/invoices';
import type { InfiniteScrollCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { TeamChoiceComponent } from '../components/team-choice.component';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { EventFeeSummariesService } from '../data/event-fee-summaries.service';
import { mergeRowsByEvent, placesSold } from '../data/fee-summary';
import { createSeasonChoice } from '../data/shown-season';
import { TeamPaymentsService, WHOLE_CLUB } from '../data/team-payments.service';

const EVENTS_PER_STEP = 60;

type EventFeeType = 'matchFee' | 'training' | 'social';
/**
 * Has no entry for match fees. The two load methods must therefore handle 'matchFee' first and
 * return, before they look up a type here.
 */
const eventTypes = { training: 'Training', social: 'Social' } as const;

/** Lists a team's matches, training sessions or social events with their payments. */
@Component({
  selector: 'app-team-payments-event-list',
  imports: [
    ionic,
    ChangeSeasonComponent,
    LoadingStateComponent,
    EventCardComponent,
    MoneyPipe,
    StandardHeaderComponent,
    TeamChoiceComponent,
    TranslatePipe,
  ],
  template: `
    <ion-header class="ion-no-border">
      <app-standard-header
        [besideList]="!openEventId()"
        [title]="'teamPayments.heading.' + feeType() | translate"
        [backButton]="true"
        defaultHref="/app/teamPayments"
      />
    </ion-header>
    <ion-content>
      <app-team-choice [feeKind]="feeType()" [contactLabelId]="team()">
        <app-change-season
          showLabel
          [seasons]="seasonChoice.seasons()"
          [clubSeasonId]="(seasonChoice.season() || undefined)?.clubSeasonId"
          (changeLocalSeason)="seasonChoice.selectSeason($event)"
        />
      </app-team-choice>
      @if (seasonChoice.seasons().length === 1) {
        <p class="soft">
          {{ 'teamPayments.season' | translate: { season: seasonChoice.seasons()[0]?.title } }}
        </p>
      }
      <app-loading-state
        [value]="seasonChoice.season() ? eventRows : seasonChoice.season()"
        icon="receipt-outline"
        emptyTitle="teamPayments.eventList.none"
        (retry)="seasonChoice.reloadSeasons(); eventRows.reload()"
      />
      @for (row of shownRows(); track row.event.eventFixtureId + ' ' + row.contactLabel.contactLabelId) {
        <button
          type="button"
          class="card"
          [attr.aria-current]="row.event.eventFixtureId === openEventId() || null"
          (click)="openReview(row)"
        >
          <app-event-card
            [event]="row.event"
            [contactLabels]="hasSeveralTeams() ? (labels() ?? []) : []"
            hideScore
            hideVenue
          />
          <dl>
            <div>
              <dt>{{ 'teamPayments.eventList.invoiced' | translate }}</dt>
              <dd>{{ row.totalInvoiced | money: row.currency }}</dd>
            </div>
            <div>
              <dt>{{ 'teamPayments.eventList.collected' | translate }}</dt>
              <dd>{{ row.totalPaid | money: row.currency }}</dd>
            </div>
            @if (row.totalAuthed > row.totalPaid) {
              <div>
                <dt>{{ 'teamPayments.eventList.pending' | translate }}</dt>
                <dd>{{ row.totalAuthed - row.totalPaid | money: row.currency }}</dd>
              </div>
            }
            <div>
              <dt>{{ 'teamPayments.eventList.outstanding' | translate }}</dt>
              <dd [class.owed]="row.totalUnAuthed > 0">{{ row.totalUnAuthed | money: row.currency }}</dd>
            </div>
          </dl>
          @if ((row.event.spacesAvailable ?? 0) > 0) {
            <p class="soft">
              {{
                'teamPayments.eventList.spaces'
                  | translate: { taken: placesSold(row), all: row.event.spacesAvailable }
              }}
            </p>
          }
        </button>
      }
      <ion-infinite-scroll
        [disabled]="shownRowCount() >= (eventRows.value() || []).length"
        (ionInfinite)="showMore($event)"
      >
        <ion-infinite-scroll-content />
      </ion-infinite-scroll>
    </ion-content>
  `,
  styles: `
    button.card {
      display: grid;
      gap: var(--space-3);
      inline-size: 100%;
      text-align: start;
    }
    app-event-card {
      padding: 0;
    }
    dl {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2) var(--space-5);
    }
    dt {
      font: var(--text-note);
      color: var(--ink-soft);
    }
    dd {
      font: var(--kit-title);
    }
    .owed {
      color: var(--no);
    }
  `,
})
export class TeamPaymentsEventListPage {
  private readonly invoices = inject(ClubInvoicesService);
  private readonly feeSummaries = inject(EventFeeSummariesService);
  private readonly teamPayments = inject(TeamPaymentsService);

  readonly feeType = input.required<EventFeeType>();
  /**
   * A text such as "12" becomes the number 12, and a text that isn't numeric becomes NaN.
   */
  readonly contactLabelId = input.required({ transform: numberAttribute });
  /**
   * The service decides which team is shown for the requested id, so the rest of the page must use
   * this value and not the input.
   */
  protected readonly team = computed(() => this.teamPayments.visibleTeamId(this.contactLabelId()));
  protected readonly placesSold = placesSold;
  /**
   * Also true for managers who aren't treasurers. For them, the whole club means all teams that
   * they manage.
   */
  protected readonly hasSeveralTeams = computed(() => this.team() === WHOLE_CLUB);
  /**
   * Undefined until the observable emits, so the template falls back to an empty list.
   */
  protected readonly labels = toSignal(inject(ContactLabelService).allContactLabels);
  /** The id of the event that is open beside the list. */
  readonly openEventId = input(0);

  protected readonly seasonChoice = createSeasonChoice();
  /**
   * The loader isn't tracked for signals. Everything that should cause a new request has to be
   * read in the parameters.
   */
  protected readonly eventRows = resource({
    params: shallowEqualComputed(() => {
      // The season can be another falsy value, which the template passes on to the loading state.
      // Here, each of these counts as having no season yet.
      const season = (this.seasonChoice.season() || undefined)?.clubSeasonId;
      // A treasurer's list for the whole club also includes former members, who are no longer in any team.
      const isWholeClub = this.hasSeveralTeams() && this.teamPayments.isTreasurer();
      // A manager of teams 4 and 9 gets [4, 9] for the whole club, but [4] after choosing team 4.
      const teams = this.hasSeveralTeams() ? this.managedTeamIds() : [this.team()];
      // The treasurer's request takes no team ids, so it also works for a treasurer who manages no
      // team. Other users need at least one.
      const hasTeams = isWholeClub || teams.length > 0;
      // Undefined parameters keep the resource idle, so no request is sent before the season, the
      // teams and the service are ready.
      if (!season || !hasTeams || !this.teamPayments.isReady()) return undefined;
      return { season, feeType: this.feeType(), teams, isWholeClub };
    }),
    loader: async ({ params }): Promise<EventFeeSummary[] | false> => {
      const { season, feeType, teams, isWholeClub } = params;
      const rows = await (isWholeClub
        ? this.loadFeesOfClub(feeType, season)
        : this.loadFeesOfTeams(feeType, season, teams));
      // A result of false is passed on unmerged, so that the loading state can tell it from an
      // empty list. Code that reads the rows has to allow for it, as the fallbacks to an empty
      // array do.
      return rows ? mergeRowsByEvent(rows) : rows;
    },
  });
  /**
   * The number of events that are shown. More are added while the user scrolls, because thousands would slow down a
   * phone.
   */
  protected readonly shownRowCount = linkedSignal({
    source: computed(() =>
      [this.feeType(), this.team(), (this.seasonChoice.season() || undefined)?.clubSeasonId].join(),
    ),
    // Runs again when the joined text changes, for example from "matchFee,4,12" to
    // "matchFee,4,13". A reload after a payment leaves that text as it is, so a user who has
    // scrolled to 120 events still sees 120.
    computation: () => EVENTS_PER_STEP,
  });
  protected readonly shownRows = computed(() =>
    (this.eventRows.value() || []).slice(0, this.shownRowCount()),
  );

  /**
   * The subscription is set up here because takeUntilDestroyed without an argument needs an
   * injection context. It ends with the page.
   */
  constructor() {
    // Load the list again when a payment changes on the page of an event, which can be open beside this list.
    this.invoices.debouncedInvoiceChanges.pipe(takeUntilDestroyed()).subscribe(() => this.eventRows.reload());
  }

  private managedTeamIds(): number[] {
    return this.teamPayments.teamsIManage().map(({ contactLabelId }) => contactLabelId);
  }

  private loadFeesOfClub(feeType: EventFeeType, clubSeasonId: number) {
    // Both treasurer requests share this filter. For social events of season 12, the ticket
    // request sends these three values with 12 as the season, plus the event type 'Social'.
    const filter = { clubSeasonId, startDate: -1, endDate: -1 };
    if (feeType === 'matchFee') return this.feeSummaries.getMatchFeeTreasurerSummary(filter);
    return this.feeSummaries.getTreasurerTicketSummary({ ...filter, eventType: eventTypes[feeType] });
  }

  /**
   * The list of team ids isn't empty here, because the parameters stay undefined for a user who
   * would need teams but has none.
   */
  private loadFeesOfTeams(feeType: EventFeeType, clubSeasonId: number, teamIds: number[]) {
    if (feeType === 'matchFee') return this.feeSummaries.managerMatchFeeSummary(teamIds, clubSeasonId);
    return this.feeSummaries.getManagerTicketSummary(teamIds, clubSeasonId, eventTypes[feeType]);
  }

  protected async showMore({ target }: InfiniteScrollCustomEvent): Promise<void> {
    // With 150 events, the count goes from 60 to 120 and then to 180. It may exceed the number of
    // rows, since slice stops at the end, and scrolling is disabled from then on.
    this.shownRowCount.update((count) => count + EVENTS_PER_STEP);
    // Until this is called, the infinite scroll stays in its loading state and doesn't ask for
    // more.
    await target.complete();
  }

  protected async openReview({ event }: EventFeeSummary): Promise<void> {
    // Passes the team of the page and not the one of the row, so a review opened from the list of
    // the whole club keeps that scope.
    await this.teamPayments.openReview(this.feeType(), this.team(), event.eventFixtureId);
  }
}
