/*
 * Shows the calendar of a team page and creates the data file that goes with it. Loading puts the
 * events in a signal, from which the template draws the calendar and extraFile takes its entries.
 * Both use the same computed file name, so the page and the file can't disagree about it. The
 * events must be loaded before the extra file is created, or it will have no entries.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { SiteBannerComponent } from '../site-banner.component';
import { calendarScript, SiteCalendarComponent } from '../site-calendar.component';
import {
  calendarFileName,
  createCalendarFile,
  SiteCalendarService,
  type CalendarEvents,
} from '../site-calendar.service';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';

@Component({
  selector: 'app-web-calendar-page',
  imports: [SiteBannerComponent, SiteCalendarComponent, SiteFrameComponent],
  template: `
    <app-site-frame>
      <section class="team" id="content">
        <app-site-banner [page]="page()" [siteSettings]="siteSettings()" [club]="club()" />
        @if (events(); as events) {
          <app-site-calendar [club]="club()" [events]="events" [calData]="calData()" [preview]="preview()" />
        }
      </section>
    </app-site-frame>
  `,
})
export class WebCalendarPageComponent extends SitePageComponent {
  private readonly calendar = inject(SiteCalendarService);
  private readonly generalUtils = inject(GeneralUtilsService);

  readonly bodyClass = 'team-page team-calendar';
  /**
   * While this is undefined the calendar is left out. A loaded result without entries still shows
   * the calendar, because the object itself is truthy.
   */
  protected readonly events = signal<CalendarEvents | undefined>(undefined);
  protected readonly calData = computed(() =>
    calendarFileName(this.generalUtils.getDirectoryFromId(this.club().dravoVoucherId), this.page().url),
  );

  override async loadData(): Promise<void> {
    this.events.set(await this.calendar.calendarData(this.page(), this.club()));
  }

  override scripts = () => calendarScript;
  override extraFile = () => createCalendarFile(this.calData(), this.events()?.entries ?? []);
}
