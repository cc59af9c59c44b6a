import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isDeclined, isInAddressBook, isLive, isWaiting, relativeIds } from '@common/members';
import { administrationRights, isOfficer } from '@common/rights';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { combineLatest, filter, from, map, type Observable, shareReplay, switchMap } from 'rxjs';

export type Person = Contact | CurrentUser;

/** The signed-in person and their dependants in the current club. */
@Injectable({ providedIn: 'root' })
export class FamilyService {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);

  /**
   * The records of the family. People who aren't members of this club are left out. Missing records are loaded from the
   * server.
   */
  readonly people: Observable<Person[]> = this.account.member.pipe(
    filter((user) => !!user),
    switchMap((user) => {
      const dependants = relativeIds(user.dependants, user.addressBookId ?? 0);
      const fetched = Promise.all(dependants.map((id) => this.addressBook.getMissingContact(id)));
      return from(fetched).pipe(
        switchMap((first) =>
          this.addressBook.watchViewAddressBook().pipe(
            map((members = []) => {
              const known = new Map([...first.flat(), ...members].map((one) => [one.userAccountId, one]));
              return [user, ...dependants.flatMap((id) => known.get(id) ?? [])];
            }),
          ),
        ),
        map((people) => people.filter(isInAddressBook)),
      );
    }),
    shareReplay({ bufferSize: 1, refCount: true }),
  );

  readonly inWaitingRoom: Observable<Person[]> = combineLatest([
    this.people,
    this.account.clubService.currentClub,
  ]).pipe(map(([people, club]) => people.filter((person) => waitsInRoom(person, club))));

  /** Family members whom the club hasn't accepted. */
  readonly declined: Observable<Person[]> = this.people.pipe(map((people) => people.filter(isDeclined)));

  /**
   * The club's own text for members without a team, or undefined if the person has a team. People with special rights
   * in the club don't need one.
   */
  readonly noTeams: Observable<{ text: string } | undefined> = combineLatest([
    this.account.currentUser,
    this.labels.currentContactLabels,
    inject(RightsService).loadedRights,
  ]).pipe(
    map(([user, labels, rights]) =>
      administrationRights.some((right) => rights[right]) ? undefined : withoutTeam(user, labels),
    ),
  );
}

/** Whether the person is in the club's waiting room. People whom the club has declined aren't there any more. */
export function waitsInRoom(person: Person, { registrationSettings }: ClubRecord): boolean {
  const { waitingData } = person.address ?? {};
  return !!registrationSettings?.waitingRoom && isWaiting(person) && !waitingData?.declinedById;
}

export function withoutTeam(user: CurrentUser, labels: ContactLabel[] | undefined) {
  const live = labels?.filter(isLive) ?? [];
  const hasTeams = live.some(({ displayTeam }) => displayTeam);
  // Officers, such as the webmaster, don't need a team.
  if (!hasTeams || !user.address || user.isSupportUser || isWaiting(user) || isOfficer(user)) {
    return undefined;
  }

  const own = new Set(user.addressLabels?.filter(isLive).map(({ contactLabelId }) => contactLabelId));
  const mine = live.filter(({ contactLabelId }) => own.has(contactLabelId));
  if (mine.some(({ displayTeam, displayManagement }) => displayTeam || displayManagement)) return undefined;
  return { text: mine.find(({ customHtml }) => customHtml)?.customHtml ?? '' };
}
