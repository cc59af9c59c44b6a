import { normaliseForSearch } from '@app/shared/data/search-text';
import {
  ageGroupOf,
  fullName,
  guardianIdsOf,
  isDeletedMember,
  isLive,
  isWaiting,
  normalisedBirthday,
  relativeIds,
} from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';

export interface Applicant {
  contact: Contact;
  /** The names of the groups that the applicant wants to join. */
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
  const live = waiting.filter((contact) => !isDeletedMember(contact));
  const registered = ({ contact }: Applicant) => contact.address.waitingData?.registered ?? -Infinity;
  const all = live
    .map((contact) => ({ contact, groups: groupsOfApplicant(contact, labels).map(({ name }) => name) }))
    .sort((one, other) => (registered(one) === registered(other) ? 0 : registered(other) - registered(one)));
  const isDeclined = ({ contact }: Applicant) => !!contact.address.waitingData?.declinedById;
  const sections = new Map(
    live
      .flatMap((contact) => groupsOfApplicant(contact, labels))
      .flatMap(({ parentSectionContactLabelId: id }) => labels.get(id ?? 0) ?? [])
      .map((section) => [section.contactLabelId, section]),
  );
  return {
    open: all.filter((one) => !isDeclined(one)),
    declined: all.filter(isDeclined),
    sections: [...sections.values()],
  };
}

/**
 * The names of an applicant's guardians, and the message that the family has written to the club. If the child has no
 * message, those of the parents are used.
 */
export function describeFamily(
  { address, addressBookId, guardians }: Contact,
  findMember: (userAccountId: number) => Contact | undefined,
): { guardians: string; message: string } {
  const found = guardianIdsOf({ guardians }, addressBookId).flatMap((id) => findMember(id) ?? []);
  const words = found.flatMap(({ firstName, address: own }) =>
    own?.waitingData?.message ? `${firstName}: ${own.waitingData.message}` : [],
  );
  return {
    guardians: found.map(({ firstName, lastName }) => `${firstName} ${lastName}`).join(', '),
    message: address.waitingData?.message || words.join('\n'),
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
  const { userAccountId, addressBookId, dob } = applicant;
  const isBrought = ageGroupOf(applicant) === 'under18' && guardianIdsOf(applicant, addressBookId).length > 0;
  const birthday = normalisedBirthday(dob);
  if (!birthday || !isBrought) return undefined;

  const name = normaliseForSearch(fullName(applicant));
  const isNamesake = (other: Contact) =>
    other.userAccountId !== userAccountId &&
    !isDeletedMember(other) &&
    normaliseForSearch(fullName(other)) === name;
  const isIt = (other: Contact) => normalisedBirthday(other.dob) === birthday && isNamesake(other);
  const mayBeIt = (other: Contact) =>
    hasUnknownBirthday(other) && !relativeIds(other.dependants, addressBookId).length && isNamesake(other);
  const accepted = members.filter((member) => !isWaiting(member));
  return (
    accepted.find(isIt) ??
    accepted.find(mayBeIt) ??
    applicants.find((other) => isIt(other) && hasRegisteredBefore(other, applicant))
  );
}

export const hasUnknownBirthday = (member: Contact): boolean => ageGroupOf(member) === 'unknown';

function hasRegisteredBefore(one: Contact, other: Contact): boolean {
  const [first, second] = [one, other].map(({ address }) => address.waitingData?.registered ?? 0);
  return first === second ? one.userAccountId < other.userAccountId : (first ?? 0) < (second ?? 0);
}

/** The groups that an applicant has asked for, or to which they were added. */
function groupsOfApplicant(
  { address, addressLabels }: Contact,
  labels: ReadonlyMap<number, ContactLabel>,
): ContactLabel[] {
  const hoped = Number(address.waitingData?.groupToJoin) || 0;
  const placed = addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId);
  return [...new Set([hoped, ...placed])].flatMap((id) => labels.get(id) ?? []);
}

/** Whether an applicant wants to join this section or a group below it. */
export function isApplicantInSection(
  sectionId: number,
  { contact }: Applicant,
  labels: ReadonlyMap<number, ContactLabel>,
): boolean {
  return groupsOfApplicant(contact, labels).some((place) => {
    const climbed = new Set<number>();
    for (
      let label: ContactLabel | undefined = place;
      label && !climbed.has(label.contactLabelId);
      label = labels.get(label.parentContactLabelId)
    ) {
      if (label.contactLabelId === sectionId) return true;
      climbed.add(label.contactLabelId);
    }
    return false;
  });
}
