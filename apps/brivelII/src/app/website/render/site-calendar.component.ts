/*
 * Draws the list of upcoming events and the frame of the month view from one `CalendarEvents`
 * value. The list is complete in the HTML, but the day columns hold only a loading element, which
 * the script in `calendarScript` replaces in the browser. That script gets its input through
 * attributes of the table: the file name, the range of months, the site's root and, in a preview,
 * the events themselves. A page with this component therefore also has to include the script.
 */
import { Component, computed, inject, input } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import type { ClubRecord } from '@common/wire/session';
import type { CalendarEvents } from './site-calendar.service';
import { hasEventPages } from './site-events.service';
import { SiteEventComponent } from './site-match.component';
import { siteScriptTag } from './site-shell';
import { SiteWordPipe } from './site-word.pipe';
import { dirRoute } from './template-tags';

/** How many events are in the list. The month view also shows later events. */
const MAX_LISTED_EVENTS = 30;

/**
 * A list of upcoming events with a month view beside it. `calData` is the name of the file with the events of the month
 * view, which the website's script loads.
 */
@Component({
  selector: 'app-site-calendar',
  imports: [SiteEventComponent, SiteWordPipe],
  template: `
    <section class="team-three">
      <div class="container">
        <div class="ca-flex">
          <div class="ca-left">
            <div class="result-card bg-white">
              <div class="list-scroll">
                <ul class="list list-mens list-default upcoming">
                  @for (entry of listedEvents(); track entry.event.eventFixtureId) {
                    <app-site-event
                      [event]="entry.event"
                      [teamName]="entry.team"
                      [hasOwnPage]="haveEventsPages()"
                    />
                  }
                </ul>
              </div>
            </div>
          </div>
          <div class="ca-right">
            <div class="calendar">
              <div class="head">
                <div class="left">
                  <span class="monthHead" aria-live="polite">{{ monthTitle() }}</span>
                  <div
                    class="icon-caret-right prev"
                    role="button"
                    tabindex="0"
                    [attr.aria-label]="'Previous month' | siteWord"
                  ></div>
                  <div
                    class="icon-caret-right next"
                    role="button"
                    tabindex="0"
                    [attr.aria-label]="'Next month' | siteWord"
                  ></div>
                  <div class="today" role="button" tabindex="0">{{ 'Today' | siteWord }}</div>
                </div>
                <div class="right">
                  <div class="filter" role="button" tabindex="0" [attr.aria-label]="'Filter' | siteWord">
                    {{ 'Filter' | siteWord }} <i class="icon-filter"></i>
                  </div>
                </div>
              </div>
              <div class="content">
                <div
                  class="calendar-table"
                  [attr.calData]="calData()"
                  [attr.data-events]="previewEntries()"
                  [attr.data-months]="events().months.join(' ')"
                  [attr.data-site]="dirRoute"
                >
                  <div class="ct-head">
                    @for (day of weekdayNames; track day) {
                      <div class="cell">
                        <div class="item">
                          <div class="cap">{{ day }}</div>
                        </div>
                      </div>
                    }
                  </div>
                  <div class="ct-cols">
                    <div class="loading"></div>
                  </div>
                </div>
              </div>
            </div>
          </div>
        </div>
      </div>
    </section>
  `,
})
export class SiteCalendarComponent {
  /**
   * Has to stay above `weekdayNames`, which already uses it while the fields are being
   * initialised.
   */
  private readonly dates = inject(DateTimeService);

  readonly club = input.required<ClubRecord>();
  /**
   * The list reads `upcoming`, the preview reads `entries`, and `months` becomes one attribute
   * with a space between, such as "2026-03 2027-03".
   */
  readonly events = input.required<CalendarEvents>();
  readonly calData = input.required<string>();
  /** True in a preview. The file with the events isn't published yet, so the page itself contains them. */
  readonly preview = input(false);
  /**
   * With null, Angular leaves out the attribute, so a published page doesn't carry the events. A
   * preview without events still gets the attribute, with the text "[]".
   */
  protected readonly previewEntries = computed(() =>
    this.preview() ? JSON.stringify(this.events().entries) : null,
  );

  /** The names of the weekdays, starting with Monday. */
  protected readonly weekdayNames = Array.from({ length: 7 }, (_, day) => {
    // The first day of 2024 was a Monday.
    const noon = Date.UTC(2024, 0, 1 + day, 12);
    // Noon in UTC keeps the same date in time zones up to 11 hours away on either side, where
    // midnight would slip to the day before in the west. Index 0 gives 1 January, a Monday, and
    // index 6 gives 7 January, a Sunday.
    return this.dates.getWeekDayShort(noon);
  });
  protected readonly dirRoute = dirRoute;
  /**
   * Nothing is sorted here, so the order of `upcoming` decides which events stay: of 45 events,
   * the first 30 are listed.
   */
  protected readonly listedEvents = computed(() => this.events().upcoming.slice(0, MAX_LISTED_EVENTS));
  /**
   * `SiteCalendarService` uses the same check before it gives an entry its `page`, so the list and
   * the month view agree on whether events have pages.
   */
  protected readonly haveEventsPages = computed(() => hasEventPages(this.club()));
  /**
   * The current time isn't a signal, so this keeps the month in which the page was rendered, such
   * as "JUNE 2026".
   */
  protected readonly monthTitle = computed(() => this.dates.toFormat(Date.now(), 'LLLL yyyy').toUpperCase());
}

/** The script that creates the month view. */
export const calendarScript = siteScriptTag('calendar');
