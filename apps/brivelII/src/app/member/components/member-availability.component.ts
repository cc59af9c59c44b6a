import { Component, computed, inject, input, resource } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { currentResponse, isSelected } from '@common/events';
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
  private readonly id = computed(() => this.contact().userAccountId);
  protected readonly events = resource({
    params: this.id,
    loader: async ({ params: id }) => {
      const { from, to } = availabilityWindow(this.dates.getLocal());
      return this.addressBook.getContactsAttendance(id, from, to);
    },
  });
  protected readonly kinds = computed(() => {
    const events = (this.events.hasValue() && this.events.value()) || [];
    const { fixturesByTeam, trainingByTeam } = availabilityByTeam(
      events,
      this.contact(),
      this.contactLabels(),
    );
    return [
      { heading: 'contactDetail.fixtures', groups: fixturesByTeam },
      { heading: 'contactDetail.training', groups: trainingByTeam },
    ].filter(({ groups }) => groups.length);
  });

  protected startsMonth(events: EventFixture[], at: number): boolean {
    const month = (place: number) => this.dates.toFormat(events[place]?.startDate ?? 0, 'yyyy-MM');
    return at === 0 || month(at) !== month(at - 1);
  }

  /** The icon for the member's reply. Without a reply, it tells whether they have seen the event. */
  protected signOf({ eventUserStatus }: EventFixture): { name: string; icon: string; style: string } {
    const signs = {
      Yes: { name: 'yes', icon: 'checkmark', style: 'yes' },
      No: { name: 'no', icon: 'close', style: 'no' },
      Maybe: { name: 'maybe', icon: 'help-outline', style: 'maybe' },
    };
    const answer = currentResponse(eventUserStatus);
    if (answer && answer in signs) return signs[answer as keyof typeof signs];
    const viewed = (eventUserStatus?.lastViewedDate ?? -1) > 0;
    return { name: viewed ? 'viewed' : 'unseen', icon: viewed ? 'eye-outline' : '', style: 'open' };
  }

  /** Whether the member was selected for the match, or took part in the training. */
  protected partIn({
    eventUserStatus: own,
    eventType,
  }: EventFixture): { name: string; icon: string } | undefined {
    if (!own || !isSelected(own)) return undefined;
    const parts = {
      Fixture: { name: 'selected', icon: 'shirt' },
      Training: { name: 'attended', icon: 'walk' },
      Social: undefined,
    };
    return parts[eventType];
  }
}
