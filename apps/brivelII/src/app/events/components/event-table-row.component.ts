import { Component, computed, inject, input } from '@angular/core';
import { Router, RouterLink } from '@angular/router';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { calcEvContactLabels, currentResponse, isCancelled } from '@common/events';
import { hasScore, isCricketMatch, scoreText } from '@common/scores';
import type { Contact } from '@common/wire/contacts';
import type { Competition, EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventRightsService } from '../data/event-rights.service';

const MAX_VISIBLE_TEAMS = 5;
const marks = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;

/** An event as a row in the table of the calendar. */
@Component({
  selector: 'tr[appEventTableRow]',
  imports: [ionic, ContactLabelIconComponent, DateTimePipe, RouterLink, TranslatePipe],
  templateUrl: './event-table-row.component.html',
  styleUrl: './event-table-row.component.css',
  host: { '[class.cancelled]': 'cancelled()', '[class.opens]': '!!link()', '(click)': 'openEvent($event)' },
})
export class EventTableRowComponent {
  private readonly router = inject(Router);
  private readonly labels = inject(EventRightsService).allLabels;

  readonly event = input.required<EventFixture>();
  /** The member whose answer is shown. By default, this is the signed-in person. */
  readonly person = input<Contact>();
  /** The path at which events open, to which the event's id is added. */
  readonly path = input('');
  /** Whether another event is already open at this path. The new one then replaces it in the browser's history. */
  readonly replacesCurrentPage = input(false);
  readonly competitions = input<readonly Competition[]>([]);

  protected readonly isMatch = computed(() => this.event().eventType === 'Fixture');
  protected readonly cancelled = computed(() => isCancelled(this.event()));
  protected readonly link = computed(() =>
    this.path() ? `${this.path()}/${this.event().eventFixtureId}` : undefined,
  );
  protected readonly score = computed(() => {
    const event = this.event();
    if (!this.isMatch() || !hasScore(event)) return '';

    return `${scoreText(event.homeScore) || 0} – ${scoreText(event.awayScore) || 0}`;
  });
  protected readonly isCricket = computed(() => isCricketMatch(this.event()));
  /** The name of the competition. Undefined for a friendly, which has the id -1. */
  protected readonly competitionTitle = computed(() => {
    const eventCompetitionId = this.event().competitionId;
    const competition = this.competitions().find(({ competitionId }) => competitionId === eventCompetitionId);
    return competition?.title;
  });
  protected readonly venue = computed(() => {
    const { locationAddress, matchLocation } = this.event();
    const venueName = locationAddress?.venueName || locationAddress?.postCode;
    return venueName ? [venueName, matchLocation].filter(Boolean).join(', ') : '';
  });
  protected readonly teams = computed(() => calcEvContactLabels(this.event(), this.labels() ?? []));
  protected readonly visibleTeams = computed(() => this.teams().slice(0, MAX_VISIBLE_TEAMS));
  protected readonly hiddenTeamCount = computed(() => this.teams().length - this.visibleTeams().length);
  protected readonly answer = computed(() => {
    const person = this.person();
    const { eventUsersData, eventUserStatus } = this.event();
    const eventUser = person
      ? eventUsersData?.data.find(({ userAccountId }) => userAccountId === person.userAccountId)
      : eventUserStatus;
    return currentResponse(eventUser);
  });
  protected readonly marks = marks;

  protected openEvent(tap: Event): void {
    const link = this.link();
    // The title is a real link, so that it also works with the keyboard and in a new tab. A tap on it opens the event
    // without this code.
    const isTapOnTitle = !!(tap.target as HTMLElement).closest('a');
    if (link && !isTapOnTitle) {
      void this.router.navigateByUrl(link, { replaceUrl: this.replacesCurrentPage() });
    }
  }
}
