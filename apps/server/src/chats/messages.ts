import { canWriteIn, isDeletedMessage, isInConversation, isSentBroadcastCopy } from '@common/conversations';
import { markupToText } from '@common/markup-text';
import { fullName } from '@common/members';
import { websiteLanguage } from '@common/site-pages';
import { MINUTE_MS } from '@common/time';
import {
  type Attachment,
  type ChatsMethods,
  ChatStatusMessage,
  type ConversationMessage,
  type OutgoingMessage,
  type SentMessage,
} from '@common/wire/chats';
import { haveCheckedIn } from '../check-in/rights';
import { reachableMembersAmong } from '../contacts/record-access';
import { support } from '../demo/clubs';
import { calendarOf, isEventManager } from '../events/state';
import { withoutMutedMembers } from '../events/tell';
import {
  allow,
  type HandlerRequest,
  type Handlers,
  refuseUnless,
  Session,
  type UntrustedId,
  type WithUntrustedIds,
} from '../handlers';
import { recipientsOf, safeName } from '../letters';
import { storeLetter } from '../manage-club/timeline';
import { canRequestPayment } from '../payments/invoices/rights';
import { refuseToBeAloneWithChild } from '../protection/adults-and-children';
import { hasBlocked } from '../protection/blocked-people';
import { isMissingId, isNewerId, matchesAnyId, matchesId } from '../record-access';
import { moveFilesOfDeletedMessage } from '../shared/deleted-uploads';
import type { Member } from '../world';
import { type ChatAccess, openToRead, openToWrite, pushToChat } from './access';
import { type Chat, findMember, hasChosenMembers, isUserInChat, type StoredMessage } from './chat-records';
import type { Chats, NewMessage } from './chats';
import { copyLetter } from './letters';
import { attachedFile } from './record-access';
import { chatsOf } from './state';
import { answerAsBot } from './support-bot';

/** How many messages the app gets when it opens a conversation or scrolls back. */
const MESSAGES_PER_PAGE = 50;
const MAX_MESSAGES_PER_SYNC = 500;

export const messageHandlers: Handlers<ChatsMethods> = {
  syncConversationMessages: allow('account', (request, session) => {
    const { chats, chat } = openToRead(request, session);
    const messages = findMessagesToSync(
      chat,
      chats.visibility.messagesVisibleTo(chat, session.userId),
      request,
    );
    return { conversationMessages: showMessages(chats, chat, session, messages) };
  }),

  previousMessages: allow('account', ({ lastReceivedMessageId: firstKnownId, ...key }, session) => {
    const { chats, chat } = openToRead(key, session);
    const olderMessages = chats.visibility
      .messagesVisibleTo(chat, session.userId)
      .filter(
        ({ conversationMessageId: id }) => !isNewerId(firstKnownId, id) && !matchesId(firstKnownId, id),
      );
    const lastPage = olderMessages.slice(-MESSAGES_PER_PAGE);
    return { conversationMessages: showMessages(chats, chat, session, lastPage) };
  }),

  getConversationMessage: allow('account', ({ conversationMessageId, ...key }, session) => {
    const access = openToRead(key, session);
    const { chats, chat } = access;
    const message = findVisibleMessage(session, access, conversationMessageId);
    const shownMessage = chats.showMessage(chat, message, session.userId);
    const isOwnBroadcast =
      message.userAccountId === session.userId && chats.broadcasts.has(message.conversationMessageId);
    return isOwnBroadcast ? { ...shownMessage, readers: chats.readersOf(message) } : shownMessage;
  }),

  sendMessage: allow('account', ({ emailUserAccountIds = [], ...request }, session) => {
    const sentMessage = postMessage(request, session);
    const { chat } = openToRead(request, session);
    const memberIds = chat.members.filter(isInConversation).map(({ userAccountId }) => userAccountId);
    const emailReaderIds = memberIds.filter(matchesAnyId(emailUserAccountIds));
    emailCopies(session, emailReaderIds, request.message, sentMessage.attachments, [chat]);
    return sentMessage;
  }),

  sendMessageMkII: allow('account', (request, session) => {
    const isBroadcast = request.broadcast || request.conversationHash === 'broadcast';
    if (isBroadcast) return sendToSeveralPeople(request, session);

    const sentMessage = postMessage(request, session);
    if (request.bot?.sendToBot) {
      answerAsBot(openToRead(request, session), session, request.message, request.bot);
    }
    return sentMessage;
  }),

  /**
   * In its tips, the app offers to send a message to all new members. The local server accepts this, but sends nothing.
   */
  addAutoMessage: () => ({ message: 'Sent' }),

  deleteMessage: allow('account', ({ conversationMessageId, ...key }, session) => {
    const access = openToWrite(key, session);
    const { chats, chat } = access;
    const { world, userId, club } = session;
    const message = findVisibleMessage(session, access, conversationMessageId);
    const isOwn = message.userAccountId === userId;
    refuseUnless(isOwn || canModerate(session, chat), 'You can only delete your own messages');

    if (!isDeletedMessage(message)) {
      // A message to many people has a copy in each of their chats. Delete all copies, and tell all devices about it,
      // even the one that sent this request.
      const copies = chats.copiesOf(message).filter(([copy]) => !isDeletedMessage(copy));
      const forwards = isOwn
        ? chats.forwardsOf(message, chat).filter(([copy]) => !isDeletedMessage(copy))
        : [];
      for (const [{ conversationMessageId: forwardId }] of forwards) {
        chats.takenBackIds.add(forwardId);
      }
      markAsDeleted(chat, message, userId);
      for (const [copy, chatOfCopy] of [...copies, ...forwards]) {
        markAsDeleted(chatOfCopy, copy, userId);
      }
      moveFilesOfDeletedMessage(world, message);
      pushDeletedMessage(access, message, session);
      const sessionForAllDevices = new Session(world, userId, club);
      for (const [copy, chatOfCopy] of copies) {
        pushDeletedMessage({ chats, chat: chatOfCopy }, copy, sessionForAllDevices);
      }
      for (const [forward, otherChat] of forwards) {
        // The child may not be in this chat. So everybody who got the forwarded message is told.
        const sessionOfSender = new Session(world, forward.userAccountId, otherChat.club);
        pushDeletedMessage({ chats, chat: otherChat }, forward, sessionOfSender);
      }
    }
    return { conversationMessage: chats.showMessage(chat, message, userId) };
  }),

  deliveredMessage: allow('account', ({ conversationMessageId: requestedId, ...key }, session) => {
    const access = openToRead(key, session);
    const { conversationMessageId } = findVisibleMessage(session, access, requestedId);
    const deliveredTimestamp = Date.now();
    access.chats.markAsDelivered(access.chat, access.ownMember, conversationMessageId, deliveredTimestamp);
    const receipt = { ...participantOf(access), conversationMessageId, deliveredTimestamp };
    pushToChat(access, session, 'deliveredMessage', (readerId) =>
      hasBlocked(session.world, session.userId, readerId) ? { ...receipt, deliveredTimestamp: -1 } : receipt,
    );
    return {};
  }),

  viewedMessage: allow('account', ({ conversationMessageId: requestedId, ...key }, session) => {
    const access = openToRead(key, session);
    const { chats, chat, ownMember } = access;
    const { world, club, userId } = session;
    const { conversationMessageId } = findVisibleMessage(session, access, requestedId);
    const viewedTimestamp = Date.now();
    chats.markAsViewed(chat, ownMember, conversationMessageId, viewedTimestamp);
    chat.lastReadAt.set(userId, viewedTimestamp);
    // The request may have waited on a device without a network. If the person has marked the conversation as unread
    // since then, it stays unread.
    const markedUnreadAt = chat.markedUnreadAt.get(userId) ?? 0;
    if (markedUnreadAt <= session.requestedAt) {
      chat.markedUnreadAt.delete(userId);
    }

    const receipt = { ...participantOf(access), conversationMessageId, viewedTimestamp };
    pushToChat(access, session, 'viewedMessage', (readerId) =>
      hasBlocked(world, userId, readerId) ? { ...receipt, viewedTimestamp: -1 } : receipt,
    );
    // The number of unread messages may have changed while the request was waiting for a network. So send the new
    // number to all of the person’s devices, even to the one that sent the request.
    const { newMessages = 0, latestMessageId } = chats.show(chat, userId);
    const counted = { newMessages, countedId: latestMessageId ?? 0 };
    world.push('viewedMessage', club, { ...receipt, counted }, [userId]);
    return {};
  }),

  openedConversation: allow('account', (key, session) => {
    const access = openToRead(key, session);
    pushToChat(access, session, 'openedConversation', (readerId) => presenceFor(access, session, readerId));
    return { conversationUsers: access.chats.show(access.chat, session.userId).conversationUsers };
  }),

  typingMessage: allow('account', (key, session) => {
    const access = openToWrite(key, session);
    pushToChat(access, session, 'typingMessage', (readerId) => presenceFor(access, session, readerId));
    return {};
  }),
};

/** Returns the messages that a device doesn’t have yet. */
function findMessagesToSync(
  { messageChangeTimes }: Chat,
  visibleMessages: StoredMessage[],
  { lastReceivedMessageId, syncTimestamp }: HandlerRequest<'syncConversationMessages'>,
): StoredMessage[] {
  if (syncTimestamp) {
    const changedMessages = visibleMessages.filter(({ conversationMessageId, sentTimestamp }) => {
      const changedAt = messageChangeTimes.get(conversationMessageId) ?? 0;
      return sentTimestamp >= syncTimestamp || changedAt >= syncTimestamp;
    });
    return changedMessages.slice(-MAX_MESSAGES_PER_SYNC);
  }
  if (isMissingId(lastReceivedMessageId)) return visibleMessages.slice(-MESSAGES_PER_PAGE);

  const newerMessages = visibleMessages.filter(({ conversationMessageId }) =>
    isNewerId(lastReceivedMessageId, conversationMessageId),
  );
  return newerMessages.slice(-MAX_MESSAGES_PER_SYNC);
}

const showMessages = (
  chats: Chats,
  chat: Chat,
  { userId }: Session,
  messages: StoredMessage[],
): ConversationMessage[] => messages.map((message) => chats.showMessage(chat, message, userId));

function markAsDeleted(chat: Chat, message: StoredMessage, deletorId: number): void {
  const deletedAt = Date.now();
  Object.assign(message, { deleted: deletedAt, deletorId });
  chat.messageChangeTimes.set(message.conversationMessageId, deletedAt);
  chat.editedAt = deletedAt;
}

function pushDeletedMessage(
  access: Pick<ChatAccess, 'chats' | 'chat'>,
  message: StoredMessage,
  session: Session,
): void {
  const { chats, chat } = access;
  pushToChat(access, session, 'sendMessage', (userId) => chats.showMessage(chat, message, userId), message);
}

/** The fields of a push that say which member of which conversation has done something. */
const participantOf = ({ chat, ownMember }: ChatAccess) => ({
  conversationId: chat.record.conversationId,
  userAccountId: ownMember.userAccountId,
});

/** Says that the person is online. Somebody whom they have blocked mustn’t learn this. */
const presenceFor = (access: ChatAccess, { world, userId }: Session, readerId: number) =>
  hasBlocked(world, userId, readerId) ? undefined : participantOf(access);

/** Finds a message that the person may read in this conversation. */
function findVisibleMessage(
  { userId }: Session,
  { chats, chat }: ChatAccess,
  requestedId: UntrustedId,
): StoredMessage {
  const message = chats.visibility
    .messagesVisibleTo(chat, userId)
    .find(({ conversationMessageId }) => matchesId(requestedId, conversationMessageId));
  refuseUnless(message, 'We can’t find this message');
  return message;
}

type MessageRequest = WithUntrustedIds<OutgoingMessage>;

/** Selects the fields that the sender may set. The server sets all others. */
function readNewMessage(request: MessageRequest, session: Session): NewMessage {
  const { message, sentLocal, localId, toBot } = request;
  const attachments = request.attachments.map((attachment) => {
    const { attachmentLocalId, localId: fileLocalId } = attachment;
    return { ...attachedFile(session, attachment), attachmentLocalId, localId: fileLocalId };
  });
  return { userAccountId: session.userId, message, sentLocal, localId, attachments, toBot };
}

/** Adds a message to a conversation, and shows it to the other members. */
function postMessage(request: MessageRequest, session: Session): SentMessage {
  const access = openToRead(request, session);
  const { chat, ownMember } = access;
  const isGoodbye = isGoodbyeMessage(request, access);
  refuseUnless(isInConversation(ownMember) || isGoodbye, 'You are no longer in this conversation');
  refuseUnless(
    isGoodbye || canWriteIn(chat.record, session.userId),
    'Only the sender of this broadcast can write here',
  );

  const isStatusMessage = request.statusMessage === true;
  if (!isStatusMessage) {
    refuseToWriteToChildAlone(access, session);
  }

  const { quotedMessageId } = request;
  const quotedMessage =
    quotedMessageId === undefined || isMissingId(quotedMessageId)
      ? undefined
      : findVisibleMessage(session, access, quotedMessageId);
  refuseUnless(
    !isStatusMessage || isStatusTrue(request.message, access),
    'This didn’t happen in this conversation',
  );
  return deliverMessage(access, session, {
    ...readNewMessage(request, session),
    quotedMessageId: quotedMessage?.conversationMessageId ?? -1,
    statusMessage: isStatusMessage,
  });
}

/** Refuses a message of an adult to a child that nobody else could read. */
export function refuseToWriteToChildAlone(
  { chats, chat }: Pick<ChatAccess, 'chats' | 'chat'>,
  session: Session,
): void {
  const memberIds = chat.members.filter(isInConversation).map(({ userAccountId }) => userAccountId);
  refuseToBeAloneWithChild(session, {
    club: chat.club,
    // Guardians whom the club has just named are added together with the message.
    readerIds: chats.guardians.withGuardians(chat.club, memberIds, { isByChoice: hasChosenMembers(chat) }),
    isForTeam: !hasChosenMembers(chat),
    isBegunByChild: () => chats.isBegunByChild(chat, session.userId),
  });
}

/**
 * Checks that a status message, such as “Noor has joined”, is true. The app shows it as a fact, and not as somebody’s
 * words.
 */
function isStatusTrue(text: string, { chat: { record, members }, ownMember }: ChatAccess): boolean {
  // For example "addUserToGroup Noor"
  const [, status, detail = ''] = /^(\w+)(?: ([^]*))?$/.exec(text) ?? [];
  const membersWithName = members.filter(({ firstName }) => firstName === detail);
  switch (status) {
    case ChatStatusMessage.autoGenerated:
    case ChatStatusMessage.createdGroupChat:
    case ChatStatusMessage.changedGroupImage:
      return !detail;
    case ChatStatusMessage.leftTheGroup:
      return !detail && !isInConversation(ownMember);
    case ChatStatusMessage.changeGroupTitle:
      return detail === record.title;
    case ChatStatusMessage.addUserToGroup:
      return membersWithName.some(isInConversation);
    case ChatStatusMessage.ejectedFromTheGroup:
      return membersWithName.some((member) => !isInConversation(member));
    default:
      return false;
  }
}

/**
 * Whether this is the status message “left the group”. It is the only message that people can send after they have
 * left.
 */
function isGoodbyeMessage({ message, statusMessage }: MessageRequest, { ownMember }: ChatAccess): boolean {
  const saysGoodbye = !!statusMessage && message === ChatStatusMessage.leftTheGroup;
  return saysGoodbye && Date.now() - ownMember.removedDateTimestamp < MINUTE_MS;
}

/** Finds a message that the server has already received. If a device gets no answer, it sends the message again. */
function findSentMessage(chat: Chat, newMessage: NewMessage): StoredMessage | undefined {
  const { userAccountId, sentLocal, message } = newMessage;
  if (!sentLocal) return undefined;

  return chat.messages.find(
    (sentMessage) =>
      sentMessage.sentLocal === sentLocal &&
      sentMessage.userAccountId === userAccountId &&
      sentMessage.message === message,
  );
}

function deliverMessage(
  access: Pick<ChatAccess, 'chats' | 'chat'>,
  session: Session,
  newMessage: NewMessage,
): SentMessage {
  const { chats, chat } = access;
  const sentMessage = findSentMessage(chat, newMessage);
  if (sentMessage) return createReply(sentMessage);

  const message = chats.addMessage(chat, newMessage);
  const showTo = (userId: number) => chats.showMessage(chat, message, userId);
  pushToChat(access, session, 'sendMessage', showTo);
  // A person who was just removed from the group also gets this message, because the chat may still be open on their
  // device.
  for (const userId of findEjectedIds(chat, message)) {
    session.push('sendMessage', showTo(userId), [userId]);
  }
  return createReply(message);
}

/** If a message says that somebody was removed from a group, returns the id of this person. */
function findEjectedIds(chat: Chat, { message, statusMessage }: StoredMessage): number[] {
  const isAboutEjection = statusMessage && message.startsWith(ChatStatusMessage.ejectedFromTheGroup);
  if (!isAboutEjection) return [];

  const ejectedMembers = chat.members.filter(({ firstName, removedDateTimestamp }) => {
    const wasJustRemoved = removedDateTimestamp > Date.now() - MINUTE_MS;
    return wasJustRemoved && message.endsWith(` ${firstName}`);
  });
  return ejectedMembers.map(({ userAccountId }) => userAccountId);
}

/** Tells the sender which ids the server has given to a message. */
const createReply = (message: StoredMessage): SentMessage => ({
  conversationId: message.conversationId,
  sentLocal: message.sentLocal,
  conversationMessageId: message.conversationMessageId,
  previousMessageId: message.previousMessageId,
  conversationUserId: message.conversationUserId,
  sentTimestamp: message.sentTimestamp,
  attachments: message.attachments,
});

/**
 * Whether somebody may delete what others have written in a conversation. Administrators may, and so may managers in the
 * chats of their teams and matches.
 */
function canModerate({ world, userId }: Session, { club, record }: Chat): boolean {
  const isAdministrator = !!world.membership(club, userId)?.isAdministrator;
  const managesTeam = !!record.labels?.some(({ contactLabelId }) =>
    world.canManageTeam(club, userId, contactLabelId),
  );
  if (isAdministrator || managesTeam) return true;

  const match = record.eventFixtureId && calendarOf(world, club).events.get(record.eventFixtureId);
  return !!match && isEventManager({ world, club }, match, userId);
}

type BroadcastRequest = HandlerRequest<'sendMessageMkII'>;

/**
 * Sends a message to several people, to each in their own chat. The sender also gets a conversation that contains all
 * messages to this list of people.
 */
function sendToSeveralPeople(request: BroadcastRequest, session: Session): SentMessage {
  const { world, userId } = session;
  const chats = chatsOf(world);
  const { receiverIds, missingCount, isTest } = findReceivers(request, session);
  const [onlyReceiverId] = receiverIds.length === 1 && !isTest ? receiverIds : [];
  if (onlyReceiverId) {
    refuseToWriteToChildAlone({ chats, chat: openOneToOneChat(chats, session, onlyReceiverId) }, session);
  }
  const newMessage = readNewMessage(request, session);

  const isForList = isTest || receiverIds.length > 1 || !!request.listName;
  const outbox = isForList ? findOrStartOutbox(chats, session, request, receiverIds, isTest) : undefined;
  const broadcast = outbox ? storeBroadcast(chats, outbox, newMessage) : undefined;
  const copy: NewMessage = { ...newMessage };
  if (broadcast) {
    copy.broadcastMessage = true;
    copy.broadcastConversationMessageId = broadcast.conversationMessageId;
  }

  const willingIds = withoutMutedMembers(session, request.eventFixtureId, receiverIds);
  const partnerIds = isTest ? [] : findChatPartners(chats, session, willingIds);
  const chatsWithCopy = partnerIds.map((id) => findOrStartOneToOneChat(chats, session, id));
  const [firstCopy] = chatsWithCopy.map((chat) => deliverMessage({ chats, chat }, session, copy));
  if (request.copyViaEmail) {
    emailCopies(session, willingIds, newMessage.message, newMessage.attachments, chatsWithCopy);
  }

  const reply = { ...(firstCopy as SentMessage), sentTo: receiverIds.length, missed: missingCount };
  if (!outbox || !broadcast) return reply;

  const shownBroadcast = chats.showMessage(outbox, broadcast, userId);
  session.push('sendMessage', shownBroadcast, [userId]);
  return { ...reply, ...shownBroadcast };
}

/** Stores the original of a message that is sent to many people. All copies refer to it. */
function storeBroadcast(chats: Chats, outbox: Chat, newMessage: NewMessage): StoredMessage {
  const broadcast = findSentMessage(outbox, newMessage) ?? chats.addMessage(outbox, newMessage);
  chats.broadcasts.set(broadcast.conversationMessageId, broadcast);
  return broadcast;
}

/** The people to whom a message is sent at once. */
interface Receivers {
  receiverIds: number[];
  /** How many of the chosen people have left the club. */
  missingCount: number;
  /** Whether the sender is the only receiver, to see what the message looks like. */
  isTest: boolean;
}

function findReceivers({ userAccountIds = [] }: BroadcastRequest, session: Session): Receivers {
  const { userId } = session;
  const members = reachableMembersAmong(session, userAccountIds);
  // Support staff write to members of all clubs, and not only to those of their own.
  const reachableIds = isSupportStaff(session)
    ? findWritersToSupport(chatsOf(session.world), userAccountIds)
    : members.map(({ userAccountId }) => userAccountId);
  const isTest = userAccountIds.length > 0 && userAccountIds.every((id) => matchesId(id, userId));
  const receiverIds = isTest ? reachableIds : reachableIds.filter((id) => id !== userId);

  refuseUnless(userAccountIds.length, 'Choose who should get this message');
  // Some people on the list may have left the club. The message is still sent to the others.
  refuseUnless(receiverIds.length, 'None of these people are in the club any more');
  refuseUnless(
    canWriteToEach(session, members, receiverIds),
    'Only managers can write to many people outside their teams',
  );
  const missingCount = new Set(userAccountIds).size - reachableIds.length;
  return { receiverIds, missingCount, isTest };
}

const isSupportStaff = ({ club, user }: Session) => club === support.club && !!user.isSupportUser;

/**
 * Returns those of the requested people who have a conversation with the support. Support staff can also write to the
 * support itself.
 */
function findWritersToSupport(chats: Chats, requestedIds: readonly UntrustedId[]): number[] {
  const supportChats = chats.visibleTo(support.userAccountId).filter(({ club }) => club === support.club);
  const memberIds = supportChats.flatMap(({ members }) => members.map(({ userAccountId }) => userAccountId));
  return [...new Set([support.userAccountId, ...memberIds])].filter(matchesAnyId(requestedIds));
}

/**
 * Whether the person may write to all these people at once. Ordinary members may only write to people in their teams
 * and to the club’s officers.
 */
function canWriteToEach(session: Session, members: Member[], receiverIds: number[]): boolean {
  const { world, userId, member } = session;
  const isSinglePerson = receiverIds.length === 1;
  if (session.canPlanEvents || isSinglePerson) return true;

  // Only current teams count. People who shared a team in an earlier season may never have met.
  const ownTeamIds = new Set(member.roles.map(({ teamId }) => teamId).filter((id) => world.teams.has(id)));
  const isTeammateOrOfficer = ({ userAccountId, isAdministrator, isTreasurer, roles }: Member) => {
    const isInOwnTeam = roles.some(({ teamId }) => ownTeamIds.has(teamId));
    return isInOwnTeam || isAdministrator || isTreasurer || userAccountId === userId;
  };
  if (members.every(isTeammateOrOfficer)) return true;

  const canRequestPayments = receiverIds.every((id) => canRequestPayment(session, id));
  return canRequestPayments || haveCheckedIn(session, receiverIds);
}

/** Finds the conversation in which a sender sees the messages that they have sent to the same list of people. */
function findOrStartOutbox(
  chats: Chats,
  session: Session,
  request: BroadcastRequest,
  receiverIds: number[],
  isTest: boolean,
): Chat {
  const { userId, club } = session;
  const { listName } = request;
  const title = isTest ? 'Test messages' : listName || 'Broadcasts';
  const existingOutbox = [...chats.all.values()].find(
    ({ record, club: chatClub, members }) =>
      // The club’s news channel can have the same title as the list, but isn’t for messages to a list.
      isSentBroadcastCopy(record, members) &&
      record.creatorId === userId &&
      chatClub === club &&
      record.title === title,
  );
  const outbox = existingOutbox ?? chats.startChat(club, [userId], { title, broadcast: true });
  // The app shows the number of receivers below the title.
  outbox.record.description = String(receiverIds.length);
  linkTeamsToOutbox(outbox, session, request);
  if (listName && !isTest) {
    storeListMembers(outbox, session, request, receiverIds);
  }
  return outbox;
}

/** Links the conversation with the teams that got this message. The teams that got earlier messages stay linked. */
function linkTeamsToOutbox({ record }: Chat, { world, club }: Session, request: BroadcastRequest): void {
  const previousTeamIds = record.linkedTeams?.map(({ contactLabelId }) => contactLabelId) ?? [];
  const isRequested = matchesAnyId(request.linkedTeamIds);
  record.linkedTeams = world
    .teamsOf(club)
    .filter(({ teamId }) => previousTeamIds.includes(teamId) || isRequested(teamId))
    .map(({ teamId }) => ({ contactLabelId: teamId }));
}

/** Stores who gets the messages to a list, so that the sender can write to the same people again. */
function storeListMembers(
  { record }: Chat,
  { world, club }: Session,
  { linkedTeamIds, chosenIds }: BroadcastRequest,
  receiverIds: number[],
): void {
  const teamIds = world.teamsOf(club).map(({ teamId }) => teamId);
  // Older versions of the app don’t say which people were chosen one by one, and which belong to a chosen team. Then
  // everybody counts as chosen one by one.
  const memberIds = chosenIds ? receiverIds.filter(matchesAnyId(chosenIds)) : receiverIds;
  record.sentTo = receiverIds;
  record.chosen = { teamIds: teamIds.filter(matchesAnyId(linkedTeamIds)), memberIds };
}

/**
 * Finds the receivers who get the message in their own chat. Parents who read it in the chat of their child don’t get
 * it a second time.
 */
function findChatPartners(chats: Chats, session: Session, receiverIds: number[]): number[] {
  const partnerIds = receiverIds.filter((id) => !isReachedByGuardians(chats, session, id, receiverIds));
  const readingAlongIds = new Set(partnerIds.flatMap((id) => guardiansReadingAlong(chats, session, id)));
  return partnerIds.filter((id) => !readingAlongIds.has(id));
}

/** Whether a child needs no message, because the child can’t sign in and all guardians get the message themselves. */
function isReachedByGuardians(
  chats: Chats,
  session: Session,
  userId: number,
  receiverIds: readonly number[],
): boolean {
  const { email, mobiles } = session.world.accounts.get(userId) ?? {};
  const canSignIn = !!email || !!mobiles?.length;
  const guardianIds = guardiansReadingAlong(chats, session, userId);
  return !canSignIn && guardianIds.length > 0 && guardianIds.every((id) => receiverIds.includes(id));
}

function guardiansReadingAlong(chats: Chats, { club }: Session, userId: number): number[] {
  return chats.guardians.withGuardians(club, [userId], { isByChoice: true }).filter((id) => id !== userId);
}

/** Sends a chat message to some of its readers by email, too. */
function emailCopies(
  session: Session,
  readerIds: readonly number[],
  message = '',
  attachments: readonly Attachment[] = [],
  chats: readonly Chat[] = [],
): void {
  const { world, user, clubRecord } = session;
  const userIds = readerIds.filter((id) => canReachInAll(chats, session, id));
  if (!userIds.length) return;

  const letterValues = {
    from: safeName(fullName(user)),
    // The text isn’t HTML yet, so its line breaks have to be converted.
    text: markupToText(message.replaceAll('\n', '<br>')),
    files: findFileNames(session, attachments),
  };
  const recipients = recipientsOf(session, userIds, { unlessStopped: 'stopBrivelNewMessageTimestamp' });
  const reachedRecipients = recipients.filter((recipient) => {
    const chat = chats.filter((sharedChat) => isUserInChat(sharedChat, recipient.id)).at(-1);
    const link = chat && `${world.origin}/app/chats/open/${chat.record.conversationId}`;
    return recipient.send(copyLetter, { ...letterValues, link });
  });

  // Keep a copy of the email for the club’s officers, who may want to check later what was sent. It has “…” in place of
  // the reader’s name.
  const noReader = { name: '…', address: '', isForReader: true, children: [], club: clubRecord.title };
  const { subject, text } = copyLetter[websiteLanguage(clubRecord)]({ ...letterValues, ...noReader });
  const reachedIds = reachedRecipients.flatMap(({ concernedUserIds }) => concernedUserIds);
  storeLetter(session, { to: userIds, reached: [...new Set(reachedIds)], subject, text });
}

/** Whether the sender can reach somebody in all these chats. Otherwise, this person gets no email, either. */
function canReachInAll(
  chats: readonly Chat[],
  { world, userId: senderId }: Session,
  readerId: number,
): boolean {
  const sharedChats = chats.filter((chat) => findMember(chat, readerId));
  return sharedChats.every((chat) => chatsOf(world).visibility.canReach(chat, senderId, readerId));
}

function findFileNames({ world }: Session, attachments: readonly Attachment[]): string[] {
  const { sketches, sessions } = chatsOf(world);
  return attachments.flatMap(({ contentType, contentId }) => {
    const files = contentType === 'SessionEntity' ? sessions : sketches;
    return files.get(contentId)?.title || [];
  });
}

/** Opens the chat with a member whom somebody has chosen in the app. An adult can’t start one with a child alone. */
export function openOneToOneChat(chats: Chats, session: Session, otherId: number): Chat {
  const existingChat = findOneToOneChat(chats, session, otherId);
  if (existingChat) return existingChat;

  refuseToStartAloneWithChild(chats, session, otherId);
  return startOneToOneChat(chats, session, otherId);
}

function refuseToStartAloneWithChild(chats: Chats, { world, club, userId }: Session, otherId: number): void {
  refuseToBeAloneWithChild(
    { world, userId },
    {
      club,
      readerIds: chats.guardians.withGuardians(club, [userId, otherId], { isByChoice: true }),
      isBegunByChild: () => false,
    },
  );
}

/** Finds or starts the one-to-one chat with somebody. */
export function findOrStartOneToOneChat(chats: Chats, session: Session, otherId: number): Chat {
  return findOneToOneChat(chats, session, otherId) ?? startOneToOneChat(chats, session, otherId);
}

function findOneToOneChat(
  chats: Chats,
  { club, userId }: Pick<Session, 'club' | 'userId'>,
  otherId: number,
): Chat | undefined {
  const familyIds = chats.guardians.withGuardians(club, [userId, otherId], { isByChoice: true });
  const sharedChats = [...chats.all.values()].filter((chat) => {
    const isOneToOne = chat.club === club && chat.record.conversationType === 'Standard';
    return isOneToOne && !!findMember(chat, userId) && !!findMember(chat, otherId);
  });
  // If the child in a chat has turned 18, the guardians no longer read along. Remove them first, so that the chat is
  // found.
  chats.removeGuardiansOfAdults(sharedChats);
  const existingChat = sharedChats.find((chat) => isOnlyForFamily(chat, familyIds));
  // One of the two people may have left the club and come back. Then they continue their earlier chat.
  if (existingChat && !existingChat.members.every(isInConversation)) {
    for (const id of familyIds) {
      chats.addMember(existingChat, id);
    }
  }
  if (existingChat && !existingChat.messages.length) {
    existingChat.openedBy.add(userId);
    existingChat.editedAt = Date.now();
  }
  return existingChat;
}

/** Starts the one-to-one chat with somebody. The guardians of a child are added. */
function startOneToOneChat(chats: Chats, { world, club, userId }: Session, otherId: number): Chat {
  const chat = chats.startChat(
    club,
    chats.guardians.withGuardians(club, [userId, otherId], { isByChoice: true }),
    {
      conversationType: 'Standard',
      creatorId: userId,
      description: 'individual chat',
      image: world.personIn(club, otherId)?.portraitSource ?? '',
    },
  );
  for (const member of chat.members) {
    if (chats.guardians.isChild(club, member.userAccountId)) {
      member.primaryUser = true;
    }
  }
  return chat;
}

/** Whether only the two people themselves and their guardians can read this chat. */
function isOnlyForFamily({ members }: Chat, familyIds: readonly number[]): boolean {
  const relevantMembers = members.filter((member) => isInConversation(member) || member.primaryUser);
  return relevantMembers.every(({ userAccountId }) => familyIds.includes(userAccountId));
}
