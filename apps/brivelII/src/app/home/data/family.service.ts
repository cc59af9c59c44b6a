import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isDeclined, isInAddressBook, isLive, isWaiting, relativeIds } from '@common/members';
import { administrationRights, isOfficer } from '@common/rights';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { combineLatest, filter, from, map, type Observable, shareReplay, switchMap } from 'rxjs';

export type Person = Contact | CurrentUser;

/** The signed-in person and their dependants in the current club. */
@Service()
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
    switchMap((user) => this.watchFamily(user)),
    shareReplay({ bufferSize: 1, refCount: true }),
  );

  readonly peopleInWaitingRoom: Observable<Person[]> = this.people.pipe(
    map((people) => people.filter(isInWaitingRoom)),
  );

  /** Family members whom the club hasn't accepted. */
  readonly declinedPeople: Observable<Person[]> = this.people.pipe(
    map((people) => people.filter(isDeclined)),
  );

  /**
   * The club's own text for members without a team, or undefined if the person has a team. People with special rights
   * in the club don't need one.
   */
  readonly noTeamsMessage: Observable<{ text: string } | undefined> = combineLatest([
    this.account.currentUser,
    this.labels.currentContactLabels,
    inject(RightsService).loadedRights,
  ]).pipe(
    map(([user, labels, rights]) => {
      const hasSpecialRights = administrationRights.some((right) => rights[right]);
      return hasSpecialRights ? undefined : noTeamsMessageFor(user, labels);
    }),
  );

  private watchFamily(user: CurrentUser): Observable<Person[]> {
    const dependantIds = relativeIds(user.dependants, user.addressBookId ?? 0);
    const loadingDependants = Promise.all(dependantIds.map((id) => this.addressBook.getMissingContact(id)));
    return from(loadingDependants).pipe(
      switchMap((loadedDependants) =>
        this.addressBook.watchViewAddressBook().pipe(
          map((members = []) => {
            const contacts = [...loadedDependants.flat(), ...members];
            const contactsById = new Map(contacts.map((contact) => [contact.userAccountId, contact]));
            const dependants = dependantIds.flatMap((id) => contactsById.get(id) ?? []);
            return [user, ...dependants];
          }),
        ),
      ),
      map((people) => people.filter(isInAddressBook)),
    );
  }
}

/**
 * Whether the person is in the club's waiting room. Some people have to wait even if the club lets others join at once.
 * People whom the club has declined aren't there any more.
 */
export const isInWaitingRoom = (person: Person): boolean =>
  isWaiting(person) && !person.address?.waitingData?.declinedById;

/**
 * Returns the club's text for a member without a team, or undefined if the person has a team or needs none. An empty text
 * means that the member is waiting for a team. Those who have left their only team, and are now in the section above,
 * aren't waiting, and managers don't see them among the people who need a team.
 */
export function noTeamsMessageFor(
  user: CurrentUser,
  labels: ContactLabel[] | undefined,
): { text: string } | undefined {
  const clubLabels = labels?.filter(isLive) ?? [];
  const hasClubTeams = clubLabels.some(({ displayTeam }) => displayTeam);
  // Officers, such as the webmaster, don't need a team.
  const needsNoTeam = !user.address || user.isSupportUser || isWaiting(user) || isOfficer(user);
  if (!hasClubTeams || needsNoTeam) return undefined;

  const userLabelIds = new Set(
    user.addressLabels?.filter(isLive).map(({ contactLabelId }) => contactLabelId),
  );
  const userLabels = clubLabels.filter(({ contactLabelId }) => userLabelIds.has(contactLabelId));
  const isInTeam = userLabels.some(({ displayTeam, displayManagement }) => displayTeam || displayManagement);
  if (isInTeam) return undefined;

  const labelWithText = userLabels.find(({ customHtml }) => customHtml);
  if (labelWithText?.customHtml) return { text: labelWithText.customHtml };

  const hasLeftOnlyTeam = userLabels.some(
    ({ displayAddressBook: isSection, displayRegistration }) => isSection && !displayRegistration,
  );
  return hasLeftOnlyTeam ? undefined : { text: '' };
}
