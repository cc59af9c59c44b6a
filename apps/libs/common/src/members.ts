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
export function isDeletedMember({
  deleted,
  address,
}: {
  deleted?: number;
  address?: Pick<ContactAddress, 'deleted'> | null;
}): boolean {
  return (deleted ?? -1) > 1 || (address?.deleted ?? -1) > -1;
}

/** Whether a team, group or section still exists, or whether a member is still on it. */
export function isLive(record: Pick<ContactLabel, 'deletedDate'> | Pick<AddressLabel, 'deletedTimestamp'>) {
  return ('deletedDate' in record ? record.deletedDate : record.deletedTimestamp) === -1;
}

export function isInCurrentSeason({ archiveSeasonId }: Pick<ContactLabel, 'archiveSeasonId'>): boolean {
  return !(archiveSeasonId > 0);
}

/** Whether somebody is in the club's address book. A child may be missing there although its parent is in it. */
export const isInAddressBook = ({ address }: { address?: Pick<ContactAddress, 'addressId'> }): boolean =>
  !!address && address.addressId !== -1;

/** Whether somebody has asked to join the club and hasn't been accepted yet. */
export function isWaiting({ address }: { address?: Pick<ContactAddress, 'waitingData' | 'acceptedById'> }) {
  return !!address?.waitingData && !(address.acceptedById > 0);
}

/** Whether the club has refused somebody as a member. Only the family and the people who manage the members are told. */
export const isDeclined = (contact: Parameters<typeof isWaiting>[0]): boolean =>
  isWaiting(contact) && !!contact.address?.waitingData?.declinedById;

/** Contacts whom the club has entered count as active for a little more than two weeks. */
const NEW_FOR = 1_210_000_000;

/** Whether a member counts as active. `newMembersInactive` is true if the club activates new members itself. */
export function isListedAsActive({ address }: { address?: ContactAddress }, newMembersInactive = false) {
  if (!newMembersInactive || !address || address.inactive === -1) return true;
  const { createdTimestamp, invitationDateTimestamp: invited, inactive } = address;
  // Somebody who was made inactive later isn't new, even if they were invited.
  const beganSo = [createdTimestamp, invited].some((time) => Math.abs(inactive - time) < MINUTE_MS);
  return address.contactAccount && (invited === -1 || beganSo) && Date.now() - inactive < NEW_FOR;
}

type Place = Pick<AddressLabel, 'contactLabelId' | 'deletedTimestamp'> & {
  clubRole?: Pick<ClubRole, 'isManager'>;
};
type Node = Pick<ContactLabel, 'contactLabelId' | 'parentContactLabelId'>;

/** The ids of the teams, groups and sections that a member manages, without those below them. */
export function managerLabelIds(addressLabels: readonly Place[] | undefined): Set<number> {
  const places = addressLabels?.filter((place) => isLive(place) && place.clubRole?.isManager);
  return new Set(places?.map(({ contactLabelId }) => contactLabelId));
}

/** The same for the current season only. Managers of an earlier season have no rights over its members any more. */
export function currentManagerLabelIds(
  addressLabels: readonly Place[],
  labels: ReadonlyMap<number, Pick<ContactLabel, 'archiveSeasonId'>>,
): Set<number> {
  const managed = managerLabelIds(addressLabels);
  return new Set([...managed].filter((id) => isInCurrentSeason(labels.get(id) ?? { archiveSeasonId: 0 })));
}

/**
 * Whether somebody who manages the labels `managed` also manages one of the labels `asked`, directly or because it is below
 * one of theirs.
 */
export function managesAnyLabel(
  managed: ReadonlySet<number>,
  asked: Iterable<number>,
  labels: ReadonlyMap<number, Node>,
): boolean {
  if (!managed.size) return false;
  for (const contactLabelId of asked) {
    const climbed = new Set<number>();
    let label = labels.get(contactLabelId);
    while (label && !climbed.has(label.contactLabelId)) {
      if (managed.has(label.contactLabelId)) return true;
      climbed.add(label.contactLabelId);
      label = labels.get(label.parentContactLabelId);
    }
  }
  return false;
}

/** These labels and everything below them. */
export function withDescendantLabels(
  asked: Iterable<number>,
  labels: ReadonlyMap<number, Node>,
): Set<number> {
  const found = new Set(asked);
  // A label can be listed before the one above it, so repeat this until nothing is added.
  for (let size = -1; size !== found.size;) {
    size = found.size;
    for (const { contactLabelId, parentContactLabelId } of labels.values()) {
      if (found.has(parentContactLabelId)) {
        found.add(contactLabelId);
      }
    }
  }
  return found;
}

type LabelMember = Partial<Pick<Contact, 'voucherAdministrator'>> & { addressLabels?: AddressLabel[] };

/** Whether a member manages one of these labels. Members of a management group also manage social events. */
export function isLabelManager(
  { voucherAdministrator, addressLabels }: LabelMember,
  contactLabelIds: readonly number[],
  labels: ReadonlyMap<number, ContactLabel>,
  eventType?: string,
): boolean {
  if (voucherAdministrator) return true;
  if (!addressLabels?.length) return false;
  const asked = contactLabelIds.filter((id) => {
    const label = labels.get(id);
    return label && isLive(label);
  });
  if (managesAnyLabel(managerLabelIds(addressLabels), asked, labels)) return true;
  return (
    eventType === 'Social' &&
    addressLabels.some((place) => {
      const label = labels.get(place.contactLabelId);
      const active = isLive(place) && (place.clubRole.isPlayer || place.clubRole.isManager);
      return active && label?.displayManagement && isLive(label) && isInCurrentSeason(label);
    })
  );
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
export const hasRefusedToBeNamed = ({
  address,
}: {
  address?: Pick<ContactAddress, 'publicationConsent'> | null;
}): boolean => address?.publicationConsent !== undefined && !address.publicationConsent;

/** Whether a member must not appear in public photos. If they agreed to be published, that counts more. */
export const hasRefusedPhotos = ({
  address,
}: {
  address?: Pick<ContactAddress, 'photoPermission' | 'publicationConsent'> | null;
}): boolean => address?.photoPermission === false && !address.publicationConsent;

/** "Ana Li", or a single name if the other one is missing. */
export const fullName = ({ firstName, lastName }: { firstName?: string; lastName?: string }) =>
  [firstName?.trim(), lastName?.trim()].filter(Boolean).join(' ');

/** The code that people enter to join a team or group: its id in base 29. */
export const joinCode = ({ contactLabelId }: Pick<ContactLabel, 'contactLabelId'>) =>
  contactLabelId.toString(29);

/** The genders as they are stored. Older records begin with a capital letter, and imported lists use other forms. */
export const genders = ['female', 'male', 'other'] as const;

export function parseGender(text = ''): (typeof genders)[number] | '' {
  const said = text.trim().toLowerCase();
  return genders.find((gender) => gender === said || (said.length === 1 && gender.startsWith(said))) ?? '';
}

/** The age in whole years: today, or on the date by which the club decides who is a junior. */
export function ageOf(dob: string | null | undefined, cutOffDate = 0): Age {
  const [, day, month, year] = dob?.match(/^(\d{1,2})\/(\d{1,2})\/(\d{4})$/)?.map(Number) ?? [];
  if (!day || !month || !year) return 'Unknown';

  const on = cutOffDate > 1 ? new Date(cutOffDate) : new Date();
  const birthday = on.getMonth() + 1 > month || (on.getMonth() + 1 === month && on.getDate() >= day);
  const age = on.getFullYear() - year - (birthday ? 0 : 1);
  return age < 0 ? 'Unknown' : age;
}

/** The birthday as it is stored. Some records contain "0/0/0" if it isn't known. */
export const birthdayOrEmpty = (dob: string | null | undefined): string =>
  dob === '0/0/0' ? '' : (dob ?? '');

/** Converts a stored birthday, such as "14/02/1998", to the format of date fields, "1998-02-14". */
export const birthdayToIsoDate = (dob: string | null | undefined) =>
  birthdayOrEmpty(dob).split('/').reverse().join('-');
export const isoDateToBirthday = (day: string) => day.split('-').reverse().join('/');

/** A birthday that can be compared, because "1/2/2015" and "01/02/2015" are both stored. Empty if it isn't known. */
export const normalisedBirthday = (dob: string | null | undefined): string =>
  ageOf(dob) === 'Unknown' ? '' : (dob ?? '').split('/').map(Number).join('/');

/** In lists, filters and age groups, people of unknown age count as adults. */
export function isAdult(age: Age): boolean {
  return age === 'Unknown' || age >= 18;
}

/** Whether somebody is an adult. The server sends this to people who may not see the date of birth. */
export function ageGroupOf({ dob, ageGroup }: Partial<Pick<Contact, 'dob' | 'ageGroup'>>): AgeGroup {
  const age = ageOf(dob);
  if (age === 'Unknown') return ageGroup ?? 'unknown';
  return isAdult(age) ? 'adult' : 'under18';
}

/**
 * Whether a member counts as an adult when it comes to their data and emails. If their age isn't known, they do unless they
 * have a guardian.
 */
export function isAdultMember(
  member: Partial<Pick<Contact, 'dob' | 'ageGroup' | 'guardians' | 'addressBookId'>>,
): boolean {
  const group = ageGroupOf(member);
  if (group === 'unknown') return !guardianIdsOf(member, member.addressBookId ?? 0).length;
  return group === 'adult';
}

/** The ids of a member's guardians or dependants in one club. */
export function relativeIds(relations: Contact['guardians'] | undefined, addressBookId: number): number[] {
  return Object.entries(relations?.[addressBookId] ?? {})
    .filter(([, relation]) => relation && Object.keys(relation).length)
    .map(([userAccountId]) => Number(userAccountId));
}

/**
 * The ids of the people for whom a member is responsible. Other relatives, such as a niece, are also stored as dependants.
 */
export const dependantIdsOf = ({ dependants }: Partial<Pick<Contact, 'dependants'>>, addressBookId: number) =>
  withRights(dependants, addressBookId);

/** The ids of the people who are responsible for a member. An aunt or an emergency contact is also stored as a guardian. */
export const guardianIdsOf = ({ guardians }: Partial<Pick<Contact, 'guardians'>>, addressBookId: number) =>
  withRights(guardians, addressBookId);

const withRights = (relations: Contact['guardians'] | undefined, addressBookId: number) =>
  relativeIds(relations, addressBookId).filter((id) => relations?.[addressBookId]?.[id]?.guardian !== false);

export function labelsById<Label extends Node>(labels: readonly Label[]): Map<number, Label> {
  return new Map(labels.map((label) => [label.contactLabelId, label]));
}

/** Whether a member under 18 has no guardian in the club. */
export function lacksGuardian(
  contact: Partial<Pick<Contact, 'dob' | 'ageGroup' | 'guardians'>>,
  addressBookId: number,
): boolean {
  const links = Object.values(contact.guardians?.[addressBookId] ?? {});
  return ageGroupOf(contact) === 'under18' && !links.some((link) => link?.guardian);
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
  const isSet = (text: string | -1 | undefined): text is string => !!text && Number(text) !== -1;
  return { ...(isSet(number) && { number }), ...(isSet(expiry) && { expiry }) };
}
