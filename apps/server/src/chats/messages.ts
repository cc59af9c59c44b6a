import { canWriteIn, isDeletedMessage, isSentBroadcastCopy } from '@common/conversations';
import { markupToText } from '@common/markup-text';
import { fullName } from '@common/members';
import { websiteLanguage } from '@common/site-pages';
import { MINUTE_MS } from '@common/time';
import {
  type BroadcastList,
  type ChatsMethods,
  ChatStatusMessage,
  type OutgoingMessage,
  type SentMessage,
} from '@common/wire/chats';
import { haveCheckedIn } from '../check-in/rights';
import { reachableMembersAmong } from '../contacts/record-access';
import { withoutMutedMembers } from '../events/tell';
import {
  allow,
  type Handlers,
  refuseUnless,
  Session,
  type UntrustedId,
  type WithUntrustedIds,
} from '../handlers';
import { recipientsOf, safeName } from '../letters';
import { keepLetter } from '../manage-club/timeline';
import { canRequestPayment } from '../payments/invoices/rights';
import { isMissingId, isNewerId, matchesAnyId, matchesId } from '../record-access';
import { type ChatAccess, openToRead, openToWrite, pushToChat } from './access';
import { type Chat, type Chats, isInChat, type NewMessage, type StoredMessage, support } from './chats';
import { copyLetter } from './letters';
import { attachedFile } from './record-access';
import { chatsOf } from './state';
import { answerAsBot } from './support-bot';

/** How many messages the app gets when it opens a conversation or scrolls back. */
const BATCH = 50;
const MOST = 500;

export const messageHandlers: Handlers<ChatsMethods> = {
  syncConversationMessages: allow(
    'account',
    ({ lastReceivedMessageId: last, syncTimestamp, ...key }, session) => {
      const { chats, chat } = openToRead(key, session);
      const seen = chats.messagesVisibleTo(chat, session.userId);
      const changedSince = (time: number) =>
        seen.filter(
          ({ conversationMessageId: id, sentTimestamp }) =>
            sentTimestamp >= time || (chat.messageChangeTimes.get(id) ?? 0) >= time,
        );
      const findMessagesToSend = () => {
        if (syncTimestamp) return changedSince(syncTimestamp).slice(-MOST);
        if (isMissingId(last)) return seen.slice(-BATCH);
        return seen
          .filter(({ conversationMessageId }) => isNewerId(last, conversationMessageId))
          .slice(-MOST);
      };
      return {
        conversationMessages: findMessagesToSend().map((message) =>
          chats.showMessage(chat, message, session.userId),
        ),
      };
    },
  ),

  previousMessages: allow('account', ({ lastReceivedMessageId: before, ...key }, session) => {
    const { chats, chat } = openToRead(key, session);
    const older = chats
      .messagesVisibleTo(chat, session.userId)
      .filter(({ conversationMessageId: id }) => !isNewerId(before, id) && !matchesId(before, id));
    return {
      conversationMessages: older
        .slice(-BATCH)
        .map((message) => chats.showMessage(chat, message, session.userId)),
    };
  }),

  getConversationMessage: allow('account', ({ conversationMessageId, ...key }, session) => {
    const access = openToRead(key, session);
    const { chats, chat } = access;
    const message = seenMessage(session, access, conversationMessageId);
    const shown = chats.showMessage(chat, message, session.userId);
    const isOwnToMany =
      message.userAccountId === session.userId && chats.broadcasts.get(shown.conversationMessageId);
    return isOwnToMany ? { ...shown, readers: chats.readersOf(message) } : shown;
  }),

  sendMessage: allow('account', ({ emailUserAccountIds = [], ...message }, session) => {
    const sent = post(message, session);
    const { chat } = openToRead(message, session);
    const there = chat.members.filter(isInChat).map(({ userAccountId }) => userAccountId);
    mailCopies(session, there.filter(matchesAnyId(emailUserAccountIds)), { ...message, ...sent }, [chat]);
    return sent;
  }),
  sendMessageMkII: allow(
    'account',
    (
      {
        broadcast,
        userAccountIds,
        listName,
        copyViaEmail,
        linkedTeamIds,
        chosenIds,
        eventFixtureId,
        ...message
      },
      session,
    ) => {
      if (message.conversationHash !== 'broadcast' && !broadcast) {
        const sent = post(message, session);
        if (message.bot?.sendToBot) {
          answerAsBot(openToRead(message, session), session, message.message, message.bot);
        }
        return sent;
      }
      return postToEach(message, userAccountIds ?? [], session, {
        listName,
        copyViaEmail,
        linkedTeamIds,
        chosenIds,
        eventFixtureId,
      });
    },
  ),

  /** The app’s tips offer to send a message to all new members. The local server doesn’t send one. */
  addAutoMessage: () => ({ message: 'Sent' }),

  deleteMessage: allow('account', ({ conversationMessageId, ...key }, session) => {
    const access = openToWrite(key, session);
    const { chats, chat } = access;
    const message = seenMessage(session, access, conversationMessageId);
    const mayDelete =
      message.userAccountId === session.userId ||
      session.world.membership(chat.club, session.userId)?.isAdministrator;
    refuseUnless(mayDelete, 'You can only delete your own messages');
    if (!isDeletedMessage(message)) {
      hide(access, message, session);
      // If the message was sent to many people, delete all copies.
      const everywhere = new Session(session.world, session.userId, session.club);
      for (const [copy, where] of chats.copiesOf(message)) {
        hide({ chats, chat: where }, copy, everywhere);
      }
    }
    return { conversationMessage: chats.showMessage(chat, message, session.userId) };
  }),

  deliveredMessage: allow('account', ({ conversationMessageId, ...key }, session) => {
    const access = openToRead(key, session);
    const { conversationMessageId: id } = seenMessage(session, access, conversationMessageId);
    const deliveredTimestamp = Date.now();
    access.chats.markAsDelivered(access.chat, access.ownMember, id, deliveredTimestamp);
    const receipt = { ...presence(access), conversationMessageId: id, deliveredTimestamp };
    pushToChat(access, session, 'deliveredMessage', () => receipt);
    return {};
  }),
  viewedMessage: allow('account', ({ conversationMessageId, ...key }, session) => {
    const access = openToRead(key, session);
    const { conversationMessageId: id } = seenMessage(session, access, conversationMessageId);
    const viewedTimestamp = Date.now();
    const { chats, chat, ownMember } = access;
    const { world, club, userId } = session;
    chats.markAsViewed(chat, ownMember, id, viewedTimestamp);
    // The request may have waited on the device. If the person has marked the conversation as unread since then, it
    // stays unread.
    if ((chat.markedUnreadAt.get(userId) ?? 0) <= session.requestedAt) {
      chat.markedUnreadAt.delete(userId);
    }
    chat.lastReadAt.set(userId, viewedTimestamp);
    const receipt = { ...presence(access), conversationMessageId: id, viewedTimestamp };
    pushToChat(access, session, 'viewedMessage', () => receipt);
    // The request may have waited for a network. So tell all devices of the person how many messages are unread now,
    // also the one that sent it.
    const { newMessages = 0, latestMessageId } = chats.show(chat, userId);
    const counted = { newMessages, countedId: latestMessageId ?? 0 };
    world.push('viewedMessage', club, { ...receipt, counted }, [userId]);
    return {};
  }),
  openedConversation: allow('account', (key, session) => {
    const access = openToRead(key, session);
    pushToChat(access, session, 'openedConversation', () => presence(access));
    return { conversationUsers: access.chats.show(access.chat, session.userId).conversationUsers };
  }),
  typingMessage: allow('account', (key, session) => {
    const access = openToWrite(key, session);
    pushToChat(access, session, 'typingMessage', () => presence(access));
    return {};
  }),
};

function hide(
  { chats, chat }: Pick<ChatAccess, 'chats' | 'chat'>,
  message: StoredMessage,
  session: Session,
): void {
  if (isDeletedMessage(message)) return;

  const now = Date.now();
  Object.assign(message, { deleted: now, deletorId: session.userId });
  chat.messageChangeTimes.set(message.conversationMessageId, now);
  chat.editedAt = now;
  pushToChat({ chats, chat }, session, 'sendMessage', (userId) => chats.showMessage(chat, message, userId));
}

const presence = ({ chat, ownMember }: ChatAccess) => ({
  conversationId: chat.record.conversationId,
  userAccountId: ownMember.userAccountId,
});

/** Finds a message that the person may read in this conversation. */
function seenMessage({ userId }: Session, { chats, chat }: ChatAccess, named: UntrustedId): StoredMessage {
  const found = chats
    .messagesVisibleTo(chat, userId)
    .find((other) => matchesId(named, other.conversationMessageId));
  refuseUnless(found, 'We can’t find this message');
  return found;
}

type Outgoing = WithUntrustedIds<OutgoingMessage>;

/** Selects the fields that the sender may set. The server sets all others. */
function content(message: Outgoing, session: Session): NewMessage {
  const { message: text, sentLocal, localId, toBot } = message;
  const attachments = message.attachments.map((attachment) => {
    const { attachmentLocalId, localId: fileLocalId } = attachment;
    return { ...attachedFile(session, attachment), attachmentLocalId, localId: fileLocalId };
  });
  return {
    userAccountId: session.userId,
    message: text,
    sentLocal,
    localId,
    attachments,
    toBot,
  };
}

function post(message: Outgoing, session: Session): SentMessage {
  const access = openToRead(message, session);
  const { chat, ownMember } = access;
  const isGoodbye = saysGoodbye(message, access);
  refuseUnless(isInChat(ownMember) || isGoodbye, 'You are no longer in this conversation');
  refuseUnless(
    isGoodbye || canWriteIn(chat.record, session.userId),
    'Only the sender of this broadcast can write here',
  );
  const { quotedMessageId } = message;
  const quoted = isMissingId(quotedMessageId) ? undefined : seenMessage(session, access, quotedMessageId!);
  const more = {
    quotedMessageId: quoted?.conversationMessageId ?? -1,
    statusMessage: message.statusMessage === true,
  };
  refuseUnless(
    !more.statusMessage || isSo(message.message, access),
    'This didn’t happen in this conversation',
  );
  return deliver(access, session, { ...content(message, session), ...more });
}

/** Checks that a status message is true, because it appears as a fact and not as somebody’s words. */
function isSo(text: string, { chat: { record, members }, ownMember }: ChatAccess): boolean {
  const [, word, detail = ''] = /^(\w+)(?: ([^]*))?$/.exec(text) ?? [];
  const named = members.filter(({ firstName }) => firstName === detail);
  switch (word) {
    case ChatStatusMessage.autoGenerated:
    case ChatStatusMessage.createdGroupChat:
    case ChatStatusMessage.changedGroupImage:
      return !detail;
    case ChatStatusMessage.leftTheGroup:
      return !detail && !isInChat(ownMember);
    case ChatStatusMessage.changeGroupTitle:
      return detail === record.title;
    case ChatStatusMessage.addUserToGroup:
      return named.some(isInChat);
    case ChatStatusMessage.ejectedFromTheGroup:
      return named.some((one) => !isInChat(one));
    default:
      return false;
  }
}

/** Whether this is the message that somebody has left. The app sends it right after they have done so. */
function saysGoodbye({ message, statusMessage }: Outgoing, { ownMember }: ChatAccess): boolean {
  const isGoodbye = statusMessage && message === ChatStatusMessage.leftTheGroup;
  return isGoodbye && Date.now() - ownMember.removedDateTimestamp < MINUTE_MS;
}

/**
 * Finds a message that was already sent. A device that got no answer sends it again, even if the server has restarted
 * meanwhile.
 */
const sentBefore = (chat: Chat, { userAccountId, sentLocal, message }: NewMessage) =>
  chat.messages.find(
    (one) =>
      !!sentLocal &&
      one.sentLocal === sentLocal &&
      one.userAccountId === userAccountId &&
      one.message === message,
  );

function deliver(
  access: Pick<ChatAccess, 'chats' | 'chat'>,
  session: Session,
  message: NewMessage,
): SentMessage {
  const { chats, chat } = access;
  const known = sentBefore(chat, message);
  if (known) return answerFor(known);

  const sent = chats.addMessage(chat, message);
  const shown = (userId: number) => chats.showMessage(chat, sent, userId);
  pushToChat(access, session, 'sendMessage', shown);
  if (sent.statusMessage && sent.message.startsWith(ChatStatusMessage.ejectedFromTheGroup)) {
    const ejected = chat.members.filter(
      ({ firstName, removedDateTimestamp }) =>
        removedDateTimestamp > Date.now() - MINUTE_MS && sent.message.endsWith(` ${firstName}`),
    );
    // People who were removed also get the message, because their chat may still be open.
    const ids = ejected.map(({ userAccountId }) => userAccountId);
    for (const id of ids) {
      session.push('sendMessage', shown(id), [id]);
    }
  }
  return answerFor(sent);
}

function answerFor(sent: StoredMessage): SentMessage {
  const { conversationId, sentLocal, conversationMessageId, previousMessageId, conversationUserId } = sent;
  return {
    conversationId,
    sentLocal,
    conversationMessageId,
    previousMessageId,
    conversationUserId,
    sentTimestamp: sent.sentTimestamp,
    attachments: sent.attachments,
  };
}

const isSupport = ({ club, user }: Session) => club === support.club && !!user.isSupportUser;

/** The people among these ids who have a conversation with the support. The support itself counts, too. */
function writersToSupport(chats: Chats, named: readonly UntrustedId[]): number[] {
  const isAsked = matchesAnyId(named);
  const there = chats.visibleTo(support.userAccountId).filter(({ club }) => club === support.club);
  const ids = there.flatMap(({ members }) => members.map(({ userAccountId }) => userAccountId));
  return [...new Set([support.userAccountId, ...ids])].filter(isAsked);
}

/**
 * Sends a message to each person in a one-to-one chat. The sender also gets a conversation with all messages to this
 * list.
 */
function postToEach(
  message: Outgoing,
  userAccountIds: readonly UntrustedId[],
  session: Session,
  { listName, copyViaEmail, linkedTeamIds, chosenIds, eventFixtureId }: WithUntrustedIds<BroadcastList> = {},
): SentMessage {
  const { world, club, userId, member } = session;
  const chats = chatsOf(world);
  const members = reachableMembersAmong(session, userAccountIds);
  // Support staff write to people who aren’t in their own club.
  const asked = isSupport(session)
    ? writersToSupport(chats, userAccountIds)
    : members.map((one) => one.userAccountId);
  // People can send a message only to themselves to see what it looks like.
  const isTest = userAccountIds.length > 0 && userAccountIds.every((named) => matchesId(named, userId));
  const people = isTest ? asked : asked.filter((id) => id !== userId);
  refuseUnless(userAccountIds.length, 'Choose who should get this message');
  // Some people on the list may have left the club. The others still get the message.
  refuseUnless(people.length, 'None of these people are in the club any more');
  const missed = new Set(userAccountIds).size - asked.length;
  // Only current teams count. People who shared a team in an earlier season may never have met.
  const teams = new Set(member.roles.map(({ teamId }) => teamId).filter((id) => world.teams.has(id)));
  const near = members.every(
    (one) =>
      one.userAccountId === userId ||
      one.isAdministrator ||
      one.isTreasurer ||
      one.roles.some(({ teamId }) => teams.has(teamId)),
  );
  refuseUnless(
    session.canPlanEvents ||
      near ||
      people.length === 1 ||
      people.every((id) => canRequestPayment(session, id)) ||
      haveCheckedIn(session, people),
    'Only managers can write to many people outside their teams',
  );

  const written = content(message, session);
  const isList = isTest || people.length > 1 || !!listName;
  const title = isTest ? 'Test messages' : listName || 'Broadcasts';
  const access = { chats, chat: isList ? outbox(chats, session, people, title) : undefined };
  if (access.chat) {
    const known = access.chat.record.linkedTeams?.map(({ contactLabelId }) => contactLabelId) ?? [];
    const own = world.teamsOf(club).map(({ teamId }) => teamId);
    const isLinked = matchesAnyId(linkedTeamIds);
    if (listName && !isTest) {
      // Older versions of the app don’t say which members were chosen one by one. Then everybody counts as chosen.
      const isChosen = chosenIds ? matchesAnyId(chosenIds) : () => true;
      access.chat.record.sentTo = people;
      access.chat.record.chosen = { teamIds: own.filter(isLinked), memberIds: people.filter(isChosen) };
    }
    access.chat.record.linkedTeams = own
      .filter((id) => known.includes(id) || isLinked(id))
      .map((contactLabelId) => ({ contactLabelId }));
  }
  const record = access.chat && (sentBefore(access.chat, written) ?? chats.addMessage(access.chat, written));
  const marks = record && {
    broadcastMessage: true,
    broadcastConversationMessageId: record.conversationMessageId,
  };
  if (record) {
    chats.broadcasts.set(record.conversationMessageId, record);
  }
  const willing = withoutMutedMembers(session, eventFixtureId, people);
  const guardians = (id: number) => chats.withGuardians(club, [id], true).slice(1);
  // A child who can’t sign in needs no message if all its guardians get one themselves.
  const isCovered = (id: number) => {
    const { email, mobiles } = world.accounts.get(id) ?? {};
    const readers = guardians(id);
    return !email && !mobiles?.length && readers.length > 0 && readers.every((one) => willing.includes(one));
  };
  const apart = willing.filter((id) => !isCovered(id));
  // Guardians read the message in their child’s chat, so they don’t need a second one.
  const readsAlong = new Set(apart.flatMap(guardians));
  const reached = isTest ? [] : apart.filter((id) => !readsAlong.has(id));
  const places = reached.map((id) => findOrStartOneToOneChat(chats, session, id));
  const sent = places.map((chat) => deliver({ chats, chat }, session, { ...written, ...marks }));
  if (copyViaEmail) {
    mailCopies(session, willing, written, places);
  }
  const reach = { sentTo: people.length, missed };
  if (!record) return { ...(sent[0] as SentMessage), ...reach };

  const own = chats.showMessage(access.chat as Chat, record, userId);
  session.push('sendMessage', own, [userId]);
  return { ...(sent[0] as SentMessage), ...own, ...reach };
}

function mailCopies(
  session: Session,
  wanted: readonly number[],
  { message = '', attachments = [] }: Partial<Pick<NewMessage, 'message' | 'attachments'>>,
  chats: readonly Chat[],
): void {
  const all = chatsOf(session.world);
  // People who have blocked the sender get no email, either.
  const shut = new Set(
    chats.flatMap((chat) =>
      chat.members.map(({ userAccountId }) => userAccountId).filter((id) => all.isBlockedBy(chat, id)),
    ),
  );
  const userIds = wanted.filter((id) => !shut.has(id));
  if (!userIds.length) return;

  const { sketches, sessions } = all;
  const files = attachments.map(({ contentType, contentId }) =>
    (contentType === 'SessionEntity' ? sessions : sketches).get(contentId),
  );
  const copy = {
    from: safeName(fullName(session.user)),
    // The text isn’t HTML yet, so its line breaks have to be converted.
    text: markupToText(message.replaceAll('\n', '<br>')),
    files: files.flatMap((file) => file?.title || []),
  };
  const places = new Map(
    chats.flatMap(({ record, members }) =>
      members.filter(isInChat).map((one) => [one.userAccountId, record.conversationId]),
    ),
  );
  const readers = recipientsOf(session, userIds, { unlessStopped: 'stopBrivelNewMessageTimestamp' }).filter(
    (reader) => {
      const place = places.get(reader.id);
      const link = place && `${session.world.origin}/app/chats/open/${place}`;
      return reader.send(copyLetter, { ...copy, ...(link && { link }) });
    },
  );
  const reached = [...new Set(readers.flatMap(({ concernedUserIds }) => concernedUserIds))];
  const { title } = session.clubRecord;
  const kept = { name: '…', address: '', isForReader: true, children: [], club: title };
  const { subject, text } = copyLetter[websiteLanguage(session.clubRecord)]({ ...copy, ...kept });
  keepLetter(session, { to: userIds, reached, subject, text });
}

/** The conversation in which a sender finds what they have sent to many people. */
function outbox(chats: Chats, { userId, club }: Session, people: number[], title: string): Chat {
  const known = [...chats.all.values()].find(
    ({ record, club: other, members }) =>
      // A news channel may have the same title, but other people read it.
      isSentBroadcastCopy(record, members) &&
      record.creatorId === userId &&
      other === club &&
      record.title === title,
  );
  const chat = known ?? chats.startChat(club, [userId], { title, broadcast: true });
  chat.record.description = `${people.length}`;
  return chat;
}

/** Finds or starts the one-to-one chat with somebody. The guardians of a child are added. */
export function findOrStartOneToOneChat(
  chats: Chats,
  { world, club, userId }: Session,
  otherId: number,
): Chat {
  const pair = [userId, otherId];
  const people = chats.withGuardians(club, pair, true);
  const known = [...chats.all.values()].find((chat) => {
    const { record, members, club: other } = chat;
    if (other !== club || record.conversationType !== 'Standard') return false;

    const isIn = (id: number) => members.some(({ userAccountId }) => userAccountId === id);
    if (!pair.every(isIn)) return false;

    // First remove people who are no longer the child’s guardians.
    chats.removeGuardiansOfAdults([chat]);
    const concerned = members.filter((member) => isInChat(member) || member.primaryUser);
    return concerned.every(({ userAccountId }) => people.includes(userAccountId));
  });
  if (known) {
    // Somebody who was away from the club continues in the same conversation.
    if (!known.members.every(isInChat)) {
      for (const id of people) {
        chats.addMember(known, id);
      }
    }
    return known;
  }

  const chat = chats.startChat(club, people, {
    conversationType: 'Standard',
    creatorId: userId,
    description: 'individual chat',
    image: world.personIn(club, otherId)?.portraitSource ?? '',
  });
  for (const member of chat.members) {
    if (chats.isChild(club, member.userAccountId)) {
      member.primaryUser = true;
    }
  }
  return chat;
}
