/*
 * Lists the fee types and, on a wide screen, shows a router outlet next to them in which the
 * selected page opens. What is shown there follows from the address: each finished navigation
 * updates `url`, `openPage` parses it, and three computed lists derived from that decide what
 * fills the left pane. A click on a fee type changes none of this state directly; it only calls
 * the service. On a mobile resolution the same list template is rendered alone, without panes or
 * outlet.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { createListBackHandler } from '@app/shared/data/go-back';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map } from 'rxjs';
import { OutstandingFeesComponent } from '../components/outstanding-fees.component';
import { type FeeKind, feeKinds, TeamPaymentsService } from '../data/team-payments.service';
import { TeamPaymentsEventListPage } from './team-events.page';
import { TeamHoldersPage } from './team-holders.page';
import { TeamPaymentsIndividualsPage } from './team-individuals.page';

/**
 * The `Record` type demands an entry for each `FeeKind`, so a newly added kind does not compile
 * until it has an icon here.
 */
const icons: Record<FeeKind, string> = {
  individuals: 'people-outline',
  memberships: 'id-card-outline',
  matchFee: 'football-outline',
  training: 'timer-outline',
  social: 'wine-outline',
  fine: 'pricetag-outline',
  donation: 'heart-outline',
  fixed: 'shirt-outline',
  passes: 'ticket-outline',
};

/**
 * The start page for team payments, with the list of fee types. On a wide screen, the page of the selected type opens
 * beside it.
 */
@Component({
  selector: 'app-team-payments',
  imports: [
    ionic,
    NgTemplateOutlet,
    OutstandingFeesComponent,
    StandardHeaderComponent,
    TeamHoldersPage,
    TeamPaymentsEventListPage,
    TeamPaymentsIndividualsPage,
    TranslatePipe,
  ],
  template: `
    @if (isMobile) {
      <ng-container [ngTemplateOutlet]="list" />
    } @else {
      <div class="panes" [class.open]="openPage()">
        @if (openEventList(); as events) {
          <app-team-payments-event-list
            class="ion-page"
            [feeType]="events.kind"
            [contactLabelId]="events.team"
            [openEventId]="events.id"
          />
        } @else if (openHolderList(); as list) {
          <app-team-payments-holders
            class="ion-page"
            [feeType]="list.kind"
            [contactLabelId]="list.team"
            [openMemberId]="list.id"
          />
        } @else if (openMemberList(); as list) {
          <app-team-payments-individuals
            class="ion-page"
            [feeType]="list.kind"
            [contactLabelId]="list.team"
            [openMemberId]="list.id"
          />
        } @else {
          <div class="ion-page"><ng-container [ngTemplateOutlet]="list" /></div>
        }
        <ion-router-outlet [animated]="false" />
      </div>
    }
    <ng-template #list>
      <ion-header class="ion-no-border">
        <app-standard-header
          [title]="'teamPayments.title' | translate"
          [backButton]="true"
          [goToPreviousStep]="goBack"
        />
      </ion-header>
      <ion-content>
        @if (hasNone()) {
          <div class="empty">
            <ion-icon name="wallet-outline" aria-hidden="true" />
            <h2>{{ 'teamPayments.noTeam' | translate }}</h2>
            <p>{{ 'teamPayments.noTeamText' | translate }}</p>
          </div>
        } @else {
          @if (isTreasurer()) {
            <app-outstanding-payments-card doCalc />
          } @else {
            <p>{{ 'teamPayments.intro' | translate }}</p>
          }
          <ion-list>
            @for (kind of kinds; track kind) {
              <ion-item
                button
                detail
                [attr.aria-current]="openPage()?.kind === kind || null"
                (click)="loadFees(kind)"
              >
                <ion-icon slot="start" [name]="icons[kind]" aria-hidden="true" />
                <ion-label>
                  {{ 'teamPayments.heading.' + kind | translate }}
                  <p>{{ 'teamPayments.description.' + kind | translate }}</p>
                </ion-label>
              </ion-item>
            }
          </ion-list>
        }
      </ion-content>
    </ng-template>
  `,
})
export class TeamPaymentsPage {
  /**
   * Field initialisers run from top to bottom, so this has to stay above the fields that read from
   * it, just as `router` has to stay above `url`.
   */
  private readonly teamPayments = inject(TeamPaymentsService);
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly isTreasurer = this.teamPayments.isTreasurer;
  protected readonly hasNone = this.teamPayments.hasNoAccess;
  /**
   * A template can only reach members of its class, hence this field and the next one for
   * constants of the module.
   */
  protected readonly kinds = feeKinds;
  protected readonly icons = icons;
  protected readonly goBack = createListBackHandler(() => '/app/dashboard', '/app/teamPayments');

  private readonly router = inject(Router);
  /**
   * The stream reports only navigations that end after the subscription, so the initial value
   * supplies the address until then. The address after redirects is used because that is where the
   * user ends up.
   */
  private readonly url = toSignal(
    this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      map(({ urlAfterRedirects }) => urlAfterRedirects),
    ),
    { initialValue: this.router.url },
  );
  /** The page that is open beside the list. */
  protected readonly openPage = computed(() => {
    // For example "/app/teamPayments/md/fine/12/345", with the ids of a team and of a member or an event.
    const pattern = /teamPayments\/md\/(\w+)\/(-?\d+)(?:\/(?:review\/)?(\d+))?/;
    // The example yields "fine", "12" and "345". With "/app/teamPayments/md/fine/12" the last
    // group stays undefined, and a "review/" before the id is skipped. A team id may be negative,
    // a member or event id may not. Without a match, the empty array leaves all three undefined
    // instead of failing.
    const [, kind, team, id] = this.url().match(pattern) ?? [];
    // A missing id becomes 0, which `openListOfKind` takes as "only the list is open". The kind is
    // still any word from the address here, not a checked `FeeKind`.
    return kind ? { kind, team: Number(team), id: Number(id ?? 0) } : undefined;
  });
  /**
   * If an event or a member is open, one of the following is the list to which they belong. It replaces the list of fee
   * types.
   */
  protected readonly openEventList = computed(() => this.openListOfKind(['matchFee', 'training', 'social']));
  /**
   * The three groups share no kind, so at most one of these lists is defined at a time. A kind
   * that is in none of them keeps the fee types in the left pane even while a member or event is
   * open.
   */
  protected readonly openHolderList = computed(() => this.openListOfKind(['memberships', 'passes']));
  protected readonly openMemberList = computed(() =>
    this.openListOfKind(['individuals', 'fine', 'donation', 'fixed']),
  );

  /**
   * The type parameter keeps the result as narrow as the kinds passed in, so each list component
   * receives only the fee types of its group.
   */
  private openListOfKind<Kind extends FeeKind>(
    kinds: Kind[],
  ): { kind: Kind; team: number; id: number } | undefined {
    // Reading the signal here makes each calling `computed` depend on it, so the lists follow the
    // address.
    const openPage = this.openPage();
    // Searching the given kinds, rather than casting the word from the address, both checks it and
    // gives it the narrow type. An unknown word finds nothing.
    const kind = kinds.find((listKind) => listKind === openPage?.kind);
    // The id is 0 if neither a member nor an event is open.
    if (!openPage?.id || !kind || this.hasNone()) return undefined;
    // For "fine/12/345", only `openMemberList` gets a value: kind "fine", team 12 and id 345. The
    // id lets that list know which entry is open.
    return { kind, team: openPage.team, id: openPage.id };
  }

  /**
   * The highlighted entry does not change with this call, but once a navigation ends at an address
   * that names the kind.
   */
  protected loadFees(kind: FeeKind): Promise<void> {
    return this.teamPayments.loadFees(kind);
  }
}
