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
 * An event wherever some are listed: its shirt, who, what, when and where, and the result. What stands inside comes
 * beside or below that; in the calendar those are the answers, which `app-event-item` adds.
 */
@Component({
  selector: 'app-event-card',
  imports: [ionic, DateTimePipe, EventDateIconComponent, NgTemplateOutlet, RouterLink, TranslatePipe],
  templateUrl: './event-card.component.html',
  styleUrl: './event-card.component.css',
  host: { class: 'event', '[class.cancelled]': 'cancelled()' },
})
export class EventCardComponent {
  private readonly generalUtils = inject(GeneralUtilsService);

  readonly event = input.required<EventFixture>();
  /** The club's, among which those of the event are. */
  readonly contactLabels = input<readonly ContactLabel[]>([]);
  /** Where the event opens. Without it the card only shows. */
  readonly link = input<string>();
  /** What follows after its address, such as the chat to return to. */
  readonly query = input<Params>();
  /** In place of the page that is open, so that one step back leads out of a list. */
  readonly replaces = input(false);
  readonly hideScore = input(false, { transform: booleanAttribute });
  /** Leaves out where it is. */
  readonly compact = input(false, { transform: booleanAttribute });

  protected readonly endOf = eventEnd;
  /** Lists leave it out, but somebody may be looking at it, or has paid for it. */
  protected readonly gone = computed(() => !isExistingEvent(this.event()));
  protected readonly cancelled = computed(() => this.gone() || isCancelled(this.event()));
  protected readonly score = computed(() => {
    const event = this.event();
    const isShown = event.eventType === 'Fixture' && hasScore(event) && !this.hideScore();
    return isShown && [event.homeScore, event.awayScore].map((score) => String(scoreText(score) || 0));
  });
  protected readonly teams = computed(() =>
    this.generalUtils.invitedSentence(this.event(), this.contactLabels()),
  );
  protected readonly place = computed(() => {
    const { locationAddress, matchLocation } = this.event();
    return [locationAddress?.venueName, matchLocation].filter(Boolean).join(', ');
  });
}
