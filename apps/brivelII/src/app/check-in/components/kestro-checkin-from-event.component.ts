/*
 * Compares the family members who can check in with the check-ins already recorded for the event,
 * and offers a button for those who are missing. Tapping it picks a person, passes person and
 * event to `CheckInService`, and opens the modal that confirms. After a confirmed check-in the
 * cached rows are expired and loaded again, which updates the names and the button through the
 * computed signals.
 */
import { Component, computed, effect, inject, input, signal, untracked } from '@angular/core';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { KestroCheckInsService } from '@app/events/data/kestro-check-ins.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { eventStart, isCancelled, isUpcoming } from '@common/events';
import type { CheckInReportRow } from '@common/wire/check-in';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { toCheckInContact } from '../data/check-in-people.service';
import { CheckInService } from '../data/check-in.service';

type Person = Contact | CurrentUser;

/** Lets family members check in at the venue of an event without scanning a code there. */
@Component({
  selector: 'app-kestro-checkin-from-event',
  imports: [ionic, TranslatePipe],
  template: `
    @if (isShown()) {
      <ion-list>
        <ion-item>
          <ion-icon slot="start" [name]="isFamilyCheckedIn() ? 'checkmark-circle' : 'qr-code-outline'" />
          <ion-label class="ion-text-wrap">
            <h3>{{ (isFamilyCheckedIn() ? 'event.checkIn.done' : 'event.checkIn.title') | translate }}</h3>
            @if (checkedInNames(); as names) {
              <p>{{ 'event.checkIn.here' | translate: { names } }}</p>
            } @else if (!isToday()) {
              <p>{{ 'event.checkIn.onTheDay' | translate }}</p>
            }
          </ion-label>
          @if (loading() || checkIn.running()) {
            <ion-spinner slot="end" name="dots" />
          } @else if (checkInsRequired().length && isToday()) {
            <ion-button slot="end" size="small" fill="outline" (click)="startCheckIn($event)">
              {{ 'event.checkIn.now' | translate }}
            </ion-button>
          }
        </ion-item>
      </ion-list>
    }
  `,
})
export class KestroCheckInFromEventComponent {
  private readonly account = inject(UserAccountService);
  private readonly checkInService = inject(CheckInService);
  private readonly clubs = inject(ClubService);
  private readonly kestro = inject(KestroCheckInsService);
  private readonly dates = inject(DateTimeService);
  private readonly modals = inject(ModalService);
  private readonly eventUtils = inject(EventFixtureUtilsService);

  readonly event = input.required<EventFixture>();
  readonly availabilityViewsRequired = input.required<Person[]>();
  /** When this number changes, the check-ins are loaded again. */
  readonly visits = input(0);

  readonly loading = signal(false);
  /**
   * Undefined until a load has succeeded, unlike an empty list, which means that nobody has
   * checked in.
   */
  readonly checkIns = signal<CheckInReportRow[] | undefined>(undefined);
  /**
   * Before the check-ins have loaded the set is empty, so everybody still counts as missing. With
   * family members 4 and 7 and a check-in by 7, only 4 remains.
   */
  readonly checkInsRequired = computed(() => {
    const checkedInIds = new Set(this.checkIns()?.map(({ userAccountId }) => userAccountId));
    return this.availabilityViewsRequired().filter(({ userAccountId }) => !checkedInIds.has(userAccountId));
  });
  /**
   * Requires loaded check-ins, so the row can't claim that everybody is here while the answer is
   * unknown.
   */
  protected readonly isFamilyCheckedIn = computed(() => !!this.checkIns() && !this.checkInsRequired().length);
  protected readonly checkedInNames = computed(() => {
    // Comparing by reference works because `filter` keeps the same objects of the input list.
    const missingPeople = this.checkInsRequired();
    const checkedInPeople = this.availabilityViewsRequired().filter(
      (person) => !missingPeople.includes(person),
    );
    return checkedInPeople.map(({ firstName }) => firstName).join(', ');
  });
  /**
   * An event that began before today still counts until it has ended, so a tournament from
   * yesterday to this evening can be checked in to today. Otherwise its start has to be zero days
   * away. A cancelled event never counts.
   */
  protected readonly isToday = computed(() => {
    const event = this.event();
    const start = eventStart(event);
    const hasBegunBefore = start < this.dates.startOfToday();
    const takesPlaceToday = hasBegunBefore ? !this.eventUtils.hasEnded(event) : !this.dates.daysLeft(start);
    return takesPlaceToday && !isCancelled(event);
  });

  /** Whether to show anything. Events that are over or cancelled only show who has checked in. */
  protected readonly isShown = computed(() => {
    // Comes before the date checks, so that the names stay visible after the event has ended or
    // been cancelled.
    if (this.checkedInNames()) return true;

    const event = this.event();
    const isComing = isUpcoming(event, this.dates.now()) && !isCancelled(event);
    const isOpen = this.isToday() || isComing;
    // With nobody to check in there is nothing to offer, even though an empty family would count
    // as fully checked in.
    return isOpen && this.availabilityViewsRequired().length > 0;
  });

  constructor() {
    // Reading `visits` is enough to depend on it. `checkLogins` reads the event before its first
    // `await`, so a different event loads the check-ins again too.
    effect(() => {
      this.visits();
      void this.checkLogins();
    });
  }

  protected readonly checkIn = new Task(async (person: Person) => {
    const event = this.event();
    // Has to happen before the modal opens, because the modal's only input is a flag and the
    // person and event reach it through the service.
    this.prepareCheckIn(event, person);
    const { confirmCheckIn } = await import('../check-in.screens');
    const isCheckedIn = await this.modals.open(confirmCheckIn, { isAppEventCheckIn: true });
    // Clears the prepared check-in whether or not it was confirmed, so it can't linger for a later
    // one.
    this.checkInService.clearInEventCheckIn();
    if (!isCheckedIn) return;

    // Must come before loading again, otherwise the cached rows from before this check-in could
    // come back and the person would still seem to be missing.
    this.kestro.expireCachedCheckIns(event.eventFixtureId);
    await this.checkLogins();
  });

  /** Passes the person and the event to the modal that confirms the check-in. */
  private prepareCheckIn(event: EventFixture, person: Person): void {
    const club = this.clubs.getCurrentClub();
    // An event without an address gets a placeholder with id -1 and the club's own address book.
    const unknownAddress = { addressId: -1, addressBookId: club.addressBookId, venueName: '' };
    const address = event.locationAddress ?? unknownAddress;
    // A copy without team labels, so the input event stays unchanged. The contact and the venue
    // below share this same object.
    const eventFixture = { ...event, contactLabels: [] };
    const isMe = person.userAccountId === this.account.getCurrentUser().userAccountId;
    this.checkInService.setInEventCheckIn(
      {
        who: isMe ? 'myself' : 'someoneElse',
        hereTo: 'play',
        eventFixture,
        contact: toCheckInContact(person),
      },
      { address, club, eventFixtures: [eventFixture] },
    );
  }

  /** Loads again who in the family has checked in. */
  private async checkLogins(): Promise<void> {
    // An effect calls this method, which must not run again when the check-ins have loaded.
    this.loading.set(!untracked(this.checkIns));
    const { eventFixtureId } = this.event();
    const checkIns = await this.kestro.getCheckInsOfEvent(eventFixtureId);
    // A failed load keeps the rows that were there, rather than showing everybody as missing.
    if (checkIns) {
      this.checkIns.set(checkIns);
    }
    this.loading.set(false);
  }

  /**
   * With one person missing the check-in starts at once; with several, the menu asks first.
   * Closing the menu without a choice, or having nobody left, gives no person and nothing happens.
   */
  protected async startCheckIn(tap: Event): Promise<void> {
    const people = this.checkInsRequired();
    const person = people.length > 1 ? await this.askWhoChecksIn(tap) : people[0];
    if (person) {
      await this.checkIn.run(person);
    }
  }

  private async askWhoChecksIn(tap: Event): Promise<Person | undefined> {
    const { checkInOptions } = await import('../check-in.screens');
    const inputs = { checkInsRequired: this.checkInsRequired() };
    return this.modals.open(checkInOptions, inputs, { openedBy: tap });
  }
}
