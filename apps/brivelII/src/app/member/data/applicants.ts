import { normaliseForSearch } from '@app/shared/data/search-text';
import {
  ageGroupOf,
  dependantIdsOf,
  fullName,
  guardianIdsOf,
  isDeclined,
  isDeletedMember,
  isLive,
  isWaiting,
  normalisedBirthday,
  relativeIds,
} from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';

export interface Applicant {
  contact: Contact;
  /** The names of the groups that the applicant wants to join, without those of their children. */
  groups: string[];
}

/**
 * Separates the applicants whom the club has declined from the others, with the latest first. `sections` are the club's
 * sections that they want to join.
 */
export function groupApplicants(
  waiting: readonly Contact[],
  labels: ReadonlyMap<number, ContactLabel>,
): { open: Applicant[]; declined: Applicant[]; sections: ContactLabel[] } {
  const people = waiting.filter((contact) => !isDeletedMember(contact));
  const applicants = people
    .map((contact) => ({ contact, groups: ownGroupsOfApplicant(contact, labels).map(({ name }) => name) }))
    .sort(compareLatestFirst);
  const sections = people
    .flatMap((contact) => groupsOfApplicant(contact, labels))
    .flatMap((group) => labels.get(group.parentSectionContactLabelId ?? 0) ?? []);
  return {
    open: applicants.filter(({ contact }) => !isDeclined(contact)),
    declined: applicants.filter(({ contact }) => isDeclined(contact)),
    sections: [...new Set(sections)],
  };
}

/** Sorts applicants by the time of their registration. Those without a time come last. */
function compareLatestFirst(applicantA: Applicant, applicantB: Applicant): number {
  const registeredAt = ({ contact }: Applicant) => contact.address.waitingData?.registered ?? -Infinity;
  const timeA = registeredAt(applicantA);
  const timeB = registeredAt(applicantB);
  return timeA === timeB ? 0 : timeB - timeA;
}

/**
 * The names of an applicant's guardians and dependants, and what the family has written to the club. The parents may
 * have written the same about themselves as about the child.
 */
export function describeFamilyOfApplicant(
  applicant: Contact,
  findMember: (userAccountId: number) => Contact | undefined,
): { guardians: string; dependants: string; message: string } {
  const { addressBookId } = applicant;
  const findMembers = (ids: number[]) => ids.flatMap((id) => findMember(id) ?? []);
  const guardians = findMembers(guardianIdsOf(applicant, addressBookId));
  const dependants = findMembers(dependantIdsOf(applicant, addressBookId));
  const listNames = (people: Contact[]) => people.map((person) => fullName(person)).join(', ');
  const ownMessage = applicant.address.waitingData?.message ?? '';
  const guardianMessages = guardians.flatMap(({ firstName, address }) => {
    const message = address?.waitingData?.message;
    return message && message !== ownMessage ? `${firstName}: ${message}` : [];
  });
  return {
    guardians: listNames(guardians),
    dependants: listNames(dependants.filter((person) => !isDeletedMember(person))),
    message: [ownMessage, ...guardianMessages].filter(Boolean).join('\n'),
  };
}

/**
 * The existing member who seems to be the same child as this applicant. Both parents may have registered the child, or
 * a coach may already have added the name. An administrator has to confirm this, so that nobody can claim another
 * family's child.
 */
export function findExistingChild(
  applicant: Contact,
  members: readonly Contact[],
  applicants: readonly Contact[] = [],
): Contact | undefined {
  const { userAccountId, addressBookId } = applicant;
  const birthday = normalisedBirthday(applicant.dob);
  const isChild = ageGroupOf(applicant) === 'under18';
  const hasGuardian = guardianIdsOf(applicant, addressBookId).length > 0;
  if (!birthday || !isChild || !hasGuardian) return undefined;

  const name = normaliseForSearch(fullName(applicant));
  const hasSameName = (person: Contact) =>
    person.userAccountId !== userAccountId &&
    !isDeletedMember(person) &&
    normaliseForSearch(fullName(person)) === name;
  const isSameChild = (person: Contact) => normalisedBirthday(person.dob) === birthday && hasSameName(person);
  // Members without a birthday may also be the child, unless they have children themselves.
  const mayBeSameChild = (person: Contact) =>
    hasUnknownBirthday(person) &&
    !relativeIds(person.dependants, addressBookId).length &&
    hasSameName(person);

  const acceptedMembers = members.filter((member) => !isWaiting(member));
  return (
    acceptedMembers.find(isSameChild) ??
    acceptedMembers.find(mayBeSameChild) ??
    applicants.find((other) => isSameChild(other) && hasRegisteredBefore(other, applicant))
  );
}

/** Whether an applicant seems to be in the club already, or to be waiting twice, in whichever order. */
export function hasOtherEntry(applicant: Contact, members: readonly Contact[]): boolean {
  const others = members.filter((member) => isWaiting(member) && !isDeclined(member));
  return (
    !!findExistingChild(applicant, members, others) ||
    others.some((other) => findExistingChild(other, [], [applicant]))
  );
}

/**
 * The child in the club who has the same name as this applicant, who says that they are an adult. A child could register
 * again in this way, and would lose its parents' protection.
 */
export function findChildWithSameName(applicant: Contact, members: readonly Contact[]): Contact | undefined {
  if (ageGroupOf(applicant) === 'under18') return undefined;

  const name = normaliseForSearch(fullName(applicant));
  return members.find(
    (member) =>
      member.userAccountId !== applicant.userAccountId &&
      !isDeletedMember(member) &&
      ageGroupOf(member) === 'under18' &&
      normaliseForSearch(fullName(member)) === name,
  );
}

export const hasUnknownBirthday = (member: Contact): boolean => ageGroupOf(member) === 'unknown';

function hasRegisteredBefore(person: Contact, otherPerson: Contact): boolean {
  const registeredAt = person.address.waitingData?.registered ?? 0;
  const otherRegisteredAt = otherPerson.address.waitingData?.registered ?? 0;
  if (registeredAt === otherRegisteredAt) return person.userAccountId < otherPerson.userAccountId;
  return registeredAt < otherRegisteredAt;
}

/** The groups that an applicant has asked for, or to which they were added. */
function groupsOfApplicant(
  { address, addressLabels }: Contact,
  labels: ReadonlyMap<number, ContactLabel>,
): ContactLabel[] {
  const requestedGroupId = Number(address.waitingData?.groupToJoin) || 0;
  const currentGroupIds = addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId);
  const groupIds = new Set([requestedGroupId, ...currentGroupIds]);
  return [...groupIds].flatMap((id) => labels.get(id) ?? []);
}

/** The groups that an applicant wants to join themselves. Guardians are also in the groups of their children. */
function ownGroupsOfApplicant(applicant: Contact, labels: ReadonlyMap<number, ContactLabel>): ContactLabel[] {
  const isOnlyForChild = ({ contactLabelId }: ContactLabel) =>
    applicant.addressLabels.some(
      (place) => place.contactLabelId === contactLabelId && place.clubRole.name === 'Guardian',
    );
  return groupsOfApplicant(applicant, labels).filter((group) => !isOnlyForChild(group));
}

/** Whether an applicant wants to join this section or a group below it. */
export function isApplicantInSection(
  sectionId: number,
  { contact }: Applicant,
  labels: ReadonlyMap<number, ContactLabel>,
): boolean {
  return groupsOfApplicant(contact, labels).some((group) => isGroupInSection(group, sectionId, labels));
}

/** Whether a group is the section itself, or somewhere below it. */
function isGroupInSection(
  group: ContactLabel,
  sectionId: number,
  labels: ReadonlyMap<number, ContactLabel>,
): boolean {
  // If two groups are below each other by mistake, this stops at the first one that was already checked.
  const checkedIds = new Set<number>();
  let label: ContactLabel | undefined = group;
  while (label && !checkedIds.has(label.contactLabelId)) {
    if (label.contactLabelId === sectionId) return true;
    checkedIds.add(label.contactLabelId);
    label = labels.get(label.parentContactLabelId);
  }
  return false;
}
