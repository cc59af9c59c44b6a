/*
 * Renders one of the two match lists on the home page, as tabs with a list of matches for each
 * section of the club. loadData finds the home page's saved settings, resolves the labels of the
 * chosen sections, and has loadEntries fetch the matches of their teams. The result goes into the
 * `sections` signal in one step, and the template works out the tabs, the open list and the empty
 * message from it. The component's path decides between fixtures and results, in loading as well
 * as in rendering.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { calcEvContactLabels, calcSportCode } from '@common/events';
import { isInCurrentSeason, isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { SitePage } from '@common/wire/website';
import { allHomeSections, savedPageData } from '../../data/home-page';
import { WebPagesService } from '../../data/web-pages.service';
import { waitForData } from '../loaded';
import { linkAddress } from '../site-address';
import { SitePartComponent } from '../site-component';
import { hasEventPages, SiteEventsService } from '../site-events.service';
import { SiteHeadingComponent } from '../site-heading.component';
import { SiteEventComponent, SiteResultComponent } from '../site-match.component';
import { SiteWordPipe } from '../site-word.pipe';

/**
 * The limit applies to a section as a whole, not to a team. Two selected teams with three matches
 * each give six matches, of which the first four are shown.
 */
const MATCHES_PER_SECTION = 4;
const WEEKS_AHEAD = 12;

/**
 * A match with the values that its card needs. They are worked out while loading, so the template
 * needs no access to the contact labels. The card for upcoming matches doesn't use `sportCodeId`.
 */
interface MatchEntry {
  event: EventFixture;
  teamName: string;
  sportCodeId: number;
}

/** A section of the club with the matches of its selected teams. */
interface Section {
  contactLabel: ContactLabel;
  entries: MatchEntry[];
}

/** The matches on the home page. The same component renders the upcoming matches and the latest results. */
@Component({
  selector: 'app-home-events',
  imports: [SiteEventComponent, SiteHeadingComponent, SiteResultComponent, SiteWordPipe],
  template: `
    <div class="result-card-function result-card bg-white">
      <div class="caption">
        @if (isUpcoming()) {
          <app-site-heading text="Upcoming *events*" />
        } @else {
          <app-site-heading text="Recent *results*" />
        }
        @if (calendarUrl(); as link) {
          <a [attr.href]="link"
            ><span>{{ 'GO TO CALENDAR' | siteWord }}</span> <i class="icon-arrow-right"></i
          ></a>
        }
      </div>
      <div class="tab">
        @if (sections().length > 1) {
          <div class="row">
            @for (section of sections(); track section.contactLabel.contactLabelId; let at = $index) {
              <div class="col-{{ tabWidth() }}">
                <a
                  class="button {{ at === openSectionIndex() ? 'button-brand' : 'button-border' }}"
                  href="#"
                  [attr.data-class]="'.list-' + section.contactLabel.contactLabelId"
                  ><span>{{ section.contactLabel.name.toUpperCase() }}</span></a
                >
              </div>
            }
          </div>
        }
      </div>
      @for (section of sections(); track section.contactLabel.contactLabelId; let at = $index) {
        <ul
          class="list list-{{ section.contactLabel.contactLabelId }} {{
            isUpcoming() ? 'upcoming' : 'scores'
          }}"
          [attr.aria-label]="section.contactLabel.name"
          [attr.hidden]="at === openSectionIndex() ? null : ''"
        >
          @for (entry of section.entries; track entry.event.eventFixtureId) {
            @if (isUpcoming()) {
              <app-site-event
                [event]="entry.event"
                [teamName]="entry.teamName"
                [hasOwnPage]="haveEventsPages()"
              />
            } @else {
              <app-site-result
                [event]="entry.event"
                [teamName]="entry.teamName"
                [sportCodeId]="entry.sportCodeId"
                [hasOwnPage]="haveEventsPages()"
              />
            }
          }
        </ul>
      } @empty {
        <div class="empty">
          @if (isUpcoming()) {
            <b>{{ 'No matches planned yet' | siteWord }}</b>{{
              'Matches will appear here as soon as they’re arranged.' | siteWord
            }}
          } @else {
            <b>{{ 'No results yet' | siteWord }}</b>{{
              'You’ll find them here after the first match.' | siteWord
            }}
          }
        </div>
      }
    </div>
  `,
})
export class HomeEventsComponent extends SitePartComponent {
  private readonly events = inject(SiteEventsService);
  private readonly labels = inject(ContactLabelService);
  private readonly webPages = inject(WebPagesService);

  private readonly home = signal<SitePage | undefined>(undefined);
  protected readonly sections = signal<Section[]>([]);
  /** The index of the first section that has matches. This section is open when the page loads. */
  protected readonly openSectionIndex = computed(() =>
    this.sections().findIndex(({ entries }) => entries.length),
  );
  protected readonly isUpcoming = computed(() => this.path().includes('homeUpcoming'));
  protected readonly haveEventsPages = computed(() => hasEventPages(this.currentClub()));
  /** The width of a tab in the page's grid, which has 12 columns. */
  protected readonly tabWidth = computed(() => {
    // Two tabs get a width of 6, three get 4, and four get 3. From five tabs on, the width stays
    // 3, so the fifth tab starts a new row. Zero sections would mean a division by zero, but the
    // template reads the width only if there is more than one section.
    const tabCount = this.sections().length;
    const tabsPerRow = tabCount > 4 ? 3 : tabCount;
    return 12 / tabsPerRow;
  });
  protected readonly calendarUrl = computed(() => {
    const page = this.home()?.data.fixturesResults?.calendarUrl;
    if (!page) return '';

    // An address that starts with "http:" or "https:", in upper or lower case, is passed on as an
    // external destination. A path such as "/calendar" isn't.
    const isOtherWebsite = /^https?:/i.test(page);
    return linkAddress({ page, externalDestination: isOtherWebsite });
  });

  override async loadData(): Promise<void> {
    const pages = await waitForData(this.webPages.getViewAllPages(), 'The list of pages');
    const homePage = pages.find(({ url }) => url === '/');
    this.home.set(homePage);
    const labels = await waitForData(this.labels.allContactLabels, 'The teams');
    // Saved sections win, even if the saved list is empty. The sections from `allHomeSections` are
    // used if there is no home page or if it has no saved list.
    const savedSections = homePage && savedPageData(homePage).fixturesResults?.sections;
    const sections: Section[] = [];
    for (const { sectionContactLabelId, teamContactLabelIds } of savedSections ?? allHomeSections(labels)) {
      const contactLabel = labels.find(({ contactLabelId }) => contactLabelId === sectionContactLabelId);
      // A saved id may have no matching label, so this is checked before the label's state and
      // season. A section that fails one of the checks is skipped without a message.
      const isCurrentSection = !!contactLabel && isLive(contactLabel) && isInCurrentSeason(contactLabel);
      if (isCurrentSection && teamContactLabelIds.length) {
        // The sections are loaded one after another, which keeps the tabs in the order of the
        // settings.
        sections.push({ contactLabel, entries: await this.loadEntries(teamContactLabelIds, labels) });
      }
    }
    // If no section has any matches, leave out the whole list.
    const hasMatches = sections.some(({ entries }) => entries.length);
    // With sections but no matches, `openSectionIndex` would be -1, so the lists would all be
    // hidden and the message about missing matches wouldn't appear. An empty array makes the
    // template show that message.
    this.sections.set(hasMatches ? sections : []);
  }

  private async loadEntries(teamIds: number[], labels: readonly ContactLabel[]): Promise<MatchEntry[]> {
    // Each season has its own record of a team. Include the matches of all seasons.
    const allIds = teamIds.flatMap((id) => this.labels.allSeasonMatchingContactLabelsIds(id));
    // Two selected teams can lead to the same record. For example, [4, 7] and [7, 9] become [4, 7,
    // 9].
    const uniqueIds = [...new Set(allIds)];
    // All selected teams were deleted. Don't send an empty list, because the server would return the matches of all
    // teams.
    if (!uniqueIds.length) return [];

    const { fixtures, results } = await this.events.loadMatches(uniqueIds, WEEKS_AHEAD);
    const matches = this.isUpcoming() ? fixtures : results;
    return matches.slice(0, MATCHES_PER_SECTION).map((event) => {
      const teams = calcEvContactLabels(event, labels);
      // A match can belong to several teams. If its teams are 3 and 9 and only 9 was selected, the
      // card shows the name of 9. If none of them was selected, the first team's name is used, or
      // an empty name if there are no teams.
      const selectedTeam = teams.find(({ contactLabelId }) => uniqueIds.includes(contactLabelId));
      const teamName = (selectedTeam ?? teams[0])?.name ?? '';
      return { event, teamName, sportCodeId: calcSportCode(this.currentClub(), teams) };
    });
  }
}
