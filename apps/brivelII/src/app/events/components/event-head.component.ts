import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { EventDateIconComponent } from '@app/shared/components/event-date-icon.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { calcEvContactLabels, eventEnd, isCancelled, isExistingEvent } from '@common/events';
import { hasScore, isCricketMatch, scoreText } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventRightsService } from '../data/event-rights.service';

/**
 * The top of an event's page: the two teams of a match, or the title of any other event, followed by the times and the
 * place.
 */
@Component({
  selector: 'app-event-head',
  imports: [ionic, ClubCrestComponent, DateTimePipe, EventDateIconComponent, TranslatePipe],
  templateUrl: './event-head.component.html',
  styleUrl: './event-head.component.css',
  host: { '[class.cancelled]': 'cancelled()' },
})
export class EventHeadComponent {
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly language = inject(LanguageService);
  private readonly scores = inject(SimpleScoreService);
  private readonly dates = inject(DateTimeService);
  private readonly labels = inject(EventRightsService).allLabels;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  readonly event = input.required<EventFixture>();

  protected readonly eventEnd = eventEnd;
  protected readonly isDeleted = computed(() => !isExistingEvent(this.event()));
  protected readonly cancelled = computed(() => this.isDeleted() || isCancelled(this.event()));
  private readonly teams = computed(() => calcEvContactLabels(this.event(), this.labels() ?? []));
  protected readonly teamsSentence = computed(() =>
    this.generalUtils.invitedTeamsSentence(this.event(), this.labels() ?? []),
  );
  /** Matches with the default title only reserve a day. Their opponent isn't known yet. */
  private readonly isOpponentUnknown = computed(() => {
    const { opponent, title } = this.event();
    return !opponent && title === this.language.text('events.newEvent.multipleFixtures.defaultTitle');
  });

  /** The two teams of a match, with the home team first. */
  protected readonly sides = computed(() => {
    const { opponent, title, homeFixture } = this.event();
    const teamName = this.generalUtils.getTeamsSentence(this.teams(), 'Fixture') || this.club().title;
    const ownSide = { name: teamName, crest: this.club() };
    const opponentSide = this.isOpponentUnknown()
      ? { name: this.language.text('event.opponentTBC'), crest: { title: '' } }
      : { name: opponent || title, crest: { title: opponent || title } };
    const sides = homeFixture === 'Away' ? [opponentSide, ownSide] : [ownSide, opponentSide];
    // A word of 15 letters doesn't fit beside the other team, so the browser may break it.
    return sides.map((side) => ({ ...side, breaks: /[^\s-]{15}/.test(side.name) }));
  });
  protected readonly score = computed(() => {
    const event = this.event();
    if (event.eventType !== 'Fixture' || !hasScore(event)) return undefined;
    return [scoreText(event.homeScore) || '0', scoreText(event.awayScore) || '0'];
  });
  /** Whether to show the date with its year. The icon of the event only has room for the day and month. */
  protected readonly needsYear = computed(() => this.dates.needsYear(this.event().startDate));
  /** The result in words, because the scores of a cricket match don't show who has won. */
  protected readonly cricketResult = computed(() => {
    const hasCricketScore = !!this.score() && isCricketMatch(this.event());
    return hasCricketScore ? this.scores.describeResult(this.event()) : '';
  });
  protected readonly venue = computed(() => {
    const { homeFixture, matchLocation, locationAddress } = this.event();
    const name = matchLocation || locationAddress?.venueName;
    if (!name) return undefined;

    const labelKey = homeFixture === 'Unknown' ? 'event.where' : `event.${homeFixture}`;
    return { name, label: this.language.text(labelKey) };
  });
}
