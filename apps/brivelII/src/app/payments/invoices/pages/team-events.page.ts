import { Component, computed, inject, input, numberAttribute, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ionic } from '@app/shared/ionic';
import type { EventFeeSummary } from '@common/wire/payments/invoices';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { TeamChoiceComponent } from '../components/team-choice.component';

/** What each match, training or social of a team has brought in, and what is still owed. */
@Component({
  selector: 'app-team-payments-event-list',
  imports: [
    ionic,
    NotLoadedComponent,
    EventCardComponent,
    MoneyPipe,
    StandardHeaderComponent,
    TeamChoiceComponent,
    TranslatePipe,
  ],
  template: `
    <ion-header class="ion-no-border">
      <app-standard-header
        [title]="'teamPayments.heading.' + feeType() | translate"
        [backButton]="true"
        defaultHref="/app/teamPayments"
      />
    </ion-header>
    <ion-content>
      <app-team-choice [kind]="feeType()" [contactLabelId]="contactLabelId()" />
      @if (rows.isLoading()) {
        <div class="card" aria-busy="true"><ion-skeleton-text /><ion-skeleton-text /></div>
      } @else if (list(); as list) {
        @for (row of list; track row.event.eventFixtureId) {
          <button type="button" class="card" (click)="review(row)">
            <app-event-card [event]="row.event" [contactLabels]="[]" hideScore compact />
            <dl>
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
                <dd [class.owed]="row.totalOwing > 0">{{ row.totalOwing | money: row.currency }}</dd>
              </div>
            </dl>
            @if ((row.event.spacesAvailable ?? 0) > 0) {
              <p class="soft">
                {{
                  'teamPayments.eventList.spaces'
                    | translate: { taken: row.spacesTaken, all: row.event.spacesAvailable }
                }}
              </p>
            }
          </button>
        } @empty {
          <div class="empty">
            <p>{{ 'teamPayments.eventList.none' | translate }}</p>
          </div>
        }
      } @else {
        <app-not-loaded (again)="rows.reload()" />
      }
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
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly nav = inject(NavController);
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  readonly feeType = input.required<'matchFee' | 'training' | 'social'>();
  readonly contactLabelId = input.required({ transform: numberAttribute });

  protected readonly rows = resource({
    params: () => (this.club().club ? { kind: this.feeType(), team: this.contactLabelId() } : undefined),
    loader: async ({ params: { kind, team } }): Promise<EventFeeSummary[] | false> => {
      const season = await this.cps.getCurrentClubSeason();
      // A failure is none of "there is none".
      if (!season) return (await this.cps.getAllClubSeasons()) && [];
      if (team < 1) return [];
      if (kind === 'matchFee') return this.invoices.managerMatchFeeSummary([team], season.clubSeasonId);
      const type = kind === 'training' ? 'Training' : 'Social';
      return this.invoices.getManagerTicketSummary([team], season.clubSeasonId, type);
    },
  });
  protected readonly list = computed(() => this.rows.value() || undefined);

  protected async review({ event }: EventFeeSummary): Promise<void> {
    const way = `/app/teamPayments/${this.feeType()}/${this.contactLabelId()}`;
    await this.nav.navigateForward(`${way}/review/${event.eventFixtureId}`);
  }
}
