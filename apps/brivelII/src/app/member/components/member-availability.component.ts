import { Component, computed, inject, input, resource } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { currentResponse, isCancelled, isSelected } from '@common/events';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { availabilityByTeam, availabilityWindow } from '../data/member-page';

/** Shows how a member has replied to the events of the last and next weeks, and for which they were selected. */
@Component({
  selector: 'app-member-availability',
  imports: [ionic, DateTimePipe, NotLoadedComponent, TranslatePipe],
  templateUrl: './member-availability.component.html',
  styleUrl: './member-availability.component.css',
})
export class MemberAvailabilityComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);

  readonly contact = input.required<Contact>();
  readonly contactLabels = input.required<ContactLabel[]>();

  protected readonly startOfToday = this.dates.startOfToday;
  protected readonly isCancelled = isCancelled;
  private readonly userAccountId = computed(() => this.contact().userAccountId);
  protected readonly events = resource({
    params: this.userAccountId,
    loader: async ({ params: id }) => {
      const { from, to } = availabilityWindow(this.dates.getLocal());
      return this.addressBook.getContactsAttendance(id, from, to);
    },
  });
  /** The member's matches and trainings, each with a heading. */
  protected readonly eventGroups = computed(() => {
    const loadedEvents = this.events.hasValue() ? this.events.value() : false;
    const availability = availabilityByTeam(loadedEvents || [], this.contact(), this.contactLabels());
    const eventGroups = [
      { heading: 'contactDetail.fixtures', groups: availability.fixturesByTeam },
      { heading: 'contactDetail.training', groups: availability.trainingByTeam },
    ];
    return eventGroups.filter(({ groups }) => groups.length);
  });

  /** Whether the event is the first in its month. The name of the month is shown beside it. */
  protected isFirstOfMonth(events: EventFixture[], index: number): boolean {
    if (index === 0) return true;

    const monthOf = (event?: EventFixture) => this.dates.toFormat(event?.startDate ?? 0, 'yyyy-MM');
    return monthOf(events[index]) !== monthOf(events[index - 1]);
  }

  /**
   * The icon for the member's reply. Without a reply, it tells whether they have seen the event. Nobody has to reply to
   * a cancelled event.
   */
  protected replyIconFor(event: EventFixture): { name: string; icon: string; style: string } {
    if (isCancelled(event)) return { name: 'cancelled', icon: 'remove', style: 'open' };

    const { eventUserStatus } = event;
    const replyIcons = {
      Yes: { name: 'yes', icon: 'checkmark', style: 'yes' },
      No: { name: 'no', icon: 'close', style: 'no' },
      Maybe: { name: 'maybe', icon: 'help-outline', style: 'maybe' },
    };
    const reply = currentResponse(eventUserStatus);
    if (reply && reply in replyIcons) return replyIcons[reply as keyof typeof replyIcons];

    const hasSeenEvent = (eventUserStatus?.lastViewedDate ?? -1) > 0;
    if (hasSeenEvent) return { name: 'viewed', icon: 'eye-outline', style: 'open' };
    return { name: 'unseen', icon: '', style: 'open' };
  }

  /** The icon for members who were selected for the match, or took part in the training. */
  protected participationIconFor({
    eventUserStatus,
    eventType,
  }: EventFixture): { name: string; icon: string } | undefined {
    if (!eventUserStatus || !isSelected(eventUserStatus)) return undefined;
    if (eventType === 'Fixture') return { name: 'selected', icon: 'shirt' };
    if (eventType === 'Training') return { name: 'attended', icon: 'walk' };
    return undefined;
  }
}
