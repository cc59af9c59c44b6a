import { isInConversation } from '@common/conversations';
import { fullName, relativeIds } from '@common/members';
import { ChatType, type Conversation, type ConversationUser } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';

/** The data that is needed to show the titles and pictures of conversations. */
export interface DisplayContext {
  /** The signed-in person. */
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

/** Stands in place of the picture if a chat has none. The app then draws a picture for this kind of chat. */
const DRAWN_PICTURE = 'groupHTML';

/** The title, type and picture of a conversation, as the signed-in person sees them. */
export function describeConversation(
  conversation: Conversation,
  context: DisplayContext,
): ConversationDisplay {
  const { supportContact, user } = context;
  const chatType = chatTypeOf(conversation, supportContact.userAccountId);
  const isSupportUser = user.userAccountId === supportContact.userAccountId;
  // People see the support's name. The support itself sees the name of the person who asks.
  if (chatType === ChatType.SUPPORT && !isSupportUser) {
    const title = supportContact.fullName ?? supportContact.firstName;
    return { chatType, title, image: conversation.image, noImageContact: supportContact };
  }

  const isWithOnePerson = chatType === ChatType.INDIVIDUAL || chatType === ChatType.SUPPORT;
  const display = isWithOnePerson
    ? describeIndividualChat(conversation, context)
    : describeGroupChat(conversation, context);
  return { chatType, ...display };
}

function describeGroupChat(conversation: Conversation, context: DisplayContext): ConversationDisplay {
  const { title, image, eventFixtureId = 0, labels } = conversation;
  const [team] = labels ?? [];
  const teamName = team && context.findLabel(team.contactLabelId)?.name;
  const eventFixture = eventFixtureId > 0 ? context.findEvent(eventFixtureId) : undefined;
  return {
    title:
      title ||
      teamName ||
      eventFixture?.title ||
      participantNames(otherParticipants(conversation, context.user), context),
    image: image || DRAWN_PICTURE,
    eventFixture,
  };
}

function describeIndividualChat(conversation: Conversation, context: DisplayContext): ConversationDisplay {
  const { title, image, creatorId } = conversation;
  const { user } = context;
  const otherPerson = findOtherPerson(conversation, user);
  const otherContact = otherPerson && context.findContact(otherPerson.userAccountId);
  const otherName = (otherPerson && participantNames([otherPerson], context)) || title;

  const child = findOwnChild(conversation, user);
  const isChatOfChild = child && child !== otherPerson;
  if (isChatOfChild) {
    // Puts the child's name first, where it is never cut off. The parent may have other chats with the same person:
    // their own, and those of their other children.
    const childContact = context.findContact(child.userAccountId);
    return {
      title: `${child.firstName} · ${otherName}`,
      image,
      noImageContact: childContact ?? otherContact,
    };
  }

  // The stored picture shows the person to whom the chat's creator wrote. That person sees the creator's portrait
  // instead of their own.
  const showsOwnFace = creatorId !== user.userAccountId;
  return { title: otherName, image: showsOwnFace ? '' : image, noImageContact: otherContact };
}

function chatTypeOf(conversation: Conversation, supportId: number): ChatType {
  const { broadcast, eventFixtureId = 0, labels, conversationUsers, conversationType } = conversation;
  if (broadcast) return ChatType.BROADCAST;
  if (conversationUsers.some(({ userAccountId }) => userAccountId === supportId)) return ChatType.SUPPORT;
  if (eventFixtureId > 0) return ChatType.EVENT;
  if (labels?.length) return ChatType.TEAM;
  return conversationType === 'Standard' ? ChatType.INDIVIDUAL : ChatType.GROUP;
}

/**
 * Finds the other person in a chat between two people, even if they have left it. In a child's chat, the child's parents
 * also take part. If the child is from another family, the result is the child, and not a parent.
 */
export function findOtherPerson(conversation: Conversation, user: CurrentUser): ConversationUser | undefined {
  // The two people come first. The parents come after them, and no longer count when they have left.
  const others = conversation.conversationUsers.filter((participant, index) => {
    const isOther = participant.userAccountId !== user.userAccountId;
    const isOneOfTwo = index < 2;
    return isOther && (isOneOfTwo || isInConversation(participant));
  });
  const dependantIds = relativeIds(user.dependants, conversation.addressBookId);
  const isOwnChild = ({ userAccountId }: ConversationUser) => dependantIds.includes(userAccountId);
  const childInChat = others.find(({ primaryUser }) => primaryUser);
  const isChildOfOtherFamily = childInChat && !isOwnChild(childInChat);
  if (isChildOfOtherFamily) return childInChat;
  return others.find((participant) => !isOwnChild(participant)) ?? others[0];
}

/**
 * The other person, if this is the user's own chat. Undefined if it is the chat of the user's child, where the user
 * only reads along.
 */
export function findOwnChatPartner(
  conversation: Conversation,
  user: CurrentUser,
): ConversationUser | undefined {
  const otherPerson = findOtherPerson(conversation, user);
  const child = findOwnChild(conversation, user);
  const isChatOfChild = child && child !== otherPerson;
  return isChatOfChild ? undefined : otherPerson;
}

/** Whether this is the sender's copy of a broadcast. It has no other members, so nobody would read an answer there. */
export function isBroadcastOutbox({ broadcast, labels, conversationUsers }: Conversation): boolean {
  const presentUsers = conversationUsers.filter(isInConversation);
  return !!broadcast && !labels?.length && presentUsers.length === 1;
}

/** The guardians who can read a child's chat with the user. */
export function guardiansReadingAlong(conversation: Conversation, user: CurrentUser): ConversationUser[] {
  const { conversationType, conversationUsers } = conversation;
  const isChatOfChild =
    conversationType === 'Standard' && conversationUsers.some(({ primaryUser }) => primaryUser);
  if (!isChatOfChild) return [];

  const otherPerson = findOtherPerson(conversation, user);
  return otherParticipants(conversation, user).filter(
    (participant) => participant !== otherPerson && !participant.primaryUser,
  );
}

/** In a one-to-one chat with a child: the child, and the adult to whom it writes. */
export function findChildAndAdult({
  conversationType,
  conversationUsers,
}: Conversation): { child: ConversationUser; adult: ConversationUser } | undefined {
  const writers = conversationType === 'Standard' ? conversationUsers.slice(0, 2) : [];
  const child = writers.find(({ primaryUser }) => primaryUser);
  const adult = writers.find(({ primaryUser }) => !primaryUser);
  return child && adult ? { child, adult } : undefined;
}

/** Finds the user's child, if this chat belongs to the child and the user takes part in it as a parent. */
function findOwnChild(conversation: Conversation, user: CurrentUser): ConversationUser | undefined {
  const dependantIds = relativeIds(user.dependants, conversation.addressBookId);
  return conversation.conversationUsers.find(
    ({ primaryUser, userAccountId }) => primaryUser && dependantIds.includes(userAccountId),
  );
}

/** Everybody in the conversation except the user. If all of them have left, returns the people who were in it. */
function otherParticipants(conversation: Conversation, user: CurrentUser): ConversationUser[] {
  const others = conversation.conversationUsers.filter(
    ({ userAccountId }) => userAccountId !== user.userAccountId,
  );
  const presentOthers = others.filter(isInConversation);
  return presentOthers.length ? presentOthers : others;
}

/**
 * The full name of a single participant, or the first names of several. For people who aren't in the address book, only
 * the first name is known.
 */
function participantNames(participants: ConversationUser[], context: DisplayContext): string {
  const [participant, ...others] = participants;
  if (!participant) return '';
  if (others.length) return participants.map(({ firstName }) => firstName).join(', ');

  const contact = context.findContact(participant.userAccountId);
  return contact ? fullName(contact) : participant.firstName;
}
