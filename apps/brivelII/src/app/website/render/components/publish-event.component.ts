import { Component, computed, inject, input } from '@angular/core';
import { openEventPath as eventRoute } from '@app/events/events.screens';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { teamInitials } from '@app/shared/data/person';
import { LinkTextPipe } from '@app/shared/pipes/link-text.pipe';
import { safeColour } from '@common/colours';
import { Environment } from '@common/environment';
import { eventStart, isCancelled, isUpcoming } from '@common/events';
import { fullName } from '@common/members';
import { hasScore, isCricketMatch, parseCricketScore, scoreText } from '@common/scores';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, FixtureScore } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import { cssPictureUrl, pageAddress, safeExternalUrl } from '../site-address';
import { SiteHtmlPipe } from '../site-html.pipe';
import { SiteLanguageService } from '../site-language.service';
import type { OpenEvent } from '../site-open-event.service';
import { finalOutcomeOf } from '../site-outcome';
import { SiteWordPipe } from '../site-word.pipe';
import type { SiteWord } from '../site-words';
import { EventShareCardComponent } from './event-share-card.component';
import { EventVenueCardComponent } from './event-venue-card.component';

/** The CSS classes for the result of the match. */
const classByOutcome = { won: 'Won', lost: 'Lost', drawn: 'Drawn' };

/** Shows the public details of an event. */
@Component({
  selector: 'app-publish-event',
  imports: [EventShareCardComponent, EventVenueCardComponent, LinkTextPipe, SiteHtmlPipe, SiteWordPipe],
  templateUrl: './publish-event.component.html',
})
export class PublishEventComponent {
  private readonly dates = inject(DateTimeService);
  protected readonly siteLanguage = inject(SiteLanguageService);
  private readonly generalUtils = inject(GeneralUtilsService);

  readonly openEvent = input.required<OpenEvent>();
  readonly currentClub = input.required<ClubRecord>();

  protected readonly event = computed(() => this.openEvent().event);
  protected readonly isMatch = computed(() => this.event().eventType === 'Fixture');
  protected readonly isCancelled = computed(() => isCancelled(this.event()));
  /** The badge of the team. A match always has one. Other events only have a badge if they are for a single team. */
  protected readonly badge = computed(() => {
    const { teams } = this.openEvent();
    const hasBadge = this.isMatch() || teams.length === 1;
    const team = hasBadge ? teams[0] : undefined;
    if (!team) return undefined;

    const colour = safeColour(team.colour);
    return {
      theInitials: teamInitials(team),
      teamColour: colour ?? null,
      teamTextColour: colour ? this.generalUtils.getTextColor(colour) : null,
    };
  });
  /** The name of the event. The title of a match only contains the opponent, so the team's name is added in front. */
  protected readonly headline = computed(() => {
    const { title } = this.event();
    const teamName = this.isMatch() ? (this.openEvent().teams[0]?.name ?? '') : '';
    const containsTeamName = title.toLowerCase().includes(teamName.toLowerCase());
    return containsTeamName ? title : `${teamName} ${title}`;
  });

  /** True if some players haven't agreed to be named. The page then asks members to sign in to see the whole team. */
  protected readonly hasHiddenPlayers = computed(() =>
    this.openEvent().selectedTeam.some((player) => !player),
  );

  private readonly startTime = computed(() => eventStart(this.event()));
  protected readonly month = computed(() => this.dates.toFormat(this.startTime(), 'LLL'));
  protected readonly day = computed(() => this.dates.toFormat(this.startTime(), 'dd'));
  protected readonly date = computed(() => this.dates.toFormat(this.startTime(), 'yyyy-MM-dd'));
  /** The date with its year, because somebody may read the page years later. */
  protected readonly fullDate = computed(() => this.dates.toFormat(this.startTime(), 'DDDD'));
  protected readonly time = computed(() =>
    this.event().matchTime > 0 ? this.dates.toFormat(this.startTime(), 'HH:mm') : '',
  );

  /** When the team meets. Members also send this page to grandparents and others who bring a child. */
  protected readonly meetingTime = computed(() => {
    const { meetTime } = this.event();
    const isStillToCome = isUpcoming(this.event()) && !this.isCancelled();
    return isStillToCome && meetTime > 0 ? this.dates.toFormat(meetTime, 'HH:mm') : '';
  });

  /** The venue. It is empty if no address is known, and undefined if the page shouldn't mention a venue. */
  protected readonly venue = computed(() => {
    const { locationAddress, matchLocation } = this.event();
    if (locationAddress) return locationAddress;

    const shouldMentionVenue = !!matchLocation || isUpcoming(this.event());
    return shouldMentionVenue ? {} : undefined;
  });

  protected readonly result = computed(() => {
    const event = this.event();
    const hasResult = this.isMatch() && hasScore(event) && !this.isCancelled();
    if (!hasResult) return undefined;

    const ownSide = { name: this.currentClub().title, isOurs: true };
    const opponentSide = { name: event.opponent || event.title, isOurs: false };
    const isAway = event.homeFixture === 'Away';
    const outcome = finalOutcomeOf(event);
    return {
      word: outcome ? classByOutcome[outcome] : '',
      outcome,
      sides: isAway ? [opponentSide, ownSide] : [ownSide, opponentSide],
      ...this.describeScore(event),
    };
  });

  protected readonly competition = computed(() => {
    const { competition } = this.openEvent();
    if (!competition) return undefined;

    const { title, website, competitionData } = competition;
    const { compType, flId } = competitionData;
    const hasTable = compType === 'League' && !!flId;
    // `flId` is usually the address of the league table, but it can also be a number. Then link to the competition's
    // website.
    const tableUrl = hasTable ? safeExternalUrl(flId) : null;
    const text: SiteWord = hasTable ? 'Table and results' : 'More information';
    return { title, href: tableUrl || safeExternalUrl(website ?? ''), text };
  });

  protected readonly report = computed(() => {
    const page = this.openEvent().linkedArticle;
    return page && { page, href: pageAddress(page.url), picture: cssPictureUrl(page.bannerImageUrl) };
  });

  protected readonly logInUrl = computed(
    () => `${Environment.webAppBaseAddress}${eventRoute}/${this.event().eventFixtureId}`,
  );

  private describeScore(event: EventFixture) {
    const scores = [event.homeScore, event.awayScore];
    const isCricket = isCricketMatch(event, this.openEvent().sportCodeId);
    if (!isCricket) {
      const score = scores.map((side) => scoreText(side)).join(' - ');
      return { score, innings: [], fullReason: '' };
    }

    const innings = scores.map((score) => this.describeInnings(score));
    const fullReason = parseCricketScore(event.homeScore)?.override?.sentence || '';
    return { score: '', innings, fullReason };
  }

  /** The runs and wickets of one side in cricket, for example "145 for 6 (20 overs)" */
  private describeInnings(score: FixtureScore) {
    const { runs = 0, wickets = 0, overs } = parseCricketScore(score) ?? {};
    const isAllOut = Number(wickets) === 10;
    const wicketsText = isAllOut
      ? this.siteLanguage.translate('all out')
      : this.siteLanguage.translate('for {wickets}', { wickets });
    return { runs, wickets: wicketsText, overs };
  }

  protected initials(player: Contact): string {
    return this.generalUtils.getInitials(fullName(player));
  }

  protected portraitUrl({ hasProfileImage, portraitSource }: Contact): string {
    return hasProfileImage && portraitSource ? toResizedImageUrl(portraitSource, 240) : '';
  }
}
