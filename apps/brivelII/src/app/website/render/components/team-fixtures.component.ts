/*
 * Renders a block with the upcoming matches and latest results of one team, whose id comes from
 * the path of the part. Loading finds the team, then the names of all teams, then the related
 * teams and their matches. The team's own settings decide which of the two lists appear, and the
 * heading and layout follow from that. Nothing is rendered until the team is known.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { calcEvContactLabels, calcSportCode } from '@common/events';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { waitForData } from '../loaded';
import { pageAddress } from '../site-address';
import { SitePartComponent } from '../site-component';
import { hasEventPages, type Matches, SiteEventsService } from '../site-events.service';
import { SiteHeadingComponent } from '../site-heading.component';
import { SiteEventComponent, SiteResultComponent } from '../site-match.component';
import { teamPath } from '../site-team-header.component';
import { SiteTeamsService } from '../site-teams.service';
import { SiteWordPipe } from '../site-word.pipe';

/** The next matches of a team, and its latest results. */
@Component({
  selector: 'app-team-fixtures',
  imports: [SiteEventComponent, SiteHeadingComponent, SiteResultComponent, SiteWordPipe],
  template: `
    @if (contactLabel(); as team) {
      <div class="team-fixtures result-card bg-white" [class.one-list]="!showsBoth()">
        <div class="caption">
          <app-site-heading [text]="showsResults() ? '*FIXTURES *& results' : '*FIXTURES *'" />
          @if (calendarUrl(); as href) {
            <a [attr.href]="href"
              ><span>{{ 'GO TO CALENDAR' | siteWord }}</span> <i class="icon-arrow-right"></i
            ></a>
          }
        </div>
        @if (showsFixtures()) {
          <ul class="list upcoming">
            @for (event of matches().fixtures; track event.eventFixtureId) {
              <app-site-event
                [event]="event"
                [teamName]="teamNameOf(event)"
                [hasOwnPage]="haveEventsPages()"
              />
            }
          </ul>
        }
        @if (showsResults()) {
          <ul class="list scores">
            @for (event of matches().results; track event.eventFixtureId) {
              <app-site-result
                [event]="event"
                [teamName]="teamNameOf(event)"
                [sportCodeId]="sportCodeId()"
                [hasOwnPage]="haveEventsPages()"
              />
            }
          </ul>
        }
      </div>
    }
  `,
})
export class TeamFixturesComponent extends SitePartComponent {
  private readonly events = inject(SiteEventsService);
  private readonly labels = inject(ContactLabelService);
  private readonly teams = inject(SiteTeamsService);

  protected readonly contactLabel = signal<ContactLabel | undefined>(undefined);
  protected readonly matches = signal<Matches>({ fixtures: [], results: [] });
  /**
   * This isn't a signal, so a change to it alone doesn't update the page. It must be filled before
   * the matches are set, because teamNameOf reads it for each match that is drawn.
   */
  private allContactLabels: readonly ContactLabel[] = [];

  /**
   * Only an explicit false hides the list. A team without a saved setting shows its fixtures, and
   * the same goes for the results below.
   */
  protected readonly showsFixtures = computed(
    () => this.contactLabel()?.sitesData?.teamPage?.fixtures !== false,
  );
  protected readonly showsResults = computed(
    () => this.contactLabel()?.sitesData?.teamPage?.results !== false,
  );
  protected readonly showsBoth = computed(() => this.showsFixtures() && this.showsResults());
  protected readonly haveEventsPages = computed(() => hasEventPages(this.currentClub()));
  /**
   * Until the team has loaded, calcSportCode gets undefined in place of a list with one team.
   */
  protected readonly sportCodeId = computed(() => {
    const team = this.contactLabel();
    return calcSportCode(this.currentClub(), team && [team]);
  });
  /**
   * The link needs a team that is public and also has a calendar. The fallback id 0 never ends up
   * in an address, because without a team sitesData is missing as well and the result is null.
   */
  protected readonly calendarUrl = computed(() => {
    const { contactLabelId = 0, sitesData } = this.contactLabel() ?? {};
    const hasPublicCalendar = !!sitesData?.public && !!sitesData.hasCalendar;
    return hasPublicCalendar ? pageAddress(teamPath(contactLabelId, 'calendar')) : null;
  });

  override async loadData(): Promise<void> {
    // The path of this part ends with the id of the team, as in "partials/team/fixtures/12.ejs".
    const [, idInPath] = /(\d+)(\.ejs)?$/.exec(this.path()) ?? [];
    // The pattern is tied to the end of the path, so "12.ejs" and "12" both give 12 and digits
    // earlier in the path are ignored. A path without a number at its end gives 0.
    const teamId = Number(idInPath ?? 0);
    const team = await this.teams.loadTeam(teamId);
    // This stops before any signal is set, so the template stays empty for a team that can't be
    // found.
    if (!team) throw new Error('website.reason.offTeam');

    this.allContactLabels = await waitForData(this.labels.allContactLabels, 'The teams');
    this.contactLabel.set(team);
    // The matches are loaded for the related teams and not just for this id. That is why each
    // match looks up its own team name instead of using the name of the loaded team.
    const relatedTeamIds = await this.events.loadRelatedTeamIds(teamId);
    this.matches.set(await this.events.loadMatches(relatedTeamIds));
  }

  /** The name that the team had in the season of this match. */
  protected teamNameOf(event: EventFixture): string {
    // Uses the first team that belongs to the match. If none is found, the name of the loaded team
    // is shown, and an empty text if that is missing too.
    const [team] = calcEvContactLabels(event, this.allContactLabels);
    return team?.name ?? this.contactLabel()?.name ?? '';
  }
}
