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
  /** The names of the groups that they want to join. */
  groups: string[];
}

/** Sorts the applicants, with the latest first and those without a date last. */
export function applicantsOf(
  waiting: readonly Contact[],
  labels: ReadonlyMap<number, ContactLabel>,
): { open: Applicant[]; declined: Applicant[]; sections: ContactLabel[] } {
  const live = waiting.filter((contact) => !isDeletedMember(contact));
  const registered = ({ contact }: Applicant) => contact.address.waitingData?.registered ?? -Infinity;
  const all = live
    .map((contact) => ({ contact, groups: placesOf(contact, labels).map(({ name }) => name) }))
    .sort((one, other) => (registered(one) === registered(other) ? 0 : registered(other) - registered(one)));
  const isDeclined = ({ contact }: Applicant) => !!contact.address.waitingData?.declinedById;
  const sections = new Map(
    live
      .flatMap((contact) => placesOf(contact, labels))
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
export function familyOf(
  { address, addressBookId, guardians }: Contact,
  find: (userAccountId: number) => Contact | undefined,
): { guardians: string; message: string } {
  const found = guardianIdsOf({ guardians }, addressBookId).flatMap((id) => find(id) ?? []);
  const words = found.flatMap(({ firstName, address: own }) =>
    own?.waitingData?.message ? `${firstName}: ${own.waitingData.message}` : [],
  );
  return {
    guardians: found.map(({ firstName, lastName }) => `${firstName} ${lastName}`).join(', '),
    message: address.waitingData?.message || words.join('\n'),
  };
}

/**
 * The existing member who seems to be the same child as this applicant. This happens if both parents have registered
 * the child, or if a coach has already added the name. If both entries are still waiting, the first one counts. An
 * administrator has to decide, because nobody may claim another family's child.
 */
export function sameChild(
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
    lacksBirthday(other) && !relativeIds(other.dependants, addressBookId).length && isNamesake(other);
  const accepted = members.filter((member) => !isWaiting(member));
  return (
    accepted.find(isIt) ??
    accepted.find(mayBeIt) ??
    applicants.find((other) => isIt(other) && cameBefore(other, applicant))
  );
}

/** Whether the club doesn't know the member's birthday. */
export const lacksBirthday = (member: Contact): boolean => ageGroupOf(member) === 'unknown';

function cameBefore(one: Contact, other: Contact): boolean {
  const [first, second] = [one, other].map(({ address }) => address.waitingData?.registered ?? 0);
  return first === second ? one.userAccountId < other.userAccountId : (first ?? 0) < (second ?? 0);
}

/** The groups that an applicant has asked for, or to which they were added. */
function placesOf(
  { address, addressLabels }: Contact,
  labels: ReadonlyMap<number, ContactLabel>,
): ContactLabel[] {
  const hoped = Number(address.waitingData?.groupToJoin) || 0;
  const placed = addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId);
  return [...new Set([hoped, ...placed])].flatMap((id) => labels.get(id) ?? []);
}

/** Whether an applicant wants to join this section or a group below it. */
export function isIn(
  section: number,
  { contact }: Applicant,
  labels: ReadonlyMap<number, ContactLabel>,
): boolean {
  return placesOf(contact, labels).some((place) => {
    const climbed = new Set<number>();
    for (
      let label: ContactLabel | undefined = place;
      label && !climbed.has(label.contactLabelId);
      label = labels.get(label.parentContactLabelId)
    ) {
      if (label.contactLabelId === section) return true;
      climbed.add(label.contactLabelId);
    }
    return false;
  });
}
