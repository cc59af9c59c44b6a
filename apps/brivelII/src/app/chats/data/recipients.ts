import { isInConversation } from '@common/conversations';
import { fullName, isDeletedMember, isLive, isWaiting, labelsById } from '@common/members';
import type { Conversation, ConversationUser } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { NEW_CONVERSATION_ID } from './chat-list';

export interface PersonRecipient {
  userAccountId: number;
  firstName: string;
  lastName: string;
  contact: Contact;
  isCaptain: boolean;
  position: string;
  shirtNumber: string;
  /** The search term, if the person selected all results of a search at once. */
  searchQuery: string;
  fromSearch: boolean;
}
export type ChatRecipient = Conversation & { sendTo: ConversationUser[] };

/** Somebody who gets a message: a person, all members of a team, group or section, or a chat. */
export type Recipient = PersonRecipient | ContactLabel | ChatRecipient;

export const isChat = (recipient: Recipient): recipient is ChatRecipient => 'conversationId' in recipient;
export const isTeamOrGroup = (recipient: Recipient): recipient is ContactLabel =>
  'contactLabelId' in recipient && !isChat(recipient);
export const isPerson = (recipient: Recipient): recipient is PersonRecipient =>
  !isChat(recipient) && !isTeamOrGroup(recipient);

/** The chats among the recipients, except one that is still being created on the server. */
export const existingChats = (recipients: readonly Recipient[]): ChatRecipient[] =>
  recipients.filter(isChat).filter(({ conversationId }) => conversationId !== NEW_CONVERSATION_ID);

export function personRecipient(contact: Contact, searchQuery = ''): PersonRecipient {
  const { userAccountId, firstName, lastName, address } = contact;
  const { position = '', shirtNo = '' } = address.position ?? {};
  return {
    userAccountId,
    firstName,
    lastName,
    contact,
    isCaptain: hasRole(contact, 'Captain'),
    position,
    shirtNumber: shirtNo,
    searchQuery,
    fromSearch: !!searchQuery,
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
  PAYMENT_FILTERS.some((paymentFilter) => paymentFilter === name);

export function hasRole({ voucherAdministrator, addressLabels }: Contact, role: MemberRole): boolean {
  if (role === 'Admin') return !!voucherAdministrator;

  const clubRoles = addressLabels.filter(isLive).map(({ clubRole }) => clubRole);
  if (role === 'Manager') return clubRoles.some(({ isManager }) => isManager);
  return clubRoles.some(({ name }) => name === 'Captain');
}

/** The search term that found all of the recipients, or an empty string. */
export function commonSearchQuery(recipients: readonly Recipient[]): string {
  const searchQueries = recipients.map((recipient) => (isPerson(recipient) ? recipient.searchQuery : ''));
  const [firstQuery = ''] = searchQueries;
  return searchQueries.every((searchQuery) => searchQuery === firstQuery) ? firstQuery : '';
}

/** A chat as a recipient, with the members who would get the message. */
export function chatRecipient(conversation: Conversation, ownUserAccountId: number): ChatRecipient {
  const sendTo = conversation.conversationUsers.filter(
    (user) => user.userAccountId !== ownUserAccountId && isInConversation(user),
  );
  return { ...conversation, sendTo };
}

export function recipientKey(recipient: Recipient): string {
  if (isChat(recipient)) return `chat ${recipient.conversationId}`;
  if (isTeamOrGroup(recipient)) return `label ${recipient.contactLabelId}`;
  return `person ${recipient.userAccountId}`;
}

export function recipientName(recipient: Recipient): string {
  if (isChat(recipient)) return recipient.title;
  if (isTeamOrGroup(recipient)) return recipient.name;
  return fullName(recipient);
}

export function removeRecipient(recipients: readonly Recipient[], removedRecipient: Recipient): Recipient[] {
  const removedKey = recipientKey(removedRecipient);
  return recipients.filter((recipient) => recipientKey(recipient) !== removedKey);
}

/** All members of the chosen teams and groups. A section includes all of its teams. */
export function findMembersOfTeams(
  members: readonly Contact[],
  chosenTeams: readonly ContactLabel[],
  allTeams: readonly ContactLabel[],
  playersOnly = false,
): Contact[] {
  const chosenIds = new Set(chosenTeams.map(({ contactLabelId }) => contactLabelId));
  const teamsById = labelsById(allTeams);
  const isTeamChosen = (teamId: number) => {
    const sectionId = teamsById.get(teamId)?.parentSectionContactLabelId ?? 0;
    return chosenIds.has(teamId) || chosenIds.has(sectionId);
  };
  return members.filter((member) => {
    if (isDeletedMember(member) || isWaiting(member)) return false;

    const currentTeams = member.addressLabels.filter(isLive);
    const relevantTeams = playersOnly
      ? currentTeams.filter(({ clubRole }) => clubRole.isPlayer)
      : currentTeams;
    return relevantTeams.some(({ contactLabelId }) => isTeamChosen(contactLabelId));
  });
}
