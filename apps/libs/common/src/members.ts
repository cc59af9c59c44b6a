import { MINUTE_MS } from './time';
import type {
  AddressLabel,
  Age,
  AgeGroup,
  ClubRole,
  Contact,
  ContactAddress,
  ContactLabel,
} from './wire/contacts';

/** Whether a member has left the club or was deleted. */
export function isDeletedMember(member: {
  deleted?: number;
  address?: Pick<ContactAddress, 'deleted'> | null;
}): boolean {
  const isAccountDeleted = (member.deleted ?? -1) > 1;
  const isRecordDeleted = (member.address?.deleted ?? -1) > -1;
  return isAccountDeleted || isRecordDeleted;
}

/** Whether a team, group or section still exists, or whether a member is still on it. */
export function isLive(record: Pick<ContactLabel, 'deletedDate'> | Pick<AddressLabel, 'deletedTimestamp'>) {
  const deletedAt = 'deletedDate' in record ? record.deletedDate : record.deletedTimestamp;
  return deletedAt === -1;
}

export function isInCurrentSeason(label: Pick<ContactLabel, 'archiveSeasonId'>): boolean {
  const isArchived = label.archiveSeasonId > 0;
  return !isArchived;
}

/** Whether somebody is in the club's address book. A child may be missing there although its parent is in it. */
export const isInAddressBook = ({ address }: { address?: Pick<ContactAddress, 'addressId'> }): boolean =>
  !!address && address.addressId !== -1;

/** Whether somebody has asked to join the club and hasn't been accepted yet. */
export function isWaiting(member: {
  address?: Pick<ContactAddress, 'waitingData' | 'acceptedById'>;
}): boolean {
  if (!member.address?.waitingData) return false;
  const isAccepted = member.address.acceptedById > 0;
  return !isAccepted;
}

/** Whether the club has refused somebody as a member. Only the family and the people who manage the members are told. */
export const isDeclined = (contact: Parameters<typeof isWaiting>[0]): boolean =>
  isWaiting(contact) && !!contact.address?.waitingData?.declinedById;

/** Contacts whom the club has entered count as active for a little more than two weeks. */
const NEW_CONTACT_PERIOD_MS = 1_210_000_000;
/** Whether a member counts as active. `newMembersInactive` is true if the club activates new members itself. */
export function isListedAsActive(member: { address?: ContactAddress }, newMembersInactive = false): boolean {
  const { address } = member;
  if (!newMembersInactive || !address || address.inactive === -1) return true;
  return address.contactAccount && isNewContact(address);
}

function isNewContact(address: ContactAddress): boolean {
  const isRecent = Date.now() - address.inactive < NEW_CONTACT_PERIOD_MS;
  const wasNeverInvited = address.invitationDateTimestamp === -1;
  return isRecent && (wasNeverInvited || wasInactiveFromStart(address));
}

/** Whether a member has been inactive since the club entered or invited them, and wasn't made inactive later. */
export function wasInactiveFromStart({
  createdTimestamp,
  invitationDateTimestamp,
  inactive,
}: Pick<ContactAddress, 'createdTimestamp' | 'invitationDateTimestamp' | 'inactive'>): boolean {
  return [createdTimestamp, invitationDateTimestamp].some(
    (startedAt) => Math.abs(inactive - startedAt) < MINUTE_MS,
  );
}

type Place = Pick<AddressLabel, 'contactLabelId' | 'deletedTimestamp'> & {
  clubRole?: Pick<ClubRole, 'isManager'>;
};
type Node = Pick<ContactLabel, 'contactLabelId' | 'parentContactLabelId'>;

/** The ids of the teams, groups and sections that a member manages, without those below them. */
export function managerLabelIds(addressLabels: readonly Place[] | undefined): Set<number> {
  const managed = addressLabels?.filter((place) => isLive(place) && place.clubRole?.isManager);
  return new Set(managed?.map((place) => place.contactLabelId));
}

/**
 * The ids of the teams, groups and sections that a member manages in the current season. Managers of an earlier season
 * have no rights over its members any more.
 */
export function currentManagerLabelIds(
  addressLabels: readonly Place[],
  labels: ReadonlyMap<number, Pick<ContactLabel, 'archiveSeasonId'>>,
): Set<number> {
  const isCurrent = (labelId: number) => {
    const label = labels.get(labelId);
    return !label || isInCurrentSeason(label);
  };
  return new Set([...managerLabelIds(addressLabels)].filter(isCurrent));
}

/**
 * Whether one of the labels in `asked` is managed: `managed` contains the label itself, or one above it. For example,
 * the manager of a section also manages its teams.
 */
export function managesAnyLabel(
  managed: ReadonlySet<number>,
  asked: Iterable<number>,
  labels: ReadonlyMap<number, Node>,
): boolean {
  if (!managed.size) return false;
  for (const labelId of asked) {
    if (isManagedFromAbove(labelId, managed, labels)) return true;
  }
  return false;
}

/** Whether a label or one of those above it is managed. */
function isManagedFromAbove(
  labelId: number,
  managed: ReadonlySet<number>,
  labels: ReadonlyMap<number, Node>,
): boolean {
  const visited = new Set<number>();
  let label = labels.get(labelId);
  while (label && !visited.has(label.contactLabelId)) {
    if (managed.has(label.contactLabelId)) return true;
    visited.add(label.contactLabelId);
    label = labels.get(label.parentContactLabelId);
  }
  return false;
}

/** Returns the given labels, and all labels below them. */
export function withDescendantLabels(
  labelIds: Iterable<number>,
  labels: ReadonlyMap<number, Node>,
): Set<number> {
  const found = new Set(labelIds);
  let previousSize = -1;
  // A label can be listed before the one above it, so repeat this until nothing is added.
  while (previousSize !== found.size) {
    previousSize = found.size;
    for (const label of labels.values()) {
      if (found.has(label.parentContactLabelId)) {
        found.add(label.contactLabelId);
      }
    }
  }
  return found;
}

type LabelMember = Partial<Pick<Contact, 'voucherAdministrator'>> & { addressLabels?: AddressLabel[] };

/** Whether a member manages one of these labels. Members of a management group also manage social events. */
export function isLabelManager(
  member: LabelMember,
  contactLabelIds: readonly number[],
  labels: ReadonlyMap<number, ContactLabel>,
  eventType?: string,
): boolean {
  const { addressLabels } = member;
  if (member.voucherAdministrator) return true;
  if (!addressLabels?.length) return false;

  const liveLabelIds = contactLabelIds.filter((id) => {
    const label = labels.get(id);
    return label && isLive(label);
  });
  if (managesAnyLabel(managerLabelIds(addressLabels), liveLabelIds, labels)) return true;
  return eventType === 'Social' && isInManagementGroup(addressLabels, labels);
}

function isInManagementGroup(
  addressLabels: readonly AddressLabel[],
  labels: ReadonlyMap<number, ContactLabel>,
): boolean {
  return addressLabels.some((place) => {
    const isActive = isLive(place) && (place.clubRole.isPlayer || place.clubRole.isManager);
    const label = labels.get(place.contactLabelId);
    return isActive && label?.displayManagement && isLive(label) && isInCurrentSeason(label);
  });
}

/** The ids of the club's sections of which a member is the treasurer. */
export function treasurerLabelIds(
  addressLabels: readonly AddressLabel[] | undefined,
  labels: ReadonlyMap<number, ContactLabel>,
): Set<number> {
  const places = addressLabels?.filter((place) => {
    // This runs for thousands of members. The name of the role rules out most of them quickly.
    if (!/treasurer/i.test(place.clubRole.name) || !isLive(place)) return false;
    const section = labels.get(place.contactLabelId);
    return !!section?.displayAddressBook && isLive(section) && isInCurrentSeason(section);
  });
  return new Set(places?.map(({ contactLabelId }) => contactLabelId));
}

export const isSectionTreasurer = (
  { addressLabels }: Pick<Contact, 'addressLabels'>,
  labels: ReadonlyMap<number, ContactLabel>,
): boolean => treasurerLabelIds(addressLabels, labels).size > 0;

/** Whether a member refused to be named in public. Members who were never asked haven't refused. */
export function hasRefusedToBeNamed(member: {
  address?: Pick<ContactAddress, 'publicationConsent'> | null;
}): boolean {
  const consent = member.address?.publicationConsent;
  return consent !== undefined && !consent;
}

/** Whether a member must not appear in photos. This counts more than their consent to be published. */
export function hasRefusedPhotos(member: {
  address?: Pick<ContactAddress, 'photoPermission'> | null;
}): boolean {
  return member.address?.photoPermission === false;
}

/** "Ana Li", or a single name if the other one is missing. */
export const fullName = ({ firstName, lastName }: { firstName?: string; lastName?: string }) =>
  [firstName?.trim(), lastName?.trim()].filter(Boolean).join(' ');

/** The code that people enter to join a team or group: its id in base 29. */
export const joinCode = (label: Pick<ContactLabel, 'contactLabelId'>): string =>
  label.contactLabelId.toString(29);

/** The genders as they are stored. Older records begin with a capital letter, and imported lists use other forms. */
export const genders = ['female', 'male', 'other'] as const;

export function parseGender(text = ''): (typeof genders)[number] | '' {
  const word = text.trim().toLowerCase();
  const isInitial = word.length === 1;
  return genders.find((gender) => gender === word || (isInitial && gender.startsWith(word))) ?? '';
}

/** The age in whole years: today, or on the date by which the club decides who is a junior. */
export function ageOf(dob: string | null | undefined, cutOffDate = 0): Age {
  const [, day, month, year] = dob?.match(/^(\d{1,2})\/(\d{1,2})\/(\d{4})$/)?.map(Number) ?? [];
  if (!day || !month || !year) return 'Unknown';

  const date = cutOffDate > 1 ? new Date(cutOffDate) : new Date();
  const currentMonth = date.getMonth() + 1;
  const hadBirthday = currentMonth > month || (currentMonth === month && date.getDate() >= day);
  const yearsSinceBirth = date.getFullYear() - year;
  const age = hadBirthday ? yearsSinceBirth : yearsSinceBirth - 1;
  return age < 0 ? 'Unknown' : age;
}

/** Whether somebody is under 13. The guardians of such a child decide alone whether and how it can sign in. */
export function isYoungChild(dob: string | null | undefined): boolean {
  const age = ageOf(dob);
  return age !== 'Unknown' && age < 13;
}

/** The birthday as it is stored. Some records contain "0/0/0" if it isn't known. */
export const birthdayOrEmpty = (dob: string | null | undefined): string =>
  dob === '0/0/0' ? '' : (dob ?? '');

/** Converts a stored birthday, such as "14/02/1998", to the format of date fields, "1998-02-14". */
export const birthdayToIsoDate = (dob: string | null | undefined) =>
  birthdayOrEmpty(dob).split('/').reverse().join('-');
export const isoDateToBirthday = (day: string) => day.split('-').reverse().join('/');

/** A birthday that can be compared, because "1/2/2015" and "01/02/2015" are both stored. Empty if it isn't known. */
export function normalisedBirthday(dob: string | null | undefined): string {
  if (ageOf(dob) === 'Unknown') return '';
  const dayMonthYear = (dob ?? '').split('/').map(Number);
  return dayMonthYear.join('/');
}

/** In lists, filters and age groups, people of unknown age count as adults. */
export function isAdult(age: Age): boolean {
  return age === 'Unknown' || age >= 18;
}

/** Whether somebody is an adult. The server sends this to people who may not see the date of birth. */
export function ageGroupOf(member: Partial<Pick<Contact, 'dob' | 'ageGroup'>>): AgeGroup {
  const age = ageOf(member.dob);
  if (age === 'Unknown') return member.ageGroup ?? 'unknown';
  return isAdult(age) ? 'adult' : 'under18';
}

/**
 * Whether a member counts as an adult when it comes to their data and emails. Somebody of unknown age does, unless they
 * have a guardian.
 */
export function isAdultMember(
  member: Partial<Pick<Contact, 'dob' | 'ageGroup' | 'guardians' | 'addressBookId'>>,
): boolean {
  const ageGroup = ageGroupOf(member);
  if (ageGroup !== 'unknown') return ageGroup === 'adult';

  const guardianIds = guardianIdsOf(member, member.addressBookId ?? 0);
  return guardianIds.length === 0;
}

/** The ids of a member's guardians or dependants in one club. */
export function relativeIds(relations: Contact['guardians'] | undefined, addressBookId: number): number[] {
  const relationsInClub = Object.entries(relations?.[addressBookId] ?? {});
  const existing = relationsInClub.filter(([, relation]) => relation && Object.keys(relation).length > 0);
  return existing.map(([userAccountId]) => Number(userAccountId));
}

/**
 * The ids of the people for whom a member is responsible. Other relatives, such as a niece, are also stored as dependants.
 */
export const dependantIdsOf = (member: Partial<Pick<Contact, 'dependants'>>, addressBookId: number) =>
  responsibleRelativeIds(member.dependants, addressBookId);

type Parent = Pick<Contact, 'userAccountId'> & Partial<Pick<Contact, 'dependants'>>;

/** Whether two members are a parent and a child, or have a child in common. Also true for the same person. */
export function areFamily(one: Parent, other: Parent, addressBookId: number): boolean {
  const withChildren = (member: Parent) => [member.userAccountId, ...dependantIdsOf(member, addressBookId)];
  const idsOfOther = withChildren(other);
  return withChildren(one).some((id) => idsOfOther.includes(id));
}

/** The ids of the people who are responsible for a member. An aunt or an emergency contact is also stored as a guardian. */
export const guardianIdsOf = (member: Partial<Pick<Contact, 'guardians'>>, addressBookId: number) =>
  responsibleRelativeIds(member.guardians, addressBookId);

/** Leaves out relatives without the rights and duties of a guardian. */
function responsibleRelativeIds(
  relations: Contact['guardians'] | undefined,
  addressBookId: number,
): number[] {
  const isGuardianship = (id: number) => relations?.[addressBookId]?.[id]?.guardian !== false;
  return relativeIds(relations, addressBookId).filter(isGuardianship);
}

export function labelsById<Label extends Node>(labels: readonly Label[]): Map<number, Label> {
  return new Map(labels.map((label) => [label.contactLabelId, label]));
}

/** Whether a member under 18 has no guardian in the club. */
export function lacksGuardian(
  contact: Partial<Pick<Contact, 'dob' | 'ageGroup' | 'guardians'>>,
  addressBookId: number,
): boolean {
  const relations = Object.values(contact.guardians?.[addressBookId] ?? {});
  const hasGuardian = relations.some((relation) => relation?.guardian);
  return ageGroupOf(contact) === 'under18' && !hasGuardian;
}

/** A member's shirt number and position. Older apps store them as JSON. */
export function parsePosition(position: unknown): { shirtNo?: string; position?: string } | undefined {
  if (position && typeof position === 'object') return position;
  if (typeof position !== 'string' || !position.includes('{')) return undefined;
  try {
    return (JSON.parse(position) as object | null) ?? undefined;
  } catch {
    return undefined;
  }
}

/** A member's membership number and its expiry date, if the club has entered them. */
export function clubMembershipOf(address: Pick<ContactAddress, 'clubData'> | null | undefined): {
  number?: string;
  expiry?: string;
} {
  const { number, expiry } = address?.clubData?.clubMembership ?? {};
  const membership: { number?: string; expiry?: string } = {};
  if (isMembershipValue(number)) {
    membership.number = number;
  }
  if (isMembershipValue(expiry)) {
    membership.expiry = expiry;
  }
  return membership;
}

const isMembershipValue = (value: string | -1 | undefined): value is string =>
  !!value && Number(value) !== -1;

/** Whether the member gets no emails from the club. */
export const hasStoppedEmails = ({ address }: Pick<Contact, 'address'>) =>
  (address.stopBrivelMailTimestamp ?? -1) > 0;
