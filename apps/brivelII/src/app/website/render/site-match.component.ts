/*
 * Draws one event as a list item, with one component for an event still to come and another for a
 * result. Both take the event as a required input and derive what they show through computed
 * signals, so a new event updates every value and no call order has to be kept. Dates go through
 * eventStart first and are then formatted by DateTimeService. In a result, the numbers and the
 * outcome badge hang on one signal, showScore, so they appear or disappear together.
 */
import { Component, computed, inject, input } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { eventStart, isCancelled } from '@common/events';
import { hasScore, isCricketMatch, scoreText } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import { pageAddress } from './site-address';
import { SiteLanguageService } from './site-language.service';
import { finalOutcomeOf } from './site-outcome';
import { SiteWordPipe } from './site-word.pipe';

/** The address of an event's page on the website. */
export const eventPagePath = (eventFixtureId: number) => `events/event/${eventFixtureId}`;

/** An upcoming event in a list. Its date is shown on a drawing of a shirt. */
@Component({
  selector: 'app-site-event',
  imports: [SiteWordPipe],
  template: `
    <li [attr.class]="eventTypeClass()">
      <a [attr.href]="href()">
        <div class="date">
          <b
            >{{ month() }} <strong>{{ day() }}</strong></b
          ><i> | </i><time [attr.datetime]="datetime()">{{ time() }}</time>
        </div>
        <div class="dot bg-green"></div>
        @if (event().homeFixture !== 'Unknown' && event().eventType === 'Fixture') {
          <div class="badge bg-brand">
            <span [class]="event().homeFixture.toLowerCase()">{{ homeOrAway() | siteWord }}</span>
          </div>
        }
        <p>
          <b>{{ teamName() }}</b>
        </p>
        @if (event().eventType === 'Fixture' && event().opponent) {
          <p>
            <span class="number">{{ 'v' | siteWord }}</span> {{ event().opponent }}
          </p>
        } @else {
          <p>{{ event().title }}</p>
        }
        @if (isCancelled()) {
          <div class="cancelledWrap"><div class="ribbonCancelled"></div></div>
        }
      </a>
    </li>
  `,
})
export class SiteEventComponent {
  private readonly dates = inject(DateTimeService);
  private readonly siteLanguage = inject(SiteLanguageService);

  readonly event = input.required<EventFixture>();
  readonly teamName = input('');
  readonly hasOwnPage = input(true);

  /**
   * Null makes Angular leave out the class attribute, so fixtures keep the plain look and other
   * event types get their lower-case name as a CSS class.
   */
  protected readonly eventTypeClass = computed(() => {
    const { eventType } = this.event();
    return eventType === 'Fixture' ? null : eventType.toLowerCase();
  });
  /**
   * Without a page of its own, the event gets null here. The anchor then stays in the markup but
   * has no href, so it can't be followed.
   */
  protected readonly href = computed(() =>
    this.hasOwnPage() ? pageAddress(eventPagePath(this.event().eventFixtureId)) : null,
  );
  /**
   * Every value except 'Away' gives 'At home', even 'Unknown'. The template therefore has to check
   * for 'Unknown' before it shows this badge.
   */
  protected readonly homeOrAway = computed(() => (this.event().homeFixture === 'Away' ? 'Away' : 'At home'));
  private readonly startTime = computed(() => eventStart(this.event()));
  protected readonly month = computed(() => this.dates.toFormat(this.startTime(), 'LLL'));
  protected readonly day = computed(() => this.dates.toFormat(this.startTime(), 'dd'));
  /**
   * The machine-readable value of the time element. A matchTime of 0 or less counts as no time, so
   * the value is a bare date such as 2025-03-08 instead of 2025-03-08T14:30 with the offset, and
   * no false kick-off time is published.
   */
  protected readonly datetime = computed(() => {
    const hasTime = this.event().matchTime > 0;
    return this.dates.toFormat(this.startTime(), hasTime ? "yyyy-MM-dd'T'HH:mmZZ" : 'yyyy-MM-dd');
  });
  /**
   * Follows the same rule as datetime, so that the visible text and the attribute agree: for
   * example "Sat 14:30" with a time, or "Sat, time to be confirmed" without one.
   */
  protected readonly time = computed(() => {
    const weekday = this.dates.toFormat(this.startTime(), 'ccc');
    const hasTime = this.event().matchTime > 0;
    return hasTime
      ? `${weekday} ${this.dates.toFormat(this.startTime(), 'HH:mm')}`
      : `${weekday}, ${this.siteLanguage.translate('time to be confirmed')}`;
  });
  protected readonly isCancelled = computed(() => isCancelled(this.event()));
}

/** The result of a match, with the club's own team first. */
@Component({
  selector: 'app-site-result',
  imports: [SiteWordPipe],
  template: `
    <li>
      <a [attr.href]="href()">
        <div class="date">{{ date() }}</div>
        @if (outcome(); as outcome) {
          <div class="badge {{ outcome }}">{{ outcome | siteWord }}</div>
        }
        <p>
          @if (showScore()) {
            <span [class]="scoreClass()">{{ ownScore() }}</span>
          }
          <b>{{ teamName() }}</b>
        </p>
        <p>
          @if (showScore()) {
            <span [class]="scoreClass()">{{ opponentScore() }}</span>
          }
          {{ event().opponent || event().title }}
        </p>
        @if (isCancelled()) {
          <div class="cancelledWrap"><div class="ribbonCancelled"></div></div>
        }
      </a>
    </li>
  `,
})
export class SiteResultComponent {
  private readonly dates = inject(DateTimeService);

  readonly event = input.required<EventFixture>();
  readonly teamName = input('');
  readonly sportCodeId = input(-1);
  readonly hasOwnPage = input(true);

  protected readonly href = computed(() =>
    this.hasOwnPage() ? pageAddress(eventPagePath(this.event().eventFixtureId)) : null,
  );
  protected readonly date = computed(() => this.dates.toFormat(eventStart(this.event()), 'LLL dd'));
  /**
   * A cancelled match hides its score even if one is stored, and the outcome badge goes with it.
   */
  protected readonly showScore = computed(() => hasScore(this.event()) && !this.isCancelled());
  /**
   * The template uses this value both as a CSS class and as a text to translate, so a new outcome
   * needs a style and a website word.
   */
  protected readonly outcome = computed(() => (this.showScore() ? finalOutcomeOf(this.event()) : undefined));
  protected readonly scoreClass = computed(() =>
    isCricketMatch(this.event(), this.sportCodeId()) ? 'number sport1012' : 'number',
  );
  private readonly isAway = computed(() => this.event().homeFixture === 'Away');
  /**
   * The scores are stored by home and away side, but the list puts the club first. In an away
   * match with homeScore 3 and awayScore 1, ownScore is 1 and opponentScore is 3. Any homeFixture
   * other than 'Away' reads the club's score from homeScore.
   */
  protected readonly ownScore = computed(() => this.scoreOf(this.isAway() ? 'awayScore' : 'homeScore'));
  protected readonly opponentScore = computed(() => this.scoreOf(this.isAway() ? 'homeScore' : 'awayScore'));
  protected readonly isCancelled = computed(() => isCancelled(this.event()));

  /**
   * An empty score text becomes '0', so that no side is left blank once scores are shown.
   */
  private scoreOf(side: 'homeScore' | 'awayScore'): string {
    return scoreText(this.event()[side]) || '0';
  }
}
