/*
 * Turns one match into a list item for the website. The names and crests arrive ready in the
 * `match` input, while the date, time, score and link are computed from it. The template then
 * picks between alternatives: a ribbon replaces the score of a cancelled match, and "VS" stands in
 * while there is no score.
 */
import { Component, computed, inject, input } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { eventStart, isCancelled } from '@common/events';
import { hasScore, scoreText } from '@common/scores';
import { pageAddress } from './site-address';
import type { CompMatch } from './site-competitions.service';
import { SiteHtmlPipe } from './site-html.pipe';
import { SiteLanguageService } from './site-language.service';

/** A match between two clubs, with their crests. It links to the report if there is one. */
@Component({
  selector: 'app-site-comp-match',
  imports: [SiteHtmlPipe],
  template: `
    @let one = match();
    <li class="comp-match">
      <a [attr.href]="href()">
        @if (competition() && competition() !== 'Unknown') {
          <div class="competition">{{ competition() }}</div>
        }
        <div class="comp-date">
          {{ date() }} | <time>{{ time() }}</time>
        </div>
        <div class="comp-teams">
          <div>
            <span [innerHTML]="one.homeName | siteHtml"></span>
            @if (one.homeLogo) {
              <img [attr.src]="picture(one.homeLogo)" alt="" loading="lazy" />
            }
          </div>
          @if (isCancelled()) {
            <div class="ribbonCancelled"></div>
          } @else {
            <div>{{ score() || 'VS' }}</div>
          }
          <div>
            @if (one.awayLogo) {
              <img [attr.src]="picture(one.awayLogo)" alt="" loading="lazy" />
            }
            <span [innerHTML]="one.awayName | siteHtml"></span>
          </div>
        </div>
        <div class="comp-venue" [innerHTML]="one.event.locationAddress?.venueName | siteHtml"></div>
      </a>
    </li>
  `,
})
export class SiteCompMatchComponent {
  /**
   * On pages drawn by `SiteDrawingService`, this comes from that service's own injector, so times
   * are in the club's time zone.
   */
  private readonly dates = inject(DateTimeService);
  private readonly siteLanguage = inject(SiteLanguageService);

  readonly match = input.required<CompMatch>();
  /** The name of the competition. */
  readonly competition = input('');

  /**
   * Templates can only reach members of the class, so the imported function needs a field.
   */
  protected readonly picture = toMediaUrl;
  protected readonly href = computed(() => {
    const { reportPage } = this.match();
    // With null, Angular leaves out the `href` attribute, so the item stays visible but isn't a
    // link.
    return reportPage ? pageAddress(reportPage) : null;
  });
  protected readonly date = computed(() => this.dates.toFormat(eventStart(this.match().event), 'dd LLL'));
  protected readonly time = computed(() => {
    const { matchTime } = this.match().event;
    // Without a time, `matchTime` is zero or negative, and formatting it would show a time of day
    // near the start of 1970.
    const hasTime = matchTime > 0;
    return hasTime
      ? this.dates.toFormat(matchTime, 'HH:mm')
      : this.siteLanguage.translate('time to be confirmed');
  });
  /**
   * Inside the arrow function, the bare name means the imported function, not this field.
   */
  protected readonly isCancelled = computed(() => isCancelled(this.match().event));
  protected readonly score = computed(() => {
    const { event } = this.match();
    // The empty text is falsy, which is what makes the template fall back to "VS".
    return hasScore(event) ? `${scoreText(event.homeScore)} - ${scoreText(event.awayScore)}` : '';
  });
}
