import { inject, Injectable, Injector } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { eventStart } from '@common/events';
import { fullName, isLive } from '@common/members';
import type { VenueEvent } from '@common/wire/check-in';
import type { Contact, Profile } from '@common/wire/contacts';
import { firstValueFrom, map, merge, timer } from 'rxjs';
import type { CheckInContact } from './check-in-record';

/** How long to wait for the club's address book. If it isn't on the device, people type their names. */
const PATIENCE = 4000;

/** Somebody who can be chosen for a check-in. The id is 0 for people without an account. */
export type Attendee = Pick<Profile, 'userAccountId' | 'firstName' | 'lastName' | 'email' | 'mobiles'> &
  Partial<Profile & Pick<Contact, 'addressLabels'>>;

/** Finds people whom a signed-in member can check in without typing their names. */
@Injectable({ providedIn: 'root' })
export class CheckInPeopleService {
  private readonly account = inject(UserAccountService);
  private readonly injector = inject(Injector);

  /** The member's dependants in the current club. */
  async dependants(): Promise<Attendee[]> {
    const { userAccountId } = this.account.getCurrentUser();
    if (!userAccountId) return [];

    const { FamilyService } = await import('@app/home/data/family.service');
    const { people } = this.injector.get(FamilyService);
    const family = await firstValueFrom(merge(people, timer(PATIENCE).pipe(map((): Attendee[] => []))));
    return family.filter((person) => person.userAccountId !== userAccountId);
  }
}

/**
 * The event for which somebody has probably come, because one of their teams takes part. If there are several, it is
 * the same event as that of the `other` person, or the nearest one. Undefined if none of their teams takes part.
 */
export function ownEvent(
  { addressLabels = [] }: Attendee,
  events: readonly VenueEvent[],
  other?: VenueEvent,
  now = Date.now(),
): VenueEvent | undefined {
  const teams = new Set(addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId));
  const own = events.filter(({ contactLabels }) =>
    contactLabels.some(({ contactLabelId }) => teams.has(contactLabelId)),
  );
  const away = (event: VenueEvent) => Math.abs(eventStart(event) - now);
  const [nearest] = own.sort((one, another) => away(one) - away(another));
  return own.find(({ eventFixtureId }) => eventFixtureId === other?.eventFixtureId) ?? nearest;
}

export function contactOf(person: Attendee): CheckInContact {
  const { userAccountId, firstName, lastName, email, mobiles, brivelSettings } = person;
  return {
    userAccountId,
    name: fullName({ firstName, lastName }),
    firstName,
    number: mobiles?.[0]?.number ?? '',
    email: email ?? '',
    checkIn: Date.now(),
    ehParticipation: !!brivelSettings?.ehParticipation,
  };
}
