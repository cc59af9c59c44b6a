import { unescapeMarkup } from '@app/platform/data/markup';
import { normaliseForSearch, searchWordsOf } from '@app/shared/data/search-text';
import { Environment } from '@common/environment';
import { fullName, isDeletedMember, isLive, isWaiting, labelsById } from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { createRoleSearch } from './role-search';

/** What the members are chosen for. */
export type PickerAction = 'newChat' | 'newGroup' | 'addToConversation' | 'inviteToEvent' | 'addToTeam';

/** Who chooses members, and for what. */
export interface PickerContext {
  action: PickerAction;
  user: CurrentUser;
  club: ClubRecord;
  labels: ContactLabel[];
  isAdministrator: boolean;
  excludedIds: ReadonlySet<number>;
  /** Members who were already chosen for a chat that now becomes a group. */
  chosenIds?: ReadonlySet<number>;
  /** Whether the person manages a team or group. */
  isManagerOf: (contactLabelId: number) => boolean;
}

/**
 * Returns the members whom the signed-in person can choose. Everybody can write to the managers of their teams. Only
 * some teams allow messages between all members.
 */
export function findReachableMembers(contacts: readonly Contact[], context: PickerContext): Contact[] {
  const { action, user, club, isAdministrator, excludedIds, isManagerOf } = context;
  const { chosenIds = new Set() } = context;
  const liveLabels = labelsById(context.labels.filter(isLive));
  // The manager of a section also manages its teams, without a role in them.
  const managedLabelIds = [...liveLabels.keys()].filter(isManagerOf);
  const ownLabelIds = new Set(managedLabelIds);
  /** The teams whose members can all be contacted, and not only their managers. */
  const openLabelIds = new Set(managedLabelIds);
  for (const { contactLabelId } of activeRoles(user.addressLabels, liveLabels)) {
    ownLabelIds.add(contactLabelId);
    const allowsMessages = !!liveLabels.get(contactLabelId)?.displayCommunications;
    if (allowsMessages) {
      openLabelIds.add(contactLabelId);
    }
  }
  const isReachableThrough = (addressLabel: AddressLabel) => {
    const { contactLabelId, clubRole } = addressLabel;
    const isManagerOfOwnTeam = clubRole.isManager && ownLabelIds.has(contactLabelId);
    return isLive(addressLabel) && (openLabelIds.has(contactLabelId) || isManagerOfOwnTeam);
  };
  const isReachable = (contact: Contact) =>
    isAdministrator ||
    chosenIds.has(contact.userAccountId) ||
    ((action === 'newChat' || chosenIds.size > 0) && isContactForQuestions(contact)) ||
    contact.addressLabels.some(isReachableThrough);

  return contacts.filter(
    (contact) =>
      contact.userAccountId !== user.userAccountId &&
      !excludedIds.has(contact.userAccountId) &&
      !isDeletedMember(contact) &&
      isActiveMember(contact, club) &&
      isReachable(contact),
  );
}

/** Whether all members can write to somebody about the club: to an administrator or the treasurer. */
export const isContactForQuestions = ({ voucherAdministrator, address }: Contact): boolean =>
  !!voucherAdministrator || address.clubAccesses?.roleRef === 'treasurer';

/** Whether the person can write to any members at all. */
export function canContactMembers(user: CurrentUser, labels: readonly ContactLabel[]): boolean {
  const liveLabels = labelsById(labels.filter(isLive));
  return activeRoles(user.addressLabels, liveLabels).some(({ clubRole, contactLabelId }) => {
    const allowsMessages = liveLabels.get(contactLabelId)?.displayCommunications;
    return clubRole.isManager || allowsMessages;
  });
}

/** Whether a member was accepted and isn't inactive. Only some clubs have inactive members. */
export function isActiveMember(contact: Contact, { registrationSettings }: ClubRecord): boolean {
  const isActive = !registrationSettings?.newMembersInactive || contact.address.inactive === -1;
  return isActive && !isWaiting(contact);
}

/** Returns the person's current roles, without those in groups for new members. */
function activeRoles(
  addressLabels: AddressLabel[] = [],
  labels: ReadonlyMap<number, ContactLabel>,
): AddressLabel[] {
  return addressLabels.filter((addressLabel) => {
    const label = labels.get(addressLabel.contactLabelId);
    if (!label || !isLive(addressLabel)) return false;
    const isRegistrationGroup = label.displayRegistration && !label.displayTeam;
    return !isRegistrationGroup || addressLabel.clubRole.isManager;
  });
}

/** An entry in the list: a member, or a heading. `present` marks members who are already in the event or team. */
export type PickerEntry =
  { contact: Contact; present?: boolean } | { heading: 'restofclub' | 'alreadyInEvent' };

/** If a search finds fewer members than this, it continues in the whole club. */
const MIN_RESULTS = 5;

interface PickerSearchOptions {
  allMembers?: readonly Contact[];
  excluded?: ReadonlySet<number>;
  findByRole?: ReturnType<typeof createRoleSearch>;
}

/**
 * Finds members by name, team, club or id, or else by their role. If there are few results, also searches `allMembers`.
 */
export function searchMembers(
  text: string,
  contacts: readonly Contact[],
  { allMembers = [], excluded = new Set(), findByRole }: PickerSearchOptions = {},
): PickerEntry[] {
  const searchText = text.trim();
  let matchingContacts = searchText ? contacts.filter(createMemberMatcher(searchText)) : contacts;
  if (!matchingContacts.length && findByRole) {
    // Many parents don't know the name of their child's coach.
    matchingContacts = findByRole(contacts, searchWordsOf(searchText));
  }
  const entries: PickerEntry[] = matchingContacts.map((contact) => ({ contact }));
  if (!searchText || matchingContacts.length >= MIN_RESULTS) return entries;

  const listedIds = new Set(matchingContacts.map(({ userAccountId }) => userAccountId));
  const normalisedText = normaliseForSearch(searchText);
  const otherMembers = allMembers.filter(
    (contact) => !listedIds.has(contact.userAccountId) && nameContains(contact, normalisedText),
  );
  const selectableMembers = otherMembers.filter(({ userAccountId }) => !excluded.has(userAccountId));
  if (selectableMembers.length) {
    entries.push({ heading: 'restofclub' }, ...selectableMembers.map((contact) => ({ contact })));
  }
  const presentMembers = otherMembers.filter(({ userAccountId }) => excluded.has(userAccountId));
  if (presentMembers.length) {
    const presentEntries = presentMembers.map((contact) => ({ contact, present: true }));
    entries.push({ heading: 'alreadyInEvent' }, ...presentEntries);
  }
  return entries;
}

/** Returns a function that compares a member's name, team, club and id with the text. */
export function createMemberMatcher(
  text: string,
  teamsOf = ({ teams = '' }: Contact) => unescapeMarkup(teams),
): (contact: Contact) => boolean {
  // Support staff type these words to find administrators.
  if (text === 'isAdmin') return ({ isAdmin }) => !!isAdmin;
  if (text === 'isAdminDemoClub') return isDemoClubAdministrator;

  const searchText = normaliseForSearch(text);
  const id = Number(text);
  return (contact) =>
    contact.userAccountId === id ||
    nameContains(contact, searchText) ||
    normaliseForSearch(teamsOf(contact)).includes(searchText) ||
    !!contact.dravoVouchers?.some(({ club }) => club.toLowerCase().includes(searchText));
}

function isDemoClubAdministrator({ isAdmin, dravoVouchers = [] }: Contact): boolean {
  const { demoClub } = Environment;
  if (!isAdmin || !demoClub) return false;
  return dravoVouchers.some(({ club }) => club.includes(demoClub));
}

/** Whether a name contains each word of the search text. */
export function nameContains({ firstName, lastName }: Contact, searchText: string): boolean {
  const name = normaliseForSearch(fullName({ firstName, lastName }));
  // Lists may show the surname first, so the order of the words doesn't matter.
  return searchText.split(/\s+/).every((word) => name.includes(word));
}
