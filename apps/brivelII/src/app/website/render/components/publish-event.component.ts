import { Component, computed, inject, input } from '@angular/core';
import { openEvent as eventRoute } from '@app/events/events.screens';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { teamInitials } from '@app/shared/data/person';
import { LinkTextPipe } from '@app/shared/pipes/link-text.pipe';
import { safeColour } from '@common/colours';
import { Environment } from '@common/environment';
import { eventStart, isCancelled, isUpcoming } from '@common/events';
import { fullName } from '@common/members';
import { hasScore, isCricketMatch, outcomeOf, parseCricketScore, scoreText } from '@common/scores';
import type { Contact } from '@common/wire/contacts';
import type { FixtureScore } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import { cssPicture, outside, pageAddress } from '../site-address';
import { SiteHtmlPipe } from '../site-html.pipe';
import { SiteLanguageService } from '../site-language.service';
import type { OpenEvent } from '../site-open-event.service';
import { SiteWordPipe } from '../site-word.pipe';
import { EventShareCardComponent } from './event-share-card.component';
import { EventVenueCardComponent } from './event-venue-card.component';

/** Classes of the result. */
const words = { won: 'Won', lost: 'Lost', drawn: 'Drawn' };

/** One event as everybody may know it. */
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
  /** Of several teams none has the badge. */
  protected readonly badge = computed(() => {
    const { teams } = this.openEvent();
    const team = this.isMatch() || teams.length === 1 ? teams[0] : undefined;
    if (!team) return undefined;
    const colour = safeColour(team.colour);
    return {
      theInitials: teamInitials(team),
      teamColour: colour ?? null,
      teamTextColour: colour ? this.generalUtils.getTextColor(colour) : null,
    };
  });
  /** The title of a match says only against whom. */
  protected readonly headline = computed(() => {
    const { title } = this.event();
    const name = this.isMatch() ? (this.openEvent().teams[0]?.name ?? '') : '';
    return title.toLowerCase().includes(name.toLowerCase()) ? title : `${name} ${title}`;
  });

  /** Only members see the players who didn't agree to be named. */
  protected readonly hasHiddenPlayers = computed(() =>
    this.openEvent().selectedTeam.some((player) => !player),
  );

  private readonly start = computed(() => eventStart(this.event()));
  protected readonly month = computed(() => this.dates.toFormat(this.start(), 'LLL'));
  protected readonly day = computed(() => this.dates.toFormat(this.start(), 'dd'));
  protected readonly date = computed(() => this.dates.toFormat(this.start(), 'yyyy-MM-dd'));
  /** With its year: the page stays as it was drawn. */
  protected readonly fullDate = computed(() => this.dates.toFormat(this.start(), 'DDDD'));
  protected readonly time = computed(() =>
    this.event().matchTime > 0 ? this.dates.toFormat(this.start(), 'HH:mm') : '',
  );

  /** While one is still to be found, the page says so. */
  protected readonly venue = computed(() => {
    const { locationAddress, matchLocation } = this.event();
    return locationAddress ?? (matchLocation || isUpcoming(this.event()) ? {} : undefined);
  });

  protected readonly result = computed(() => {
    const [event, { sportCodeId }] = [this.event(), this.openEvent()];
    if (!this.isMatch() || !hasScore(event) || this.isCancelled()) return undefined;

    const isHome = event.homeFixture !== 'Away';
    const isCricket = isCricketMatch(event, sportCodeId);
    const outcome = outcomeOf(event);
    const sides = [
      { name: this.currentClub().title, isOurs: true },
      { name: event.opponent || event.title, isOurs: false },
    ];
    const scores = [event.homeScore, event.awayScore];
    return {
      word: outcome ? words[outcome] : '',
      outcome,
      sides: isHome ? sides : sides.reverse(),
      score: isCricket ? '' : scores.map((score) => scoreText(score)).join(' - '),
      innings: isCricket ? scores.map((score) => this.innings(score)) : [],
      fullReason: (isCricket && parseCricketScore(event.homeScore)?.override?.sentence) || '',
    };
  });

  protected readonly competition = computed(() => {
    const { competition } = this.openEvent();
    if (!competition) return undefined;

    const { title, website, competitionData } = competition;
    const { compType, flId } = competitionData;
    const isLeague = compType === 'League' && !!flId;
    // The number of a league is no address; then its website serves.
    const href = (isLeague && outside(flId)) || outside(website ?? '');
    return { title, href, text: isLeague ? ('Table and results' as const) : ('More about it' as const) };
  });

  protected readonly report = computed(() => {
    const page = this.openEvent().linkedArticle;
    return page && { page, href: pageAddress(page.url), picture: cssPicture(page.bannerImageUrl) };
  });

  protected readonly logIn = computed(
    () => `${Environment.webAppBaseAddress}${eventRoute}/${this.event().eventFixtureId}`,
  );

  /** "145 for 6 (20 overs)": what one side made in cricket. */
  private innings(score: FixtureScore) {
    const { runs = 0, wickets = 0, overs } = parseCricketScore(score) ?? {};
    const isOut = Number(wickets) === 10;
    const text = isOut
      ? this.siteLanguage.word('all out')
      : this.siteLanguage.word('for {wickets}', { wickets });
    return { runs, wickets: text, overs };
  }

  protected initials(player: Contact): string {
    return this.generalUtils.getInitials(fullName(player));
  }

  protected portrait({ hasProfileImage, portraitSource }: Contact): string {
    return hasProfileImage && portraitSource ? toResizedImageUrl(portraitSource, 240) : '';
  }
}
