import { inject, Injector, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { eventStart } from '@common/events';
import { fullName, isLive } from '@common/members';
import type { VenueEvent } from '@common/wire/check-in';
import type { Contact, Profile } from '@common/wire/contacts';
import { firstValueFrom, map, merge, timer } from 'rxjs';
import type { CheckInContact } from './check-in-record';

/** How long to wait for the club's address book. If it isn't on the device, people type their names. */
const ADDRESS_BOOK_TIMEOUT_MS = 4000;

/** Somebody who can be chosen for a check-in. The id is 0 for people without an account. */
export type Attendee = Pick<Profile, 'userAccountId' | 'firstName' | 'lastName' | 'email' | 'mobiles'> &
  Partial<Profile & Pick<Contact, 'addressLabels'>>;

/** Finds people whom a signed-in member can check in without typing their names. */
@Service()
export class CheckInPeopleService {
  private readonly account = inject(UserAccountService);
  private readonly injector = inject(Injector);

  /** Loads the member's dependants in the current club. The list is empty if this takes too long. */
  async loadDependants(): Promise<Attendee[]> {
    const { userAccountId: userId } = this.account.getCurrentUser();
    if (!userId) return [];

    const { FamilyService } = await import('@app/home/data/family.service');
    const { people } = this.injector.get(FamilyService);
    const nobody = timer(ADDRESS_BOOK_TIMEOUT_MS).pipe(map((): Attendee[] => []));
    const family = await firstValueFrom(merge(people, nobody));
    return family.filter(({ userAccountId }) => userAccountId !== userId);
  }
}

/**
 * Guesses for which event somebody has come: one in which one of their teams takes part. If there are several, prefers
 * the event of the person who came with them, and then the one that is nearest in time.
 */
export function findTeamEvent(
  { addressLabels = [] }: Attendee,
  events: readonly VenueEvent[],
  companionEvent?: VenueEvent,
  now = Date.now(),
): VenueEvent | undefined {
  const teamIds = new Set(addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId));
  const teamEvents = events.filter(({ contactLabels }) =>
    contactLabels.some(({ contactLabelId }) => teamIds.has(contactLabelId)),
  );
  const sharedEvent = teamEvents.find(
    ({ eventFixtureId }) => eventFixtureId === companionEvent?.eventFixtureId,
  );
  if (sharedEvent) return sharedEvent;

  const timeFromNow = (event: VenueEvent) => Math.abs(eventStart(event) - now);
  const [nearestEvent] = teamEvents.sort((event, other) => timeFromNow(event) - timeFromNow(other));
  return nearestEvent;
}

/** The details of a member with which they check in now. */
export function toCheckInContact(person: Attendee): CheckInContact {
  const { userAccountId, firstName, lastName, email, mobiles, brivelSettings } = person;
  const [firstMobile] = mobiles ?? [];
  return {
    userAccountId,
    name: fullName({ firstName, lastName }),
    firstName,
    number: firstMobile?.number ?? '',
    email: email ?? '',
    checkIn: Date.now(),
    ehParticipation: !!brivelSettings?.ehParticipation,
  };
}
