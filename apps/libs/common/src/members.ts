import type {
  AddressLabel,
  Age,
  AgeGroup,
  ClubRole,
  Contact,
  ContactAddress,
  ContactLabel,
} from './wire/contacts';

/** Whether a member left, was deleted, or the club's record of them was. */
export function isDeletedMember({
  deleted,
  address,
}: {
  deleted?: number;
  address?: Pick<ContactAddress, 'deleted'> | null;
}): boolean {
  return (deleted ?? -1) > 1 || (address?.deleted ?? -1) > -1;
}

/** Whether a team, group or section still stands, or a member's place on one. */
export function isLive(record: Pick<ContactLabel, 'deletedDate'> | Pick<AddressLabel, 'deletedTimestamp'>) {
  return ('deletedDate' in record ? record.deletedDate : record.deletedTimestamp) === -1;
}

/** Whether a label belongs to the current season. */
export function isInCurrentSeason({ archiveSeasonId }: Pick<ContactLabel, 'archiveSeasonId'>): boolean {
  return !(archiveSeasonId > 0);
}

/** False for who isn't in the club's address book, such as a child of whom only its parent was there. */
export const isInAddressBook = ({ address }: { address?: Pick<ContactAddress, 'addressId'> }): boolean =>
  !!address && address.addressId !== -1;

/** Whether a member waits to be let into the club. */
export function isWaiting({ address }: { address?: Pick<ContactAddress, 'waitingData' | 'acceptedById'> }) {
  return !!address?.waitingData && !(address.acceptedById > 0);
}

/** Whether the club said no. Only the family and who keeps the members are told. */
export const isDeclined = (contact: Parameters<typeof isWaiting>[0]): boolean =>
  isWaiting(contact) && !!contact.address?.waitingData?.declinedById;

/** A contact that the club entered still counts as active for two weeks and a little. */
const NEW_FOR = 1_210_000_000;
const MINUTE = 60_000;

/** Whether a club that activates its new members itself lists this one. */
export function countsAsActive({ address }: { address?: ContactAddress }, newMembersInactive = false) {
  if (!newMembersInactive || !address || address.inactive === -1) return true;
  const { createdTimestamp, invitationDateTimestamp: invited, inactive } = address;
  // Who is made inactive later, although they are invited, isn't new.
  const beganSo = [createdTimestamp, invited].some((time) => Math.abs(inactive - time) < MINUTE);
  return address.contactAccount && (invited === -1 || beganSo) && Date.now() - inactive < NEW_FOR;
}

type Place = Pick<AddressLabel, 'contactLabelId' | 'deletedTimestamp'> & {
  clubRole?: Pick<ClubRole, 'isManager'>;
};
type Node = Pick<ContactLabel, 'contactLabelId' | 'parentContactLabelId'>;

/** The labels on which a member is a manager, without those below them. */
export function managerLabelIds(addressLabels: readonly Place[] | undefined): Set<number> {
  const places = addressLabels?.filter((place) => isLive(place) && place.clubRole?.isManager);
  return new Set(places?.map(({ contactLabelId }) => contactLabelId));
}

/** The same without what they looked after in a season that is archived: over people that gives no right any more. */
export function currentManagerLabelIds(
  addressLabels: readonly Place[],
  labels: ReadonlyMap<number, Pick<ContactLabel, 'archiveSeasonId'>>,
): Set<number> {
  const managed = managerLabelIds(addressLabels);
  return new Set([...managed].filter((id) => isInCurrentSeason(labels.get(id) ?? { archiveSeasonId: 0 })));
}

/** Whether a manager of `managed` manages one of the asked labels, directly or from above. */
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

/** These labels with all that stand below them. */
export function withDescendantLabels(
  asked: Iterable<number>,
  labels: ReadonlyMap<number, Node>,
): Set<number> {
  const found = new Set(asked);
  // A label stands after those above it only by chance.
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

/** Whether a member manages one of these live labels. Who is on a management group manages socials, too. */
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

/** The sections of the club of which a member keeps the books. */
export function treasurerLabelIds(
  addressLabels: readonly AddressLabel[] | undefined,
  labels: ReadonlyMap<number, ContactLabel>,
): Set<number> {
  const places = addressLabels?.filter((place) => {
    // Asked of thousands of members, of whom the name of the role tells most apart.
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

/** Whether a member said no to being named in public; who was never asked hasn't. */
export const hasRefusedToBeNamed = ({
  address,
}: {
  address?: Pick<ContactAddress, 'publicationConsent'> | null;
}): boolean => address?.publicationConsent !== undefined && !address.publicationConsent;

/** Whether a member isn't to be seen in public. Who agreed to be published may be, whatever they said of photos. */
export const hasRefusedPhotos = ({
  address,
}: {
  address?: Pick<ContactAddress, 'photoPermission' | 'publicationConsent'> | null;
}): boolean => address?.photoPermission === false && !address.publicationConsent;

/** "Ana Li", also of somebody who gave only one name. */
export const fullName = ({ firstName, lastName }: { firstName?: string; lastName?: string }) =>
  [firstName?.trim(), lastName?.trim()].filter(Boolean).join(' ');

/** What people type to join a team or group: its id in base 29. */
export const joinCode = ({ contactLabelId }: Pick<ContactLabel, 'contactLabelId'>) =>
  contactLabelId.toString(29);

/** How a gender is kept. Older records begin with a capital, and lists from elsewhere say it as they like. */
export const genders = ['female', 'male', 'other'] as const;

export function parseGender(text = ''): (typeof genders)[number] | '' {
  const said = text.trim().toLowerCase();
  return genders.find((gender) => gender === said || (said.length === 1 && gender.startsWith(said))) ?? '';
}

/** In whole years, today or on the club's day that decides who is a junior. */
export function ageOf(dob: string | null | undefined, cutOffDate = 0): Age {
  const [, day, month, year] = dob?.match(/^(\d{1,2})\/(\d{1,2})\/(\d{4})$/)?.map(Number) ?? [];
  if (!day || !month || !year) return 'Unknown';

  const on = cutOffDate > 1 ? new Date(cutOffDate) : new Date();
  const birthday = on.getMonth() + 1 > month || (on.getMonth() + 1 === month && on.getDate() >= day);
  const age = on.getFullYear() - year - (birthday ? 0 : 1);
  return age < 0 ? 'Unknown' : age;
}

/** As it stands in the record, where some say "0/0/0" for none. */
export const birthdayOrEmpty = (dob: string | null | undefined): string =>
  dob === '0/0/0' ? '' : (dob ?? '');

/** Turns a birthday as it is kept, "14/02/1998", into the day that a date field holds, "1998-02-14". */
export const birthdayToIsoDate = (dob: string | null | undefined) =>
  birthdayOrEmpty(dob).split('/').reverse().join('-');
export const isoDateToBirthday = (day: string) => day.split('-').reverse().join('/');

/** For comparing, since some write "1/2/2015" and others "01/02/2015"; empty when it isn't known. */
export const normalisedBirthday = (dob: string | null | undefined): string =>
  ageOf(dob) === 'Unknown' ? '' : (dob ?? '').split('/').map(Number).join('/');

/** In lists, filters and groups by age, who has no known age is an adult. */
export function isAdult(age: Age): boolean {
  return age === 'Unknown' || age >= 18;
}

/** Of somebody whose date of birth only some may know; all others are sent this in its place. */
export function ageGroupOf({ dob, ageGroup }: Partial<Pick<Contact, 'dob' | 'ageGroup'>>): AgeGroup {
  const age = ageOf(dob);
  if (age === 'Unknown') return ageGroup ?? 'unknown';
  return isAdult(age) ? 'adult' : 'under18';
}

/** For a member's data and mail, who has no known age is one only without guardians. */
export function isAdultMember(
  member: Partial<Pick<Contact, 'dob' | 'ageGroup' | 'guardians' | 'addressBookId'>>,
): boolean {
  const group = ageGroupOf(member);
  if (group === 'unknown') return !guardianIdsOf(member, member.addressBookId ?? 0).length;
  return group === 'adult';
}

/** The members of one club to whom a member is bound as a guardian or dependant. */
export function relativeIds(relations: Contact['guardians'] | undefined, addressBookId: number): number[] {
  return Object.entries(relations?.[addressBookId] ?? {})
    .filter(([, relation]) => relation && Object.keys(relation).length)
    .map(([userAccountId]) => Number(userAccountId));
}

/** Those for whom a member answers. Whose aunt they are stands among their dependants, too. */
export const dependantIdsOf = ({ dependants }: Partial<Pick<Contact, 'dependants'>>, addressBookId: number) =>
  withRights(dependants, addressBookId);

/** Who answers for a member. Aunts, and whom an adult wants to be called, stand among their guardians, too. */
export const guardianIdsOf = ({ guardians }: Partial<Pick<Contact, 'guardians'>>, addressBookId: number) =>
  withRights(guardians, addressBookId);

const withRights = (relations: Contact['guardians'] | undefined, addressBookId: number) =>
  relativeIds(relations, addressBookId).filter((id) => relations?.[addressBookId]?.[id]?.guardian !== false);

/** A club's labels by their id. */
export function labelsById<Label extends Node>(labels: readonly Label[]): Map<number, Label> {
  return new Map(labels.map((label) => [label.contactLabelId, label]));
}

/** Whether a member under 18 has nobody in that club who answers for them. */
export function lacksGuardian(
  contact: Partial<Pick<Contact, 'dob' | 'ageGroup' | 'guardians'>>,
  addressBookId: number,
): boolean {
  const links = Object.values(contact.guardians?.[addressBookId] ?? {});
  return ageGroupOf(contact) === 'under18' && !links.some((link) => link?.guardian);
}

/** A member's number and place on the field, also from the text in which older apps keep them. */
export function parsePosition(position: unknown): { shirtNo?: string; position?: string } | undefined {
  if (position && typeof position === 'object') return position;
  if (typeof position !== 'string' || !position.includes('{')) return undefined;
  try {
    return (JSON.parse(position) as object | null) ?? undefined;
  } catch {
    return undefined;
  }
}

/** A member's number in the club, and until when it holds, where they have them. */
export function clubMembershipOf(address: Pick<ContactAddress, 'clubData'> | null | undefined): {
  number?: string;
  expiry?: string;
} {
  const { number, expiry } = address?.clubData?.clubMembership ?? {};
  const isSet = (text: string | -1 | undefined): text is string => !!text && Number(text) !== -1;
  return { ...(isSet(number) && { number }), ...(isSet(expiry) && { expiry }) };
}
