import { unescapeMarkup } from '@app/platform/data/markup';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { Environment } from '@common/environment';
import { fullName, isDeletedMember, isLive, isWaiting, labelsById } from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

/** What the members are chosen for. */
export type PickerAction = 'newChat' | 'newGroup' | 'addToConversation' | 'inviteToEvent' | 'addToTeam';

export interface Asking {
  action: PickerAction;
  user: CurrentUser;
  club: ClubRecord;
  labels: ContactLabel[];
  administrator: boolean;
  excluded: ReadonlySet<number>;
  /** Whether the person manages a team or group. */
  manages: (contactLabelId: number) => boolean;
}

/**
 * The members whom a person may contact: those of their teams that allow messages, the managers of all their teams, and
 * the members of teams that they manage.
 */
export function reachable(contacts: readonly Contact[], asking: Asking): Contact[] {
  const { action, user, club, administrator, excluded, manages } = asking;
  const labels = labelsById(asking.labels.filter(isLive));
  const mine = new Map<number, { talks: boolean; managed: boolean }>();
  for (const place of usablePlaces(user.addressLabels, labels)) {
    const { contactLabelId } = place;
    const talks = !!labels.get(contactLabelId)?.displayCommunications;
    mine.set(contactLabelId, { talks, managed: manages(contactLabelId) });
  }
  const reaches = ({ contactLabelId, clubRole }: AddressLabel) => {
    const label = mine.get(contactLabelId);
    return !!label && (label.talks || clubRole.isManager || label.managed);
  };
  return contacts.filter(
    (contact) =>
      contact.userAccountId !== user.userAccountId &&
      !excluded.has(contact.userAccountId) &&
      !isDeletedMember(contact) &&
      isListed(contact, club) &&
      (administrator ||
        (action === 'newChat' && contact.voucherAdministrator) ||
        contact.addressLabels.some((place) => isLive(place) && reaches(place))),
  );
}

/** Whether the person can write to any members at all. */
export function hasComms({ addressLabels = [] }: CurrentUser, labels: readonly ContactLabel[]): boolean {
  const live = labelsById(labels.filter(isLive));
  return usablePlaces(addressLabels, live).some(
    (place) => place.clubRole.isManager || live.get(place.contactLabelId)?.displayCommunications,
  );
}

/** Whether a member has been accepted and, if the club distinguishes this, is active. */
export function isListed(contact: Contact, { registrationSettings }: ClubRecord): boolean {
  const active = !registrationSettings?.newMembersInactive || contact.address.inactive === -1;
  return active && !isWaiting(contact);
}

/** The person's current roles, without groups in which they have only registered. */
function usablePlaces(
  places: AddressLabel[] = [],
  labels: ReadonlyMap<number, ContactLabel>,
): AddressLabel[] {
  return places.filter((place) => {
    const label = labels.get(place.contactLabelId);
    const onlyRegistered = label?.displayRegistration && !label.displayTeam && !place.clubRole.isManager;
    return isLive(place) && label && !onlyRegistered;
  });
}

/** A member in the list, or the heading above members from the rest of the club. */
export type PickerEntry =
  { contact: Contact; present?: boolean } | { heading: 'restofclub' | 'alreadyInEvent' };

/** Finds members by name, team, club or id. If a section has few results, the search continues in the whole club. */
export function search(
  text: string,
  contacts: readonly Contact[],
  {
    allMembers = [],
    excluded = new Set(),
  }: { allMembers?: readonly Contact[]; excluded?: ReadonlySet<number> } = {},
): PickerEntry[] {
  const wanted = text.trim();
  const found = wanted ? contacts.filter(matches(wanted)) : contacts;
  const entries: PickerEntry[] = found.map((contact) => ({ contact }));
  if (!wanted || found.length >= 5 || !allMembers.length) return entries;

  const listed = new Set(found.map(({ userAccountId }) => userAccountId));
  const elsewhere = allMembers.filter(
    (contact) => !listed.has(contact.userAccountId) && nameHas(contact, normaliseForSearch(wanted)),
  );
  const present = elsewhere.filter(({ userAccountId }) => excluded.has(userAccountId));
  const others = elsewhere.filter(({ userAccountId }) => !excluded.has(userAccountId));
  return [
    ...entries,
    ...(others.length ? [{ heading: 'restofclub' } as const] : []),
    ...others.map((contact) => ({ contact })),
    ...(present.length ? [{ heading: 'alreadyInEvent' } as const] : []),
    ...present.map((contact) => ({ contact, present: true })),
  ];
}

/** Returns a function that compares a member's name, team, club and id with the text. */
export function matches(
  text: string,
  teamsOf = ({ teams = '' }: Contact) => unescapeMarkup(teams),
): (contact: Contact) => boolean {
  if (text === 'isAdmin') return ({ isAdmin }) => !!isAdmin;
  if (text === 'isAdminDemoClub') {
    const { demoClub } = Environment;
    return ({ isAdmin, dravoVouchers = [] }) =>
      !!isAdmin && !!demoClub && dravoVouchers.some(({ club }) => club.includes(demoClub));
  }
  const wanted = normaliseForSearch(text);
  const id = Number(text);
  return (contact) =>
    contact.userAccountId === id ||
    nameHas(contact, wanted) ||
    normaliseForSearch(teamsOf(contact)).includes(wanted) ||
    !!contact.dravoVouchers?.some(({ club }) => club.toLowerCase().includes(wanted));
}

export function nameHas({ firstName, lastName }: Contact, wanted: string): boolean {
  const name = normaliseForSearch(fullName({ firstName, lastName }));
  // Lists may show the surname first, so the order of the words doesn't matter.
  return wanted.split(/\s+/).every((word) => name.includes(word));
}
