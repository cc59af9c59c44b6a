/*
 * Shows one public event on its own page, or the not-found content when no event could be loaded.
 * The event's id comes from the address of the page, and the loaded result is kept in a single
 * signal. The title and the description are derived from that signal, so until loading has
 * finished they have the values of a missing event.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { eventStart } from '@common/events';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteLanguageService } from '../site-language.service';
import { SiteNotFoundComponent } from '../site-not-found.component';
import { type OpenEvent, SiteOpenEventService } from '../site-open-event.service';
import { PublishEventComponent } from './publish-event.component';

/** The page of a public event, with its date, teams and result. */
@Component({
  selector: 'app-event-page',
  imports: [PublishEventComponent, SiteFrameComponent, SiteNotFoundComponent],
  template: `
    <app-site-frame>
      @if (openEvent(); as openEvent) {
        <app-publish-event [openEvent]="openEvent" [currentClub]="club()" />
      } @else {
        <app-site-not-found />
      }
    </app-site-frame>
  `,
})
export class EventPageComponent extends SitePageComponent {
  private readonly dates = inject(DateTimeService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly publicEvents = inject(SiteOpenEventService);

  readonly bodyClass = 'fixtures-page';
  protected readonly openEvent = signal<OpenEvent | undefined>(undefined);

  override async loadData(): Promise<void> {
    // Takes the digits at the very end of the address, so "events/2nds-4711" gives 4711. An
    // address without them gives undefined, which becomes 0 below instead of NaN.
    const [idInAddress] = /\d+$/.exec(this.page().url) ?? [];
    const eventFixtureId = Number(idInAddress ?? 0);
    this.openEvent.set(await this.publicEvents.loadPublicEvent(eventFixtureId, this.club()));
  }

  /** For example "Women's 2nds v Ternhaven", or "Quiz night, Social committee" */
  override readonly title = computed(() => {
    const { event, teams = [] } = this.openEvent() ?? {};
    if (!event) return this.siteLanguage.translateIfKnown('Page not found');

    const [firstTeam] = teams;
    // A fixture without an opponent falls through to the last line and is named by its own title.
    const isMatchWithOpponent = event.eventType === 'Fixture' && !!event.opponent;
    if (isMatchWithOpponent) {
      const ownName = firstTeam?.name ?? this.club().title;
      return `${ownName} ${this.siteLanguage.translate('v')} ${event.opponent}`;
    }
    // The team is only added if there is exactly one. With two or more teams, the title of the
    // event stands alone.
    return firstTeam && teams.length === 1 ? `${event.title}, ${firstTeam.name}` : event.title;
  });

  /** For example "Saturday 13th June 2026, 14:00, Saltmarsh Ground" */
  override readonly description = computed(() => {
    const event = this.openEvent()?.event;
    if (!event) return '';
    // A match time of 0 or less counts as no time, and the filter below then drops it along with
    // its comma.
    const time = event.matchTime > 0 ? this.dates.toFormat(event.matchTime, 'HH:mm') : '';
    const day = this.dates.toFormat(eventStart(event), 'cccc d MMMM yyyy');
    return [day, time, event.locationAddress?.venueName].filter(Boolean).join(', ');
  });
}
