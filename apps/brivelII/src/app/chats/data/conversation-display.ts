import { isInConversation } from '@common/conversations';
import { fullName, relativeIds } from '@common/members';
import { ChatType, type Conversation, type ConversationUser } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';

/** The data from which the titles and pictures of conversations are made. */
export interface DisplayContext {
  user: CurrentUser;
  supportContact: Contact;
  findContact: (userAccountId: number) => Contact | undefined;
  findLabel: (contactLabelId: number) => ContactLabel | undefined;
  findEvent: (eventFixtureId: number) => EventFixture | undefined;
}

type ConversationDisplay = Pick<
  Conversation,
  'title' | 'chatType' | 'image' | 'noImageContact' | 'eventFixture'
>;

/** The title, type and picture of a conversation, as the person sees them. */
export function describeConversation(
  conversation: Conversation,
  around: DisplayContext,
): ConversationDisplay {
  const { title, image, eventFixtureId = 0 } = conversation;
  const chatType = chatTypeOf(conversation, around.supportContact.userAccountId);
  const { supportContact, user } = around;
  // People see the support's name. Support staff see the name of the person who asks.
  if (chatType === ChatType.SUPPORT && user.userAccountId !== supportContact.userAccountId) {
    return {
      chatType,
      title: supportContact.fullName ?? supportContact.firstName,
      image,
      noImageContact: supportContact,
    };
  }
  if (chatType !== ChatType.INDIVIDUAL && chatType !== ChatType.SUPPORT) {
    const [label] = conversation.labels ?? [];
    const eventFixture = eventFixtureId > 0 ? around.findEvent(eventFixtureId) : undefined;
    const name = (label && around.findLabel(label.contactLabelId)?.name) || eventFixture?.title;
    return {
      chatType,
      title: title || name || participantNames(otherParticipants(conversation, around.user), around),
      image: image || 'groupHTML',
      eventFixture,
    };
  }

  const other = findOtherPerson(conversation, around.user);
  const noImageContact = other && around.findContact(other.userAccountId);
  const name = (other && participantNames([other], around)) || title;
  // Parents can read their child's chats, and may have their own chat with the same person. So the child's name comes
  // first, where it is never cut off.
  const child = findOwnChild(conversation, around.user);
  if (!child || child === other) {
    // The stored picture shows the person to whom the chat's creator wrote. That person would see their own face.
    const isOwnFace = conversation.creatorId !== user.userAccountId;
    return { chatType, title: name, image: isOwnFace ? '' : image, noImageContact };
  }

  // The child's picture tells this chat from those of their brothers and sisters.
  const portrait = around.findContact(child.userAccountId) ?? noImageContact;
  return { chatType, title: `${child.firstName} · ${name}`, image, noImageContact: portrait };
}

function chatTypeOf(conversation: Conversation, supportId: number): ChatType {
  const { broadcast, eventFixtureId = 0, labels, conversationUsers, conversationType } = conversation;
  if (broadcast) return ChatType.BROADCAST;
  if (conversationUsers.some(({ userAccountId }) => userAccountId === supportId)) return ChatType.SUPPORT;
  if (eventFixtureId > 0) return ChatType.EVENT;
  if (labels?.length) return ChatType.TEAM;
  return conversationType === 'Standard' ? ChatType.INDIVIDUAL : ChatType.GROUP;
}

/** The other person in the chat. If it is about another family's child, this is the child and not a parent. */
function findOtherPerson(conversation: Conversation, user: CurrentUser): ConversationUser | undefined {
  const others = otherParticipants(conversation, user);
  const child = others.find(({ primaryUser }) => primaryUser);
  const own = new Set(relativeIds(user.dependants, conversation.addressBookId));
  if (child && !own.has(child.userAccountId)) return child;
  return others.find(({ userAccountId }) => !own.has(userAccountId)) ?? others[0];
}

/** The other person in the user's own chat. Undefined if the user only reads along because it is their child's chat. */
export function findOwnChatPartner(
  conversation: Conversation,
  user: CurrentUser,
): ConversationUser | undefined {
  const other = findOtherPerson(conversation, user);
  const child = findOwnChild(conversation, user);
  return child && child !== other ? undefined : other;
}

/** Whether this is the sender's copy of a broadcast. It has no other members, so nobody would read an answer there. */
export function isBroadcastOutbox({ broadcast, labels, conversationUsers }: Conversation): boolean {
  return !!broadcast && !labels?.length && conversationUsers.filter(isInConversation).length === 1;
}

/** The guardians who can read a child's chat with the user. */
export function guardiansReadingAlong(conversation: Conversation, user: CurrentUser): ConversationUser[] {
  const others = otherParticipants(conversation, user);
  const isAboutChild = conversation.conversationUsers.some(({ primaryUser }) => primaryUser);
  if (conversation.conversationType !== 'Standard' || !isAboutChild) return [];
  const other = findOtherPerson(conversation, user);
  return others.filter((one) => one !== other && !one.primaryUser);
}

function findOwnChild(
  { conversationUsers, addressBookId }: Conversation,
  { dependants }: CurrentUser,
): ConversationUser | undefined {
  const own = relativeIds(dependants, addressBookId);
  return conversationUsers.find(
    ({ primaryUser, userAccountId }) => primaryUser && own.includes(userAccountId),
  );
}

function otherParticipants(
  { conversationUsers }: Conversation,
  { userAccountId }: CurrentUser,
): ConversationUser[] {
  const others = conversationUsers.filter((member) => member.userAccountId !== userAccountId);
  const present = others.filter(isInConversation);
  return present.length ? present : others;
}

/**
 * The full name of a single member, or the first names of several. Members who aren't in the address book have only a
 * first name.
 */
function participantNames(members: ConversationUser[], { findContact }: DisplayContext): string {
  if (members.length > 1) return members.map(({ firstName }) => firstName).join(', ');
  return members
    .map(({ userAccountId, firstName }) => {
      const known = findContact(userAccountId);
      return known ? fullName(known) : firstName;
    })
    .join();
}
