/*
 * Shows the website's teams and groups as a filterable list and opens the one that is clicked. The
 * labels from the contact service are flattened into `contactLabels`, and `filteredTeams` narrows
 * them by the chosen segment and by what is public. The selection isn't stored in a field: on a
 * wide screen, a click changes the URL, the router reports it, and the id read back from the URL
 * highlights the row and opens the second pane. On a small screen, the same list template fills
 * the page and the team opens on a route of its own.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { isLive } from '@common/members';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, startWith } from 'rxjs';
import { SiteHeadComponent } from '../components/site-head.component';
import { teamSiteStatus } from '../data/team-site';

/**
 * Lists the teams and groups that can have pages on the website. On a wide screen, the selected one is shown beside
 * them.
 */
@Component({
  selector: 'app-teams',
  imports: [
    ionic,
    ContactLabelIconComponent,
    LoadingStateComponent,
    NgTemplateOutlet,
    SiteHeadComponent,
    TranslatePipe,
  ],
  template: `
    @if (isMobile) {
      <ng-container [ngTemplateOutlet]="list" />
    } @else {
      <div class="panes" [class.open]="!!contactLabelId()">
        <div class="ion-page"><ng-container [ngTemplateOutlet]="list" /></div>
        <ion-router-outlet [animated]="false" />
      </div>
    }
    <ng-template #list>
      <ion-header>
        <app-site-head
          heading="website.teamsPage.heading"
          [tutorial]="isMobile ? 'TEAMS_SETTINGS_MOBILE' : 'TEAMS_SETTINGS'"
        />
      </ion-header>
      <ion-content>
        <ion-segment [value]="segment()" (ionChange)="filterChanged($event.detail.value)">
          <ion-segment-button value="all">{{ 'website.teamsPage.all' | translate }}</ion-segment-button>
          <ion-segment-button value="live">{{ 'website.teamsPage.live' | translate }}</ion-segment-button>
        </ion-segment>
        <h2 class="head">
          {{ (incGroups() ? 'website.teamsPage.teamsGroups' : 'website.teamsPage.teams') | translate }}
        </h2>
        <app-loading-state [value]="contactLabels()" />
        @if (contactLabels()) {
          <ion-list>
            @for (label of filteredTeams(); track label.contactLabelId) {
              <ion-item
                button
                [class.active]="label.contactLabelId === contactLabelId()"
                [attr.aria-current]="label.contactLabelId === contactLabelId() ? 'true' : null"
                (click)="navigateTo(label.contactLabelId)"
              >
                <app-contact-label-icon slot="start" [contactLabel]="label" />
                <ion-label>{{ label.name }}</ion-label>
                @let state = teamStatus(label.sitesData);
                @if (state === 'isWaiting') {
                  <span slot="end" class="chip due">{{
                    'website.teamsPage.teamsOptionsPage.heading.isWaiting' | translate
                  }}</span>
                } @else if (segment() === 'all' && state !== 'isHidden') {
                  <span slot="end" class="chip">{{ 'website.teamsPage.isLive' | translate }}</span>
                }
              </ion-item>
            } @empty {
              <ion-item>
                <ion-label
                  ><p>{{ 'website.teamsPage.noTeams' | translate }}</p></ion-label
                >
              </ion-item>
            }
            @if (segment() === 'live') {
              <ion-item button (click)="addTeamGroup()">
                <ion-icon slot="start" name="add-outline" />
                <ion-label>{{ 'website.teamsPage.add' | translate }}</ion-label>
              </ion-item>
            }
          </ion-list>
        }
      </ion-content>
    </ng-template>
  `,
})
export class TeamsPage {
  private readonly account = inject(UserAccountService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly labels = inject(ContactLabelService);
  private readonly navigation = inject(NavController);
  /**
   * Must stay above `currentUrl`, whose initializer already reads the router. The same goes for
   * `labels` and `contactLabels`.
   */
  private readonly router = inject(Router);

  /**
   * Whether this page was opened on a small screen. It keeps its layout when the window changes, because phones and
   * wide screens have different routes.
   */
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  /**
   * The template can only call members of the class, so the imported function is exposed here.
   */
  protected readonly teamStatus = teamSiteStatus;
  protected readonly segment = signal<'all' | 'live'>('all');
  /**
   * Router events only report later navigations, so `startWith` supplies the URL at creation.
   * Without it, `requireSync` would throw, because there would be no value yet. At
   * `/app/website/teams/open-md/42`, the id below becomes 42. At other URLs it is `NaN`, which is
   * falsy and equals no label's id, so no row is highlighted.
   */
  private readonly currentUrl = toSignal(
    this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      map(({ urlAfterRedirects }) => urlAfterRedirects),
      startWith(this.router.url),
    ),
    { requireSync: true },
  );
  /** The id of the team that is open. */
  protected readonly contactLabelId = computed(() =>
    Number(/\/teams\/open-md\/(\d+)/.exec(this.currentUrl())?.[1]),
  );

  /**
   * An emission only tells that the labels have changed; the list itself is read from the service.
   * An empty emission is passed on, so the list isn't rendered until there are labels.
   */
  protected readonly contactLabels = toSignal(
    this.labels.currentContactLabels.pipe(map((labels) => labels && this.labels.flattenLabelTree())),
  );
  /**
   * A live label with `public` set appears in both segments, even if its `displayTeam` is off. A
   * label that isn't public appears only under "all", and only with `displayTeam` on.
   */
  protected readonly filteredTeams = computed(() => {
    const showsAllTeams = this.segment() === 'all';
    return (this.contactLabels() ?? []).filter((label) => {
      const isPublic = !!label.sitesData?.public;
      const isListedTeam = showsAllTeams && label.displayTeam;
      return isLive(label) && (isPublic || isListedTeam);
    });
  });
  /**
   * Depends on the rows shown, so the heading can change with the segment. A single group is
   * enough to mention groups.
   */
  protected readonly incGroups = computed(() => this.filteredTeams().some((label) => !label.displayTeam));

  protected filterChanged(segment: unknown): void {
    // The event's value is untyped, so anything except "live" falls back to "all".
    this.segment.set(segment === 'live' ? 'live' : 'all');
  }

  /** Lets the webmaster choose a team, and opens its page. Like administrators, webmasters can choose any team. */
  protected async addTeamGroup(): Promise<void> {
    // A copy for the chooser, so the signed-in user's own object keeps its values. The fields
    // after the spread override those of the user. The address book id comes from the first label
    // and is undefined if there is none.
    const administrator = {
      ...this.account.getCurrentUser(),
      addressBookId: this.contactLabels()?.[0]?.addressBookId,
      addressLabels: [],
      voucherAdministrator: true,
    };
    const options = { allSections: true };
    const selectedTeams = await this.teamChooser.chooseTeam(administrator, 'event', options);
    // Only the first choice is opened, and nothing happens without one. Choosing saves nothing
    // here: the team joins the "live" segment once it is public.
    const team = selectedTeams?.[0];
    if (team) {
      await this.navigateTo(team.contactLabelId);
    }
  }

  protected async navigateTo(teamId: number): Promise<void> {
    if (this.isMobile) {
      await this.navigation.navigateForward(`/app/website/teams/open/${teamId}`);
    } else {
      // `open-md` has to match the pattern in `contactLabelId`. Replacing the history entry means
      // that Back doesn't step through each team viewed before.
      await this.router.navigateByUrl(`/app/website/teams/open-md/${teamId}`, { replaceUrl: true });
    }
  }
}
