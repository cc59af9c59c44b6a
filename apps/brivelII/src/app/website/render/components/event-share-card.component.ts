/*
 * Draws a card for one event from two inputs, the opened event and the club, without loading
 * anything itself. Whether the event is a match, whether it has a score to show and whether the
 * club plays away are worked out first, and the heading, the two score lines and the result depend
 * on those answers. Matches get a line for each side, while other events show their title and
 * place.
 */
import { Component, computed, inject, input } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ordinalSuffix } from '@app/platform/data/ordinal-suffix';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import { eventStart, isCancelled } from '@common/events';
import { hasScore, isCricketMatch, scoreText } from '@common/scores';
import type { ClubRecord } from '@common/wire/session';
import { cssPictureUrl } from '../site-address';
import { SiteHtmlPipe } from '../site-html.pipe';
import { SiteLanguageService } from '../site-language.service';
import type { OpenEvent } from '../site-open-event.service';
import { SiteWordPipe } from '../site-word.pipe';
import type { SiteWord } from '../site-words';

/** The preview picture for links to an event. The sites server renders this component to take the picture. */
@Component({
  selector: 'app-event-share-card',
  imports: [SiteHtmlPipe, SiteWordPipe],
  template: `
    @let open = openEvent();
    <div class="share-card" id="card">
      <div>
        <div class="share-picture" [style.background-image]="picture()">
          <span class="share-kind">{{ heading() | siteWord }}</span>
        </div>
        <div class="share-text">
          <div class="share-team">
            @if (logoUrl(); as source) {
              <img [attr.src]="source" alt="" />
            }
            @if (open.teams.length === 1) {
              <p>{{ open.teams[0]?.name }}</p>
            }
          </div>
          @if (isMatch()) {
            <p>
              <strong [innerHTML]="currentClub().title | siteHtml"></strong>
              @if (isScored()) {
                <b>{{ ownScore() }}</b>
              } @else if (open.event.opponent) {
                {{ 'v' | siteWord }}
              }
            </p>
            <p>
              <strong>{{ open.event.opponent || open.event.title }}</strong>
              @if (isScored()) {
                <b>{{ opponentScore() }}</b>
              }
            </p>
            @if (resultText(); as text) {
              <p class="share-line">{{ text }}</p>
            }
          } @else {
            <p>
              <strong>{{ open.event.title }}</strong>
            </p>
            <p class="share-line"><i class="icon-pin"></i>{{ placeName() }}</p>
          }
          <p class="share-line">
            <span> {{ date() }}</span>
            @if (open.event.homeFixture !== 'Unknown') {
              <span> · {{ (open.event.homeFixture === 'Away' ? 'Away' : 'At home') | siteWord }}</span>
            }
          </p>
          @if (isCancelled()) {
            <div class="ribbonCancelled"></div>
          }
          <p class="share-made">{{ 'created using' | siteWord }} <span>Brivel</span></p>
        </div>
      </div>
    </div>
  `,
})
export class EventShareCardComponent {
  private readonly dates = inject(DateTimeService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly scores = inject(SimpleScoreService);

  readonly openEvent = input.required<OpenEvent>();
  readonly currentClub = input.required<ClubRecord>();

  private readonly event = computed(() => this.openEvent().event);
  protected readonly isMatch = computed(() => this.event().eventType === 'Fixture');
  /**
   * The field has the same name as the imported function. Inside the arrow function, the bare name
   * still means the import, so this doesn't call itself.
   */
  protected readonly isCancelled = computed(() => isCancelled(this.event()));
  /**
   * A cancelled match never counts as scored, even if a score was entered. Its heading stays
   * "Match day" and no scores are drawn beside the names.
   */
  protected readonly isScored = computed(
    () => this.isMatch() && hasScore(this.event()) && !this.isCancelled(),
  );
  protected readonly picture = computed(() => cssPictureUrl(this.openEvent().teamBG, 1440));
  /**
   * Events other than fixtures use their type as the heading, so each of those types must also be
   * a SiteWord that the pipe in the template can translate.
   */
  protected readonly heading = computed((): SiteWord => {
    const { eventType } = this.event();
    if (eventType !== 'Fixture') return eventType;
    return this.isScored() ? 'Result' : 'Match day';
  });
  /**
   * Only an explicit false hides the logo; a club that never chose a setting still shows it. The
   * group icon takes precedence over the club's logo, and an empty source leaves out the image.
   */
  protected readonly logoUrl = computed(() => {
    const { branding, groupIcon } = this.currentClub();
    const source = branding.showLogo === false ? '' : groupIcon || branding.logo;
    return source && toResizedImageUrl(source, 240);
  });
  /**
   * Anything but "Away" is treated as home when picking scores, including "Unknown".
   */
  private readonly isAway = computed(() => this.event().homeFixture === 'Away');
  /**
   * Scores are stored by ground, but the card lists the club first. For an away match with
   * homeScore 3 and awayScore 1, the club's line shows 1 and the opponent's line shows 3.
   */
  protected readonly ownScore = computed(() =>
    scoreText(this.event()[this.isAway() ? 'awayScore' : 'homeScore']),
  );
  protected readonly opponentScore = computed(() =>
    scoreText(this.event()[this.isAway() ? 'homeScore' : 'awayScore']),
  );
  /**
   * Only cricket gets a result in words. The empty text for other sports makes the template skip
   * the line.
   */
  protected readonly resultText = computed(() =>
    isCricketMatch(this.event()) ? this.scores.describeResult(this.event()) : '',
  );
  protected readonly placeName = computed(() => {
    const { locationAddress, matchLocation } = this.event();
    // Uses || so that an empty venue name is also replaced. The match location is still added
    // after it, as in "Venue to be confirmed, Pitch 2".
    const venueName = locationAddress?.venueName || this.siteLanguage.translate('Venue to be confirmed');
    return [venueName, matchLocation].filter(Boolean).join(', ');
  });
  /** For example "Saturday 5th June 2021" */
  protected readonly date = computed(() => {
    const start = eventStart(this.event());
    const isEnglish = this.siteLanguage.current() === 'en';
    // The suffix after the day is only used in English. Other languages get a plain day number,
    // with a comma after the weekday.
    if (!isEnglish) return this.dates.toFormat(start, 'cccc, d MMMM yyyy');

    const weekday = this.dates.toFormat(start, 'cccc');
    // The formatted day is turned back into a number for ordinalSuffix. For the 5th, "5" becomes
    // 5, and the text reads "5th".
    const day = Number(this.dates.toFormat(start, 'd'));
    const monthAndYear = this.dates.toFormat(start, 'MMMM yyyy');
    return `${weekday} ${day}${ordinalSuffix(day)} ${monthAndYear}`;
  });
}
