import { NgTemplateOutlet } from '@angular/common';
import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { type Params, RouterLink } from '@angular/router';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { eventEnd, isCancelled, isExistingEvent } from '@common/events';
import { hasScore, scoreText } from '@common/scores';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { GeneralUtilsService } from '../data/general-utils.service';
import { EventDateIconComponent } from './event-date-icon.component';

/**
 * An event in a list, with its date, teams, title, time, venue and result. Child elements appear beside or below the
 * event, such as the replies in the calendar.
 */
@Component({
  selector: 'app-event-card',
  imports: [ionic, DateTimePipe, EventDateIconComponent, NgTemplateOutlet, RouterLink, TranslatePipe],
  templateUrl: './event-card.component.html',
  styleUrl: './event-card.component.css',
  host: { class: 'event', '[class.cancelled]': 'isCancelledOrDeleted()' },
})
export class EventCardComponent {
  private readonly generalUtils = inject(GeneralUtilsService);

  readonly event = input.required<EventFixture>();
  /** All teams of the club. The card finds the names of the event's teams in this list. */
  readonly contactLabels = input<readonly ContactLabel[]>([]);
  /** The address of the event's page. Without it, the card can't be tapped. */
  readonly link = input<string>();
  /** The query parameters of the link, such as the chat to return to. */
  readonly queryParams = input<Params>();
  /** If true, the event replaces the list in the browser history. The back button then leads to the page before it. */
  readonly replacesCurrentPage = input(false);
  readonly hideScore = input(false, { transform: booleanAttribute });
  readonly hideVenue = input(false, { transform: booleanAttribute });

  protected readonly eventEnd = eventEnd;
  /** Lists leave out deleted events, but people may still have the page of such an event open. */
  protected readonly isDeleted = computed(() => !isExistingEvent(this.event()));
  protected readonly isCancelledOrDeleted = computed(() => this.isDeleted() || isCancelled(this.event()));
  protected readonly visibleScore = computed(() => {
    const event = this.event();
    const isPlayedMatch = event.eventType === 'Fixture' && hasScore(event);
    if (!isPlayedMatch || this.hideScore()) return undefined;
    return [event.homeScore, event.awayScore].map((score) => String(scoreText(score) || 0));
  });
  protected readonly teamNames = computed(() =>
    this.generalUtils.invitedTeamsSentence(this.event(), this.contactLabels()),
  );
  protected readonly venue = computed(() => {
    const { locationAddress, matchLocation } = this.event();
    return [locationAddress?.venueName, matchLocation].filter(Boolean).join(', ');
  });
}
