import { hasWordStartingWith, searchWordsOf } from '@app/shared/data/search-text';
import { fullName, isInCurrentSeason, isLive, labelsById } from '@common/members';
import type { ClubRole, Contact, ContactLabel } from '@common/wire/contacts';

/**
 * Creates a function that finds members by name, or by team and role, such as "otters manager". It only compares the
 * beginnings of words, so that "men" doesn't find "women". `describeRole` returns all words that people may type for a
 * role, in their language.
 */
export function createRoleSearch(labels: readonly ContactLabel[], describeRole: (role: ClubRole) => string) {
  const currentLabels = labels.filter((label) => isLive(label) && isInCurrentSeason(label));
  const currentLabelsById = labelsById(currentLabels);
  const textsByContact = new WeakMap<Contact, string[]>();

  /** The name of a member, and for each of their teams a text with the member, the team and the role. */
  const createSearchTexts = (contact: Contact) => {
    const name = fullName(contact);
    const teamTexts = contact.addressLabels.filter(isLive).map(({ contactLabelId, clubRole }) => {
      const team = currentLabelsById.get(contactLabelId);
      return team ? `${name} ${team.name} ${describeRole(clubRole)}` : name;
    });
    const uniqueTexts = [...new Set([name, ...teamTexts])];
    return uniqueTexts.map((text) => searchWordsOf(text).join(' '));
  };

  return (contacts: readonly Contact[], searchWords: readonly string[]) =>
    contacts.filter((contact) => {
      const texts = textsByContact.get(contact) ?? createSearchTexts(contact);
      textsByContact.set(contact, texts);
      return (
        searchWords.length > 0 &&
        texts.some((text) => searchWords.every((word) => hasWordStartingWith(text, word)))
      );
    });
}
