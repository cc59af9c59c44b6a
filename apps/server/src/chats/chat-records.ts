import { isInConversation } from '@common/conversations';
import type { ServerOnly } from '@common/visibility';
import type { Conversation, ConversationMessage, ConversationUser } from '@common/wire/chats';

/** The fields of a conversation that are different for each of its members. `Chats.show` adds them. */
type FieldsForReader =
  'conversationUsers' | 'userConversationData' | 'messages' | 'latestMessage' | 'latestMessageId' | 'hasTalk';

export type StoredMessage = ServerOnly<ConversationMessage>;

/** A member of a conversation, with their private marks, such as whether they have archived it. */
export type ChatMember = ServerOnly<ConversationUser>;

/** A conversation as the server stores it. */
export interface Chat {
  record: Omit<Conversation, FieldsForReader>;
  club: string;
  /** In a one-to-one chat, the first two members write to each other. The others are guardians who read along. */
  members: ChatMember[];
  messages: StoredMessage[];
  /** When anything about the conversation last changed. */
  editedAt: number;
  /** When messages were changed after they had been sent, by message id. */
  messageChangeTimes: Map<number, number>;
  /** When members marked the conversation as unread. */
  markedUnreadAt: Map<number, number>;
  /**
   * When each member last read something. A sync sends the conversation to the member’s other devices if this time is
   * new to them.
   */
  lastReadAt: Map<number, number>;
  /**
   * The title and members of the conversation at the time when a member left it. Former members see these, and no later
   * changes.
   */
  stateWhenLeft: Map<number, Pick<Chat, 'record' | 'members'>>;
  /** Who has opened a one-to-one chat before anybody has written in it. The others don’t see it yet. */
  openedBy: Set<number>;
  /** When members have reported the conversation to the club. */
  reportedAt: Map<number, readonly number[]>;
  /**
   * For each administrator who may decide about a report of a team’s chat, the time from which they can read the chat if
   * they join it. Otherwise, nobody could delete what a coach has written who has then left the club.
   */
  readableFrom: Map<number, number>;
}

export const findMember = ({ members }: Pick<Chat, 'members'>, userId: number): ChatMember | undefined =>
  members.find(({ userAccountId }) => userAccountId === userId);

/** The two people who write to each other in a one-to-one chat. */
export const writersOf = ({ members }: Chat): ChatMember[] => members.slice(0, 2);

/** The guardians who read along in a one-to-one chat. */
export const guardiansIn = ({ members }: Chat): ChatMember[] => members.slice(2);

/** Whether people can join and leave a group freely. In the chats of teams and matches, the members are fixed. */
export const isOpenGroup = ({ record }: Chat): boolean =>
  record.conversationType === 'Group' && !record.labels?.length && !record.eventFixtureId;

/**
 * Whether somebody has chosen the members one by one. In the chats of teams and matches, all people of the team are
 * members.
 */
export const hasChosenMembers = (chat: Chat) =>
  chat.record.conversationType === 'Standard' || isOpenGroup(chat);

export function isUserInChat(chat: Chat, userId: number): boolean {
  const member = findMember(chat, userId);
  return !!member && isInConversation(member);
}
