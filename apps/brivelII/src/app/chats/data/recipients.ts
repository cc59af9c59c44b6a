import { isDeletedMember, isLive, isWaiting, labelsById } from '@common/members';
import { isInConversation } from '@common/conversations';
import type { Conversation, ConversationUser } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';

export interface PersonRecipient {
  userAccountId: number;
  firstName: string;
  lastName: string;
  contact: Contact;
}
export type ChatRecipient = Conversation & { sendTo: ConversationUser[] };

/** Who gets something: a person, all members of a team, group or section, or a chat. */
export type Recipient = PersonRecipient | ContactLabel | ChatRecipient;

export const isChat = (recipient: Recipient): recipient is ChatRecipient => 'conversationId' in recipient;
export const isLabel = (recipient: Recipient): recipient is ContactLabel =>
  'contactLabelId' in recipient && !isChat(recipient);
export const isPerson = (recipient: Recipient): recipient is PersonRecipient =>
  !isChat(recipient) && !isLabel(recipient);

export function personRecipient(contact: Contact): PersonRecipient {
  const { userAccountId, firstName, lastName } = contact;
  return { userAccountId, firstName, lastName, contact };
}

/** A chat with those whom a message there reaches. */
export function chatRecipient(conversation: Conversation, userAccountId: number): ChatRecipient {
  const sendTo = conversation.conversationUsers.filter(
    (user) => user.userAccountId !== userAccountId && isInConversation(user),
  );
  return { ...conversation, sendTo };
}

/** One and the same whatever else is known of it. */
export function keyOfRecipient(recipient: Recipient): string {
  if (isChat(recipient)) return `chat ${recipient.conversationId}`;
  return isLabel(recipient) ? `label ${recipient.contactLabelId}` : `person ${recipient.userAccountId}`;
}

/** The members of the chosen teams and groups; a section stands for all of its teams. */
export function membersReached(
  members: readonly Contact[],
  chosen: readonly ContactLabel[],
  labels: readonly ContactLabel[],
): Contact[] {
  const wanted = new Set(chosen.map(({ contactLabelId }) => contactLabelId));
  const byId = labelsById(labels);
  const isMeant = (contactLabelId: number) =>
    wanted.has(contactLabelId) || wanted.has(byId.get(contactLabelId)?.parentSectionContactLabelId ?? 0);
  return members.filter(
    (member) =>
      !isDeletedMember(member) &&
      !isWaiting(member) &&
      member.addressLabels.some((place) => isLive(place) && isMeant(place.contactLabelId)),
  );
}
