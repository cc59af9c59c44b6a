import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isLive, isWaiting } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { combineLatest, filter, map, type Observable } from 'rxjs';

export type Person = Contact | CurrentUser;

/** The signed-in person and their dependants in the current club. */
@Injectable({ providedIn: 'root' })
export class FamilyService {
  private readonly account = inject(UserAccountService);
  private readonly book = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);

  /** Without who has no place in the club's address book. */
  readonly people: Observable<Person[]> = combineLatest([
    this.account.currentUser,
    this.account.clubService.currentClub,
    this.book.watchViewAddressBook(),
  ]).pipe(
    filter(([user, club, members]) => !!members && club.addressBookId === user.addressBookId),
    map(([user, { addressBookId }, members]) => {
      const dependants = new Set(
        Object.values(user.dependants?.[addressBookId] ?? {}).map((link) => link?.userAccountId),
      );
      const others = members?.filter(({ userAccountId }) => dependants.has(userAccountId)) ?? [];
      return [user, ...others].filter(({ address }) => address);
    }),
  );

  readonly inWaitingRoom: Observable<Person[]> = combineLatest([
    this.people,
    this.account.clubService.currentClub,
  ]).pipe(map(([people, club]) => people.filter((person) => waitsInRoom(person, club))));

  /** The card for a member who is on no team yet: nothing, or the text that the club gives it. */
  readonly noTeams: Observable<{ text: string } | undefined> = combineLatest([
    this.account.currentUser,
    this.labels.currentContactLabels,
  ]).pipe(map(([user, labels]) => withoutTeam(user, labels)));
}

/** Listed as waiting for the club's yes; who was declined isn't any more. */
export function waitsInRoom(person: Person, { registrationSettings }: ClubRecord): boolean {
  const { waitingData } = person.address ?? {};
  return !!registrationSettings?.waitingRoom && isWaiting(person) && !waitingData?.declinedById;
}

export function withoutTeam(user: CurrentUser, labels: ContactLabel[] | undefined) {
  const live = labels?.filter(isLive) ?? [];
  const hasTeams = live.some(({ displayTeam }) => displayTeam);
  if (!hasTeams || !user.address || user.voucherAdministrator || user.isSupportUser || isWaiting(user)) {
    return undefined;
  }
  const own = new Set(user.addressLabels?.filter(isLive).map(({ contactLabelId }) => contactLabelId));
  const mine = live.filter(({ contactLabelId }) => own.has(contactLabelId));
  if (mine.some(({ displayTeam }) => displayTeam)) return undefined;
  return { text: mine.find(({ customHtml }) => customHtml)?.customHtml ?? '' };
}
