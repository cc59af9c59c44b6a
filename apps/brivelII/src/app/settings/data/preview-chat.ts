/*
 * Builds a complete two-person chat in memory, with a single message from the current user, and
 * returns it with the related objects a chat view needs. The ids link the parts, so they have to
 * agree with each other.
 */
import type { Person } from '@app/shared/data/person';
import type { Conversation, ConversationMessage, ConversationUser } from '@common/wire/chats';
import type { CurrentUser } from '@common/wire/session';

const conversationId = 1000;
const text = 'The quick brown fox jumped over the lazy dog';

/** Creates a sample chat with the support team, for the preview of the colours. */
export function previewChat(currentUser: CurrentUser, support: Person) {
  // The order matters: the index becomes the `conversationUserId`, so the current user is 0 and
  // the support contact is 1. The spread leaves the original `support` object unchanged.
  const people = [currentUser, { ...support, firstName: 'Demo' }];
  const convUsers = people.map(({ userAccountId, firstName = '' }, conversationUserId): ConversationUser => ({
    conversationUserId,
    conversationId,
    userAccountId,
    firstName,
    deleted: -1,
    joinedDateTimestamp: 0,
    removedDateTimestamp: -1,
    sentId: -1,
    sentDateTimestamp: -1,
    deliveredId: -1,
    deliveredDateTimestamp: -1,
    viewedId: -1,
    viewedDateTimestamp: -1,
  }));
  // Ten seconds in the past, so the message is never dated in the future.
  const sentTimestamp = Date.now() - 10_000;
  const message: ConversationMessage = {
    conversationMessageId: 1000,
    conversationId,
    message: text,
    conversationUserId: 0,
    userAccountId: currentUser.userAccountId,
    previousMessageId: 0,
    quotedMessageId: -1,
    sentLocal: sentTimestamp,
    localId: sentTimestamp,
    sentTimestamp,
    pinMessage: false,
    statusMessage: false,
    attachments: [],
  };
  const conversation: Conversation = {
    conversationId,
    conversationHash: 'AWESOMETEST',
    title: '',
    description: '',
    image: '',
    creatorId: currentUser.userAccountId,
    startDateTimestamp: 0,
    conversationType: 'Standard',
    broadcast: false,
    labels: null,
    addressBookId: -1,
    conversationUsers: convUsers,
    userConversationData: convUsers[0],
    messages: [message],
    latestMessage: message,
    latestMessageId: message.conversationMessageId,
    pinnedMessageId: null,
  };
  // If both people have the same account id, the later entry wins, and the map holds only the
  // support contact.
  const usersMap = new Map(people.map((person) => [person.userAccountId, person]));
  return { message, convUsers, conversation, currentUser, usersMap, inViewer: true };
}
