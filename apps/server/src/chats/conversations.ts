import { canWriteIn, isDeletedMessage, isInConversation, isSentBroadcastCopy } from '@common/conversations';
import { fullName } from '@common/members';
import { websiteLanguage } from '@common/site-pages';
import type { ChatsMethods, ConversationUser, NewConversation } from '@common/wire/chats';
import { acceptedMembersAmong, member as openMember, team as openTeam } from '../contacts/record-access';
import { membersOfTeams } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import { support } from '../demo/clubs';
import { event as openEvent } from '../events/record-access';
import { calendarOf, linkChatToEvent, selectedUserIdsOf, type StoredEvent } from '../events/state';
import { EventView } from '../events/view';
import {
  allow,
  type Handlers,
  Refusal,
  refuseUnless,
  type Session,
  type UntrustedId,
  type WithUntrustedIds,
} from '../handlers';
import {
  type Language,
  LocaleFormatter,
  recipientsOf,
  safeName,
  sendLetter,
  sendLetterToAddress,
} from '../letters';
import { refuseToBeAloneWithChild } from '../protection/adults-and-children';
import { hasBlocked } from '../protection/blocked-people';
import { relativeIdsOf } from '../protection/relatives';
import { type DeepReadonly, isMissingId, matchesId } from '../record-access';
import type { Member, World } from '../world';
import { type ChatAccess, openToRead, openToWrite } from './access';
import {
  type Chat,
  type ChatMember,
  findMember,
  hasChosenMembers,
  isOpenGroup,
  isUserInChat,
  type StoredMessage,
  writersOf,
} from './chat-records';
import { type Chats, withoutPrivateMarks, withPrivateMarks } from './chats';
import { reportLetter } from './letters';
import { openOneToOneChat, refuseToWriteToChildAlone } from './messages';
import { chatsOf } from './state';

const MAX_MEMBERS = 256;
const ONLY_SENDER_MESSAGE = 'Only the sender of this broadcast can change it';

/** This doesn’t say that the member has blocked the person, who may be angry about it. */
const cannotAddMessage = (firstName: string) =>
  `You can’t add ${firstName} to a group. If they need to be in it, please ask a coach or an administrator.`;

export const conversationHandlers: Handlers<ChatsMethods> = {
  syncConversations: allow('account', ({ syncTimestamp, clubs }, { world, userId }) => {
    const chats = chatsOf(world);
    const changedChats = chats.visibleTo(userId).filter((chat) => {
      const lastReadAt = chat.lastReadAt.get(userId) ?? 0;
      return Math.max(chat.editedAt, lastReadAt) >= syncTimestamp;
    });
    const requestedChats = changedChats.filter((chat) => clubs.includes(chats.clubFor(chat, userId)));
    return { conversations: requestedChats.map((chat) => chats.show(chat, userId)) };
  }),

  getConversation: allow('account', (key, session) => {
    addManagerToMatchChat(key.conversationId, session);
    const { chats, chat } = openToRead(key, session);
    return chats.show(chat, session.userId);
  }),

  createConversation: allow('account', (request, session) => {
    const chats = chatsOf(session.world);
    const chat =
      session.club === support.club
        ? findOrStartSupportChat(chats, session)
        : findOrStartChat(chats, request, session);
    const { conversationId, conversationHash } = chat.record;
    return { localId: request.localId, conversationId, conversationHash };
  }),

  updateConversation: allow('account', ({ conversationId: requestedId, title, description }, session) => {
    const access = openToWrite({ conversationId: requestedId }, session);
    const { chat } = access;
    refuseUnless(canWriteIn(chat.record, session.userId), ONLY_SENDER_MESSAGE);
    refuseToWriteToChildAlone(access, session);
    refuseUnless(chat.record.conversationType !== 'Standard', 'Only groups have a title');
    // Everybody in the group reads the title, also people who have blocked this member.
    refuseUnless(
      access.chats.visibility.canReachEverybody(chat, session.userId),
      'You can’t rename this group',
    );
    refuseUnless(title.trim(), 'Please give the conversation a title');
    Object.assign(chat.record, { title: title.trim(), description });
    chat.editedAt = Date.now();
    return { conversationId: chat.record.conversationId };
  }),

  conversationAddUser: allow('account', ({ targetUserAccountId, ...key }, session) => {
    const { chats, chat } = openToWrite(key, session);
    const canGrow = isOpenGroup(chat) && !isSentBroadcastCopy(chat.record, chat.members);
    refuseUnless(canGrow, 'Nobody can be added to this conversation');
    refuseUnless(canWriteIn(chat.record, session.userId), ONLY_SENDER_MESSAGE);

    const { world } = session;
    const { club } = chat;
    const [newMember] = acceptedMembersAmong({ world, club }, [targetUserAccountId]);
    refuseUnless(newMember, 'We can’t find this member');
    const { userAccountId } = newMember;
    const { firstName = '' } = world.personIn(club, userAccountId) ?? {};
    refuseUnless(!isUserInChat(chat, userAccountId), `${firstName} is already in this conversation`);
    refuseUnless(!hasBlocked(world, userAccountId, session.userId), cannotAddMessage(firstName));
    const memberCount = chat.members.filter(isInConversation).length;
    refuseUnless(memberCount < MAX_MEMBERS, 'Chats are limited to 256 users');

    chats.addMember(chat, userAccountId);
    const familyIds = chats.guardians.withGuardians(club, [userAccountId], { isByChoice: true });
    const [conversationUser, ...guardianConversationUsers] = familyIds
      .flatMap((id) => findMember(chat, id) ?? [])
      .map(withoutPrivateMarks) as [ConversationUser];
    return { conversationUser, guardianConversationUsers };
  }),

  conversationRemoveUser: allow('account', ({ targetUserAccountId, ...key }, session) => {
    const { chats, chat } = openToWrite(key, session);
    refuseUnless(isOpenGroup(chat), 'Nobody can leave this conversation');
    const member = chat.members.find(({ userAccountId }) => matchesId(targetUserAccountId, userAccountId));
    refuseUnless(member && isInConversation(member), 'We can’t find this member');
    const isLeavingThemselves = member.userAccountId === session.userId;
    refuseUnless(isLeavingThemselves || canWriteIn(chat.record, session.userId), ONLY_SENDER_MESSAGE);
    chats.removeMember(chat, member);
    chats.removeGuardiansOfFormerMember(chat, member.userAccountId);
    if (!isLeavingThemselves) {
      tellRemovedMember(session, chat, member.userAccountId);
    }
    return { conversationUser: withoutPrivateMarks(member) };
  }),

  reportConversation: allow('account', ({ conversationId, description }, session) => {
    const { chat, ownMember } = openToRead({ conversationId }, session);
    const earlierReports = chat.reportedAt.get(session.userId) ?? [];
    chat.reportedAt.set(session.userId, [...earlierReports, Date.now()]);
    if (!hasChosenMembers(chat)) {
      for (const { userAccountId } of findReportReaders(session.world, chat, session.userId).flat()) {
        chat.readableFrom.set(userAccountId, ownMember.joinedDateTimestamp);
      }
    }
    sendReport(session, chat, description);
    return { conversationReported: true };
  }),

  toggleArchiveConversation: allow('account', ({ overrideToggle, ...key }, session) => {
    const access = openToRead(key, session);
    const isArchived = (access.ownMember.archivedTimestamp ?? -1) > -1;
    const isToggled = overrideToggle === -1;
    const willBeArchived = isToggled ? !isArchived : overrideToggle === 1;
    return changePrivateMarks(access, session, { archivedTimestamp: willBeArchived ? Date.now() : -1 });
  }),

  muteConversation: allow('account', ({ muteUntil, silenceConversation, ...key }, session) =>
    changePrivateMarks(openToRead(key, session), session, {
      muteUntilTimestamp: muteUntil,
      silent: silenceConversation,
    }),
  ),

  toggleSilenceConversation: allow('account', ({ silenceConversation, ...key }, session) =>
    changePrivateMarks(openToRead(key, session), session, { silent: silenceConversation }),
  ),

  markUnread: allow('account', ({ conversationId }, session) => {
    const access = openToRead({ conversationId }, session);
    access.chat.markedUnreadAt.set(session.userId, session.requestedAt);
    return changePrivateMarks(access, session, {});
  }),
};

/**
 * Changes a person’s private marks for a conversation, such as whether they have archived it. All of their devices are
 * told.
 */
function changePrivateMarks(access: ChatAccess, session: Session, changes: Partial<ChatMember>) {
  const { chats, chat, ownMember } = access;
  Object.assign(ownMember, changes);
  chat.editedAt = Date.now();
  const conversationUser = withPrivateMarks(ownMember);
  const { newMessages = 0 } = chats.show(chat, session.userId);
  session.push('markedConversation', { conversationUser, newMessages }, [session.userId]);
  return { conversationUser };
}

/**
 * Adds a manager of a match to its chat if they are invited to the match. This is needed if another manager has started
 * the chat.
 */
function addManagerToMatchChat(requestedId: UntrustedId, session: Session): void {
  const { world, club, userId } = session;
  const chats = chatsOf(world);
  const chat = [...chats.all.values()]
    .filter((clubChat) => clubChat.club === club)
    .find(({ record }) => matchesId(requestedId, record.conversationId));
  if (!chat || findMember(chat, userId)) return;

  const calendar = calendarOf(world, club);
  const match = calendar.events.get(chat.record.eventFixtureId ?? 0);
  const isInvited = !!match && calendar.inviteesOf(match).has(userId);
  if (isInvited && new EventView(session).canManage(match)) {
    chats.addMember(chat, userId);
  }
}

/**
 * Tells somebody that they were removed from a group. Otherwise, they would go on relying on it, for example for a lift.
 * This doesn’t name who has removed them, because it may be a child that they have annoyed.
 */
function tellRemovedMember({ world, userId }: Session, { club, record }: Chat, userAccountId: number): void {
  const clubRecord = world.clubs.get(club);
  if (!clubRecord) return;

  const message = removalTexts[websiteLanguage(clubRecord)](safeName(record.title ?? ''));
  const directMessage = { message, targetUrl: `/app/chats/open/${record.conversationId}` };
  const recipients = recipientsOf({ world, club, userId: 0 }, [userAccountId]);
  // A mother who removes her own child already knows.
  for (const recipient of recipients.filter(({ id }) => id !== userId)) {
    recipient.notify('created', { contentType: 'DirectMessage', directMessage });
  }
}

const removalTexts: Record<Language, (title: string) => string> = {
  en: (title) =>
    `Somebody has removed you from ${title ? `the chat “${title}”` : 'a group chat'}. You won’t get its new messages.`,
  es: (title) =>
    `Alguien te ha quitado ${title ? `del chat «${title}»` : 'de un chat de grupo'}. Ya no recibirás sus mensajes nuevos.`,
};

/**
 * Sends a report about a conversation to the club’s safeguarding officer. If the officer can’t be reached, the report
 * goes to the administrators. If they can’t be reached either, it goes to Brivel’s support.
 */
function sendReport(session: Session, chat: Chat, description: string): void {
  const { world, user, userId } = session;
  const clubRecord = world.clubs.get(chat.club) ?? session.clubRecord;
  const formatter = LocaleFormatter.of(clubRecord);
  const sender = { world, club: chat.club, userId };
  const report = {
    from: safeName(fullName(user)),
    title: titleForReport(session, chat, formatter),
    text: description,
    guardians: formatter.list(namesOfGuardiansReadingAlong(session, chat)),
    picture: addressOfGroupPicture(session, chat),
    isTeamChat: !!chat.record.labels?.length && !chat.record.eventFixtureId,
    deletedMessages: quoteDeletedMessages(session, chat, formatter),
  };
  const isReceived = findReportReaders(world, chat, userId).some((readers) => {
    const readerIds = readers.map(({ userAccountId }) => userAccountId);
    return sendLetter(sender, readerIds, reportLetter, report).length > 0;
  });
  if (!isReceived) {
    const { email = '' } = world.accounts.get(support.userAccountId) ?? {};
    const language = websiteLanguage(clubRecord);
    const reportForSupport = { ...report, isTeamChat: false };
    sendLetterToAddress(sender, email, language, reportLetter, reportForSupport, { isKnownAddress: true });
  }
}

const MAX_QUOTED_MESSAGES = 10;

/**
 * Quotes the latest deleted messages that the person who reports the chat can no longer show to the club. Otherwise,
 * somebody could accuse a child, and delete it once everybody has read it.
 */
function quoteDeletedMessages({ world, userId }: Session, chat: Chat, formatter: LocaleFormatter): string[] {
  const chats = chatsOf(world);
  const isLost = (message: StoredMessage) =>
    isDeletedMessage(message) && !!message.message && !chats.showMessage(chat, message, userId).message;
  return chats.visibility
    .messagesVisibleTo(chat, userId)
    .filter(isLost)
    .slice(-MAX_QUOTED_MESSAGES)
    .map(({ userAccountId, sentTimestamp, message }) => {
      const writer = safeName(fullName(world.accounts.get(userAccountId) ?? {}));
      return `${writer}, ${formatter.day(sentTimestamp)}: “${message}”`;
    });
}

/** The address of the picture that somebody has given to a group. They may change it as soon as it is reported. */
function addressOfGroupPicture({ world }: Session, { record }: Chat): string {
  const { conversationType, image = '' } = record;
  const hasOwnPicture = conversationType !== 'Standard' && image.startsWith('/media/chats/');
  return hasOwnPicture ? `${world.origin}${image}` : '';
}

/** The names of the guardians who read what the club writes to the signed-in child. */
function namesOfGuardiansReadingAlong({ world, userId }: Session, { club }: Chat): string[] {
  const guardianIds = chatsOf(world).guardians.guardianIdsReadingAlong(club, userId, { isByChoice: true });
  return guardianIds.map((id) => safeName(fullName(world.accounts.get(id) ?? {})));
}

/** Whom a report may be about. The guardians who read along in a one-to-one chat aren’t accused of anything. */
function accusedMembers(chat: Chat, reporterId: number): ChatMember[] {
  const members = chat.record.conversationType === 'Standard' ? writersOf(chat) : chat.members;
  return members.filter(({ userAccountId }) => userAccountId !== reporterId);
}

/** The title of a group, or the names of the other people if it has none. */
function titleForReport({ world, userId }: Session, chat: Chat, formatter: LocaleFormatter): string {
  const { conversationType, title } = chat.record;
  const isGroup = conversationType !== 'Standard';
  if (isGroup && title) return title;

  const accounts = accusedMembers(chat, userId).flatMap(
    ({ userAccountId }) => world.accounts.get(userAccountId) ?? [],
  );
  return formatter.list(accounts.map((account) => safeName(fullName(account))));
}

/**
 * The people who can receive a report. The administrators only get it if no safeguarding officer can be reached. Nobody
 * who takes part in the conversation gets the report, because it may be about them. Nor does the family of the people
 * who may be accused: a girl may report the welfare officer’s husband.
 */
function findReportReaders(
  world: World,
  chat: Chat,
  reporterId: number,
): [officers: Member[], administrators: Member[]] {
  const accusedIds = accusedMembers(chat, reporterId).map(({ userAccountId }) => userAccountId);
  const isInvolved = (userId: number) => {
    const familyIds = relativeIdsOf(world, chat.club, userId);
    return !!findMember(chat, userId) || accusedIds.some((id) => familyIds.has(id));
  };
  const administrators = world
    .members(chat.club)
    .filter(({ isAdministrator, userAccountId }) => isAdministrator && !isInvolved(userAccountId));
  const { addresses } = directoryOf(world);
  const safeguardingOfficers = administrators.filter(
    ({ addressId }) => addresses.get(addressId)?.clubAccesses?.roleRef === 'safeGuarding',
  );
  return [safeguardingOfficers, administrators];
}

function findOrStartSupportChat(chats: Chats, { userId }: Session): Chat {
  const existingChat = chats
    .visibleTo(userId)
    .find(({ club, record }) => club === support.club && record.conversationType === 'Standard');
  if (existingChat) return existingChat;

  return chats.startChat(support.club, [userId, support.userAccountId], {
    conversationType: 'Standard',
    title: 'Brivel Support',
  });
}

type ChatRequest = WithUntrustedIds<NewConversation>;

function findOrStartChat(chats: Chats, request: ChatRequest, session: Session): Chat {
  const { club, userId } = session;
  refuseUnless(!session.member.waiting, 'The club has to accept you first');

  const otherIds = request.userAccountIds.filter((id) => !matchesId(id, userId));
  const isGroup = !!request.conversationType || !!request.contactLabelIds?.length || otherIds.length !== 1;
  if (!isGroup) {
    const otherMember = openMember(session, otherIds[0], 'see');
    return openOneToOneChat(chats, session, otherMember.userAccountId);
  }

  const teamIds = (request.contactLabelIds ?? []).map((id) => openTeam(session, id, 'see').teamId);
  const match = isMissingId(request.eventFixtureId)
    ? undefined
    : openEvent(session, request.eventFixtureId, 'see');
  const existingChat = request.checkExisting ? findGroup(chats, club, teamIds, match) : undefined;
  if (existingChat) {
    refuseUnless(isUserInChat(existingChat, userId), 'You are not in this conversation');
    return existingChat;
  }

  refuseUnlessOnTeams(session, teamIds);
  return startGroup(chats, request, session, { otherIds, teamIds, match });
}

/** Finds the chat of a match, or the chat that is for exactly these teams. */
function findGroup(
  chats: Chats,
  club: string,
  teamIds: readonly number[],
  match: DeepReadonly<StoredEvent> | undefined,
): Chat | undefined {
  const isForTeams = ({ record }: Chat) => {
    const labelIds = record.labels?.map(({ contactLabelId }) => contactLabelId) ?? [];
    const hasSameCount = teamIds.length > 0 && labelIds.length === teamIds.length;
    return hasSameCount && labelIds.every((id) => teamIds.includes(id));
  };
  const isWanted = (chat: Chat) =>
    match ? chat.record.eventFixtureId === match.eventFixtureId : isForTeams(chat);
  return [...chats.all.values()].find((chat) => chat.club === club && isWanted(chat));
}

function refuseUnlessOnTeams(session: Session, teamIds: readonly number[]): void {
  for (const teamId of teamIds) {
    const isOnTeam = session.member.roles.some((role) => role.teamId === teamId);
    refuseUnless(isOnTeam || session.canManageTeam(teamId), 'Only members of a team can start its chat');
  }
}

/** The people for whom a new group is meant: chosen members, whole teams, or the selected players of a match. */
interface GroupMembers {
  otherIds: readonly UntrustedId[];
  teamIds: readonly number[];
  match: DeepReadonly<StoredEvent> | undefined;
}

function startGroup(
  chats: Chats,
  { title, image }: ChatRequest,
  session: Session,
  groupMembers: GroupMembers,
): Chat {
  const { world, club, userId } = session;
  const { teamIds, match } = groupMembers;
  const memberIds = findGroupMemberIds(session, groupMembers);
  const isByChoice = !teamIds.length && !match;
  const readerIds = chats.guardians.withGuardians(club, memberIds, { isByChoice });
  if (readerIds.length > MAX_MEMBERS) {
    throw new Refusal('Too many people in the chat', { message: '256 users' });
  }
  if (isByChoice) {
    refuseToBeAloneWithChild(session, { club, readerIds, isBegunByChild: () => false });
  }

  const fields: Partial<Chat['record']> = {
    title,
    creatorId: userId,
    conversationType: match ? 'SelectedTeam' : 'Group',
    labels: teamIds.length ? teamIds.map((contactLabelId) => ({ contactLabelId })) : null,
  };
  if (image) {
    fields.image = image;
  }
  if (!match) return chats.startChat(club, memberIds, fields);

  const { eventFixtureId } = match;
  const chat = chats.startChat(club, memberIds, { ...fields, eventFixtureId });
  linkChatToEvent({ world, club }, eventFixtureId, chat.record.conversationId);
  return chat;
}

function findGroupMemberIds(session: Session, { otherIds, teamIds, match }: GroupMembers): number[] {
  const { world, club, userId } = session;
  const playerIds = match ? selectedUserIdsOf(session, match.eventFixtureId) : [];
  if (match) {
    const isPlayerOrParent = playerIds.some((id) => session.canActFor(id));
    const canStart = isPlayerOrParent || new EventView(session).canManage(match);
    refuseUnless(canStart, 'Only the team of the event can start its chat');
  }

  const chosenMembers = acceptedMembersAmong(session, otherIds);
  // Some of the chosen people may have left the club meanwhile. The group is still created for the others.
  refuseUnless(chosenMembers.length || !otherIds.length, 'We can’t find this member');
  const willingMembers = chosenMembers.filter((other) => !hasBlocked(world, other.userAccountId, userId));
  const [firstMember] = chosenMembers;
  refuseUnless(
    willingMembers.length || !firstMember,
    cannotAddMessage(world.personIn(club, firstMember?.userAccountId ?? 0)?.firstName ?? ''),
  );
  const teamMembers = membersOfTeams(session, teamIds, { includeTeamsBelow: true });
  const chosenIds = [...willingMembers, ...teamMembers].map(({ userAccountId }) => userAccountId);
  return [userId, ...chosenIds, ...playerIds];
}
