import { Component, computed, inject, input } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { eventStart, isCancelled } from '@common/events';
import { hasScore, isCricketMatch, outcomeOf, scoreText } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import { pageAddress } from './site-address';
import { SiteLanguageService } from './site-language.service';
import { SiteWordPipe } from './site-word.pipe';

/** The address of an event's page on the website. */
export const eventPath = (eventFixtureId: number) => `events/event/${eventFixtureId}`;

/** An upcoming event in a list. Its date is shown on a drawing of a shirt. */
@Component({
  selector: 'app-site-event',
  imports: [SiteWordPipe],
  template: `
    <li [attr.class]="kind()">
      <a [attr.href]="href()">
        <div class="date">
          <b
            >{{ month() }} <strong>{{ day() }}</strong></b
          ><i> | </i><time [attr.datetime]="datetime()">{{ time() }}</time>
        </div>
        <div class="dot bg-green"></div>
        @if (event().homeFixture !== 'Unknown' && event().eventType === 'Fixture') {
          <div class="badge bg-brand">
            <span [class]="event().homeFixture.toLowerCase()">{{ place() | siteWord }}</span>
          </div>
        }
        <p>
          <b>{{ team() }}</b>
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
  /** The name of the team. */
  readonly team = input('');
  /** Whether the event has its own page. */
  readonly opens = input(true);

  protected readonly kind = computed(() => {
    const { eventType } = this.event();
    return eventType === 'Fixture' ? null : eventType.toLowerCase();
  });
  protected readonly href = computed(() =>
    this.opens() ? pageAddress(eventPath(this.event().eventFixtureId)) : null,
  );
  protected readonly place = computed(() => (this.event().homeFixture === 'Away' ? 'Away' : 'At home'));
  private readonly start = computed(() => eventStart(this.event()));
  protected readonly month = computed(() => this.dates.toFormat(this.start(), 'LLL'));
  protected readonly day = computed(() => this.dates.toFormat(this.start(), 'dd'));
  protected readonly datetime = computed(() =>
    this.dates.toFormat(this.start(), this.event().matchTime > 0 ? "yyyy-MM-dd'T'HH:mmZZ" : 'yyyy-MM-dd'),
  );
  protected readonly time = computed(() => {
    const weekday = this.dates.toFormat(this.start(), 'ccc');
    return this.event().matchTime > 0
      ? `${weekday} ${this.dates.toFormat(this.start(), 'HH:mm')}`
      : `${weekday}, ${this.siteLanguage.word('time to be confirmed')}`;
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
            <span [class]="number()">{{ ours() }}</span>
          }
          <b>{{ team() }}</b>
        </p>
        <p>
          @if (showScore()) {
            <span [class]="number()">{{ theirs() }}</span>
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
  /** The name of the team, as HTML. */
  readonly team = input('');
  readonly sportCodeId = input(-1);
  readonly opens = input(true);

  protected readonly href = computed(() =>
    this.opens() ? pageAddress(eventPath(this.event().eventFixtureId)) : null,
  );
  protected readonly date = computed(() => this.dates.toFormat(eventStart(this.event()), 'LLL dd'));
  protected readonly showScore = computed(() => hasScore(this.event()) && !this.isCancelled());
  protected readonly outcome = computed(() => (this.showScore() ? outcomeOf(this.event()) : undefined));
  protected readonly number = computed(() =>
    isCricketMatch(this.event(), this.sportCodeId()) ? 'number sport1012' : 'number',
  );
  private readonly isAway = computed(() => this.event().homeFixture === 'Away');
  protected readonly ours = computed(() => this.score(this.isAway() ? 'awayScore' : 'homeScore'));
  protected readonly theirs = computed(() => this.score(this.isAway() ? 'homeScore' : 'awayScore'));
  protected readonly isCancelled = computed(() => isCancelled(this.event()));

  private score(side: 'homeScore' | 'awayScore'): string {
    return scoreText(this.event()[side]) || '0';
  }
}
