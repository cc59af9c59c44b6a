import { hasWordStartingWith, searchWordsOf } from '@app/shared/data/search-text';
import { isInConversation } from '@common/conversations';
import { fullName, isDeletedMember, isInCurrentSeason, isLive, isWaiting, labelsById } from '@common/members';
import type { Conversation, ConversationUser } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';

export interface PersonRecipient {
  userAccountId: number;
  firstName: string;
  lastName: string;
  contact: Contact;
  isCaptain: boolean;
  position: string;
  shirtNumber: string;
  /** The search term, if the person selected all of its results at once. */
  searchQuery: string;
  fromSearch: boolean;
}
export type ChatRecipient = Conversation & { sendTo: ConversationUser[] };

/** Somebody who gets a message: a person, all members of a team, group or section, or a chat. */
export type Recipient = PersonRecipient | ContactLabel | ChatRecipient;

export const isChat = (recipient: Recipient): recipient is ChatRecipient => 'conversationId' in recipient;
export const isLabel = (recipient: Recipient): recipient is ContactLabel =>
  'contactLabelId' in recipient && !isChat(recipient);
export const isPerson = (recipient: Recipient): recipient is PersonRecipient =>
  !isChat(recipient) && !isLabel(recipient);

export function personRecipient(contact: Contact, searchQuery = ''): PersonRecipient {
  const { userAccountId, firstName, lastName, address } = contact;
  const { position = '', shirtNo: shirtNumber = '' } = address.position ?? {};
  const isCaptain = hasRole(contact, 'Captain');
  const fromSearch = !!searchQuery;
  return {
    userAccountId,
    firstName,
    lastName,
    contact,
    isCaptain,
    position,
    shirtNumber,
    searchQuery,
    fromSearch,
  };
}

export type MemberRole = 'Captain' | 'Manager' | 'Admin';

/** Filters for treasurers: members who owe money, or have no membership or pass. */
export type PaymentFilter = 'Owing' | 'NoMembership' | 'NoPass';

export interface RecipientFilter {
  name: MemberRole | PaymentFilter;
  checked: boolean;
}

export const MEMBER_ROLES: readonly MemberRole[] = ['Captain', 'Manager', 'Admin'];
export const PAYMENT_FILTERS: readonly PaymentFilter[] = ['Owing', 'NoMembership', 'NoPass'];

export const isPaymentFilter = (name: MemberRole | PaymentFilter): name is PaymentFilter =>
  PAYMENT_FILTERS.some((known) => known === name);

export function hasRole({ voucherAdministrator, addressLabels }: Contact, role: MemberRole): boolean {
  if (role === 'Admin') return !!voucherAdministrator;
  return addressLabels.some(
    (place) =>
      isLive(place) && (role === 'Manager' ? place.clubRole.isManager : place.clubRole.name === 'Captain'),
  );
}

/** The search term that found all of the recipients, or an empty string. */
export function commonSearchQuery(recipients: readonly Recipient[]): string {
  const [first] = recipients;
  if (!first || !isPerson(first)) return '';
  const { searchQuery } = first;
  return recipients.every((other) => isPerson(other) && other.searchQuery === searchQuery) ? searchQuery : '';
}

/**
 * Finds members by name, or by team and role together, such as "otters manager". `manager` is this word in the user's
 * language, as clubs have other names for their managers. Only the beginning of a word counts, so that "men" doesn't
 * find "women".
 */
export function createMemberSearch(labels: readonly ContactLabel[], manager: string) {
  const shown = labelsById(labels.filter((label) => isLive(label) && isInCurrentSeason(label)));
  const known = new WeakMap<Contact, string[]>();
  const linesOf = (contact: Contact) => {
    const name = fullName(contact);
    const places = contact.addressLabels.filter(isLive).map(({ contactLabelId, clubRole }) => {
      const label = shown.get(contactLabelId);
      const role = clubRole.isManager ? `${clubRole.name} ${manager}` : clubRole.name;
      return label ? `${name} ${label.name} ${role}` : name;
    });
    const lines = [...new Set([name, ...places])].map((line) => searchWordsOf(line).join(' '));
    known.set(contact, lines);
    return lines;
  };
  return (contacts: readonly Contact[], words: readonly string[]) =>
    contacts.filter((contact) =>
      (known.get(contact) ?? linesOf(contact)).some((line) =>
        words.every((word) => hasWordStartingWith(line, word)),
      ),
    );
}

/** A chat as a recipient, with the members who would get the message. */
export function chatRecipient(conversation: Conversation, userAccountId: number): ChatRecipient {
  const sendTo = conversation.conversationUsers.filter(
    (user) => user.userAccountId !== userAccountId && isInConversation(user),
  );
  return { ...conversation, sendTo };
}

/** A unique key for a recipient. */
export function recipientKey(recipient: Recipient): string {
  if (isChat(recipient)) return `chat ${recipient.conversationId}`;
  return isLabel(recipient) ? `label ${recipient.contactLabelId}` : `person ${recipient.userAccountId}`;
}

export function recipientName(recipient: Recipient): string {
  if (isChat(recipient)) return recipient.title;
  return isLabel(recipient) ? recipient.name : fullName(recipient);
}

export function removeRecipient(recipients: readonly Recipient[], recipient: Recipient): Recipient[] {
  const key = recipientKey(recipient);
  return recipients.filter((other) => recipientKey(other) !== key);
}

/** All members of the chosen teams and groups. A section includes all of its teams. */
export function membersOfLabels(
  members: readonly Contact[],
  chosen: readonly ContactLabel[],
  labels: readonly ContactLabel[],
  playersOnly = false,
): Contact[] {
  const wanted = new Set(chosen.map(({ contactLabelId }) => contactLabelId));
  const byId = labelsById(labels);
  const isMeant = (contactLabelId: number) =>
    wanted.has(contactLabelId) || wanted.has(byId.get(contactLabelId)?.parentSectionContactLabelId ?? 0);
  return members.filter(
    (member) =>
      !isDeletedMember(member) &&
      !isWaiting(member) &&
      member.addressLabels.some(
        (place) =>
          isLive(place) && isMeant(place.contactLabelId) && (!playersOnly || place.clubRole.isPlayer),
      ),
  );
}
