import { isInConversation } from '@common/conversations';
import { fullName, relativeIds } from '@common/members';
import { ChatType, type Conversation, type ConversationUser } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';

/** What the names and pictures of conversations are taken from. */
export interface Surroundings {
  user: CurrentUser;
  support: Contact;
  contact: (userAccountId: number) => Contact | undefined;
  label: (contactLabelId: number) => ContactLabel | undefined;
  event: (eventFixtureId: number) => EventFixture | undefined;
}

type Display = Pick<Conversation, 'title' | 'chatType' | 'image' | 'noImageContact' | 'eventFixture'>;

/** How a conversation is called, of which kind it is and whose picture stands for it. */
export function displayOf(conversation: Conversation, around: Surroundings): Display {
  const { title, image, eventFixtureId = 0 } = conversation;
  const chatType = typeOf(conversation, around.support.userAccountId);
  const { support, user } = around;
  // Support staff see who asks them.
  if (chatType === ChatType.SUPPORT && user.userAccountId !== support.userAccountId) {
    return { chatType, title: support.fullName ?? support.firstName, image, noImageContact: support };
  }
  if (chatType !== ChatType.INDIVIDUAL && chatType !== ChatType.SUPPORT) {
    const [label] = conversation.labels ?? [];
    const eventFixture = eventFixtureId > 0 ? around.event(eventFixtureId) : undefined;
    const name = (label && around.label(label.contactLabelId)?.name) || eventFixture?.title;
    return {
      chatType,
      title: title || name || namesOf(othersIn(conversation, around.user), around),
      image: image || 'groupHTML',
      eventFixture,
    };
  }

  const other = counterpart(conversation, around.user);
  const noImageContact = other && around.contact(other.userAccountId);
  const name = (other && namesOf([other], around)) || title;
  // A parent who reads along has a chat of their own with the same person. What is cut off is the end.
  const child = ownChild(conversation, around.user);
  if (!child || child === other) {
    // The chat has the picture of whom its creator wrote to, so the other one would see their own face.
    const isOwnFace = conversation.creatorId !== user.userAccountId;
    return { chatType, title: name, image: isOwnFace ? '' : image, noImageContact };
  }

  // The child's portrait tells it from those of brothers and sisters.
  const portrait = around.contact(child.userAccountId) ?? noImageContact;
  return { chatType, title: `${child.firstName} · ${name}`, image, noImageContact: portrait };
}

function typeOf(conversation: Conversation, supportId: number): ChatType {
  const { broadcast, eventFixtureId = 0, labels, conversationUsers, conversationType } = conversation;
  if (broadcast) return ChatType.BROADCAST;
  if (conversationUsers.some(({ userAccountId }) => userAccountId === supportId)) return ChatType.SUPPORT;
  if (eventFixtureId > 0) return ChatType.EVENT;
  if (labels?.length) return ChatType.TEAM;
  return conversationType === 'Standard' ? ChatType.INDIVIDUAL : ChatType.GROUP;
}

/** With whom the person talks; a child's parents are talked to, but the chat is about the child. */
function counterpart(conversation: Conversation, user: CurrentUser): ConversationUser | undefined {
  const others = othersIn(conversation, user);
  const child = others.find(({ primaryUser }) => primaryUser);
  const own = new Set(relativeIds(user.dependants, conversation.addressBookId));
  if (child && !own.has(child.userAccountId)) return child;
  return others.find(({ userAccountId }) => !own.has(userAccountId)) ?? others[0];
}

/** The other one in a chat of the person's own. Parents read along in those of their children. */
export function partnerIn(conversation: Conversation, user: CurrentUser): ConversationUser | undefined {
  const other = counterpart(conversation, user);
  const child = ownChild(conversation, user);
  return child && child !== other ? undefined : other;
}

/** What somebody sent to many at once. Nobody else is in it, so what is written there reaches nobody. */
export function isOutbox({ broadcast, labels, conversationUsers }: Conversation): boolean {
  return !!broadcast && !labels?.length && conversationUsers.filter(isInConversation).length === 1;
}

/** A chat of two with a child is read by who answers for it, too. */
export function readersAlong(conversation: Conversation, user: CurrentUser): ConversationUser[] {
  const others = othersIn(conversation, user);
  const isAboutChild = conversation.conversationUsers.some(({ primaryUser }) => primaryUser);
  if (conversation.conversationType !== 'Standard' || !isAboutChild) return [];
  const other = counterpart(conversation, user);
  return others.filter((one) => one !== other && !one.primaryUser);
}

function ownChild(
  { conversationUsers, addressBookId }: Conversation,
  { dependants }: CurrentUser,
): ConversationUser | undefined {
  const own = relativeIds(dependants, addressBookId);
  return conversationUsers.find(
    ({ primaryUser, userAccountId }) => primaryUser && own.includes(userAccountId),
  );
}

function othersIn({ conversationUsers }: Conversation, { userAccountId }: CurrentUser): ConversationUser[] {
  const others = conversationUsers.filter((member) => member.userAccountId !== userAccountId);
  const present = others.filter(isInConversation);
  return present.length ? present : others;
}

/** First names until the address book knows more. */
function namesOf(members: ConversationUser[], { contact }: Surroundings): string {
  if (members.length > 1) return members.map(({ firstName }) => firstName).join(', ');
  return members
    .map(({ userAccountId, firstName }) => {
      const known = contact(userAccountId);
      return known ? fullName(known) : firstName;
    })
    .join();
}
