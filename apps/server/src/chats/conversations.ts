import { canWriteIn, isSentBroadcastCopy } from '@common/conversations';
import { fullName } from '@common/members';
import { websiteLanguage } from '@common/site-pages';
import type { ChatsMethods, ConversationUser, NewConversation } from '@common/wire/chats';
import { acceptedMembersAmong, member, team } from '../contacts/record-access';
import { directoryOf } from '../contacts/state';
import { event } from '../events/record-access';
import { calendarOf, linkChatToEvent, membersOfTeams, selectedUserIdsOf } from '../events/state';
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
import { LocaleFormatter, safeName, sendLetter, sendLetterToAddress } from '../letters';
import { isMissingId, matchesId } from '../record-access';
import { type ChatAccess, openToRead, openToWrite } from './access';
import {
  type Chat,
  type Chats,
  isInChat,
  isOpenGroup,
  support,
  withoutPrivateMarks,
  withPrivateMarks,
} from './chats';
import { reportLetter } from './letters';
import { findOrStartOneToOneChat } from './messages';
import { chatsOf } from './state';

const MOST_MEMBERS = 256;
const onlySender = 'Only the sender of this broadcast can change it';

export const conversationHandlers: Handlers<ChatsMethods> = {
  syncConversations: allow('account', ({ syncTimestamp, clubs }, { world, userId }) => {
    const chats = chatsOf(world);
    return {
      conversations: chats
        .visibleTo(userId)
        .filter((chat) => Math.max(chat.editedAt, chat.lastReadAt.get(userId) ?? 0) >= syncTimestamp)
        .filter((chat) => clubs.includes(chats.clubFor(chat, userId)))
        .map((chat) => chats.show(chat, userId)),
    };
  }),

  getConversation: allow('account', (key, session) => {
    comeToMatch(key.conversationId, session);
    const { chats, chat } = openToRead(key, session);
    return chats.show(chat, session.userId);
  }),

  createConversation: allow('account', (wish, session) => {
    const chats = chatsOf(session.world);
    const chat = session.club === support.club ? supportChat(chats, session) : create(chats, wish, session);
    const { conversationId, conversationHash } = chat.record;
    return { localId: wish.localId, conversationId, conversationHash };
  }),

  updateConversation: allow('account', ({ conversationId: asked, title, description }, session) => {
    const { chat } = openToWrite({ conversationId: asked }, session);
    const { conversationId } = chat.record;
    refuseUnless(canWriteIn(chat.record, session.userId), onlySender);
    refuseUnless(chat.record.conversationType !== 'Standard', 'Only groups have a title');
    refuseUnless(title.trim(), 'Please give the conversation a title');
    Object.assign(chat.record, { title: title.trim(), description });
    chat.editedAt = Date.now();
    return { conversationId };
  }),

  conversationAddUser: allow('account', ({ targetUserAccountId, ...key }, session) => {
    const { chats, chat } = openToWrite(key, session);
    const isOpen = isOpenGroup(chat) && !isSentBroadcastCopy(chat.record, chat.members);
    refuseUnless(isOpen, 'Nobody can be added to this conversation');
    refuseUnless(canWriteIn(chat.record, session.userId), onlySender);
    const [added] = acceptedMembersAmong({ world: session.world, club: chat.club }, [targetUserAccountId]);
    refuseUnless(added, 'We can’t find this member');
    const isIn = chat.members.some((one) => one.userAccountId === added.userAccountId && isInChat(one));
    const { firstName = '' } = session.world.personIn(chat.club, added.userAccountId) ?? {};
    refuseUnless(!isIn, `${firstName} is already in this conversation`);
    refuseUnless(chat.members.filter(isInChat).length < MOST_MEMBERS, 'Chats are limited to 256 users');
    chats.addMember(chat, added.userAccountId);
    const family = chats.withGuardians(chat.club, [added.userAccountId], true);
    const [conversationUser, ...guardianConversationUsers] = family.flatMap((id) =>
      chat.members.filter(({ userAccountId }) => userAccountId === id).map(withoutPrivateMarks),
    ) as [ConversationUser];
    return { conversationUser, guardianConversationUsers };
  }),

  conversationRemoveUser: allow('account', ({ targetUserAccountId, ...key }, session) => {
    const { chats, chat } = openToWrite(key, session);
    refuseUnless(isOpenGroup(chat), 'Nobody can leave this conversation');
    const leaving = chat.members.find(({ userAccountId }) => matchesId(targetUserAccountId, userAccountId));
    refuseUnless(leaving && isInChat(leaving), 'We can’t find this member');
    const leaves = leaving.userAccountId === session.userId;
    refuseUnless(leaves || canWriteIn(chat.record, session.userId), onlySender);
    chats.removeMember(chat, leaving);
    return { conversationUser: withoutPrivateMarks(leaving) };
  }),

  reportConversation: allow('account', ({ conversationId, description }, session) => {
    const { chat } = openToRead({ conversationId }, session);
    const { world, user, userId } = session;
    const { record, members } = chat;
    const isApart = record.conversationType === 'Standard';
    const administrators = world.members(chat.club).filter(({ isAdministrator }) => isAdministrator);
    // The report may be about one of the administrators, so those in the conversation don’t get it.
    const outside = administrators.filter(
      (one) => !members.some(({ userAccountId }) => userAccountId === one.userAccountId),
    );
    const { addresses } = directoryOf(world);
    // Like a reported post, the report only goes to the safeguarding officer, if there is one.
    const officers = outside.filter(
      ({ addressId }) => addresses.get(addressId)?.clubAccesses?.roleRef === 'safeGuarding',
    );
    const names = members.flatMap(({ userAccountId: id }) => {
      const account = id === userId ? undefined : world.accounts.get(id);
      return account ? safeName(fullName(account)) : [];
    });
    const club = world.clubs.get(chat.club) ?? session.clubRecord;
    const sender = { world, club: chat.club, userId };
    const report = {
      from: safeName(fullName(user)),
      title: (!isApart && record.title) || LocaleFormatter.of(club).list(names),
      text: description,
    };
    // If no safeguarding officer can be reached, the administrators are told. If that fails, too, Brivel’s support is.
    const isTold = [officers, isApart ? outside : administrators].some((readers) => {
      const ids = readers.map(({ userAccountId }) => userAccountId);
      return sendLetter(sender, ids, reportLetter, report).length > 0;
    });
    if (!isTold) {
      const { email = '' } = world.accounts.get(support.userAccountId) ?? {};
      sendLetterToAddress(sender, email, websiteLanguage(club), reportLetter, report, true);
    }
    return { conversationReported: true };
  }),

  toggleArchiveConversation: allow('account', ({ overrideToggle, ...key }, session) => {
    const access = openToRead(key, session);
    const isArchived = (access.ownMember.archivedTimestamp ?? -1) > -1;
    const archive = overrideToggle === -1 ? !isArchived : overrideToggle === 1;
    return mark(access, session, { archivedTimestamp: archive ? Date.now() : -1 });
  }),
  muteConversation: allow('account', ({ muteUntil, silenceConversation, ...key }, session) =>
    mark(openToRead(key, session), session, { muteUntilTimestamp: muteUntil, silent: silenceConversation }),
  ),
  toggleSilenceConversation: allow('account', ({ silenceConversation, ...key }, session) =>
    mark(openToRead(key, session), session, { silent: silenceConversation }),
  ),
  markUnread: allow('account', ({ conversationId }, session) => {
    const access = openToRead({ conversationId }, session);
    access.chat.markedUnreadAt.set(session.userId, session.requestedAt);
    return mark(access, session, {});
  }),
};

/** Changes a person’s private marks on all their devices. */
function mark(
  { chats, chat, ownMember }: ChatAccess,
  session: Session,
  marks: Partial<ChatAccess['ownMember']>,
) {
  Object.assign(ownMember, marks);
  chat.editedAt = Date.now();
  const conversationUser = withPrivateMarks(ownMember);
  const { newMessages = 0 } = chats.show(chat, session.userId);
  session.push('markedConversation', { conversationUser, newMessages }, [session.userId]);
  return { conversationUser };
}

/** Lets invited managers of a match into its chat, even if somebody else started it. */
function comeToMatch(named: UntrustedId, session: Session): void {
  const { world, club, userId } = session;
  const chats = chatsOf(world);
  const chat = [...chats.all.values()]
    .filter((one) => one.club === club)
    .find(({ record }) => matchesId(named, record.conversationId));
  if (!chat || chat.members.some((one) => one.userAccountId === userId)) return;

  const calendar = calendarOf(world, club);
  const match = calendar.events.get(chat.record.eventFixtureId ?? 0);
  const isAsked = match && calendar.inviteesOf(match).has(userId);
  if (isAsked && new EventView(session).canManage(match)) {
    chats.addMember(chat, userId);
  }
}

function supportChat(chats: Chats, { userId }: Session): Chat {
  const known = chats
    .visibleTo(userId)
    .find(({ club, record }) => club === support.club && record.conversationType === 'Standard');
  const people = [userId, support.userAccountId];
  return (
    known ?? chats.startChat(support.club, people, { conversationType: 'Standard', title: 'Brivel Support' })
  );
}

function create(chats: Chats, wish: WithUntrustedIds<NewConversation>, session: Session): Chat {
  const { world, club, userId } = session;
  refuseUnless(!session.member.waiting, 'The club has to accept you first');
  const isOther = (named: UntrustedId) => !matchesId(named, userId);
  const others = wish.userAccountIds.filter(isOther);
  const isStandard = !wish.conversationType && !wish.contactLabelIds?.length;
  if (isStandard && others.length === 1) {
    return findOrStartOneToOneChat(chats, session, member(session, others[0], 'see').userAccountId);
  }

  const labels = (wish.contactLabelIds ?? []).map((named) => team(session, named, 'see').teamId);
  const match = isMissingId(wish.eventFixtureId) ? undefined : event(session, wish.eventFixtureId, 'see');
  const { checkExisting, title, image } = wish;
  const known = [...chats.all.values()].find(({ record, club: other }) => {
    if (other !== club || !checkExisting) return false;
    if (match) return record.eventFixtureId === match.eventFixtureId;
    const found = record.labels?.map(({ contactLabelId }) => contactLabelId);
    return !!labels.length && found?.length === labels.length && found.every((id) => labels.includes(id));
  });
  if (known) {
    refuseUnless(
      known.members.some((one) => one.userAccountId === userId && isInChat(one)),
      'You are not in this conversation',
    );
    return known;
  }

  for (const id of labels) {
    const isOn = session.member.roles.some(({ teamId }) => teamId === id) || session.canManageTeam(id);
    refuseUnless(isOn, 'Only members of a team can start its chat');
  }
  const picked = match ? selectedUserIdsOf({ world, club }, match.eventFixtureId) : [];
  if (match) {
    const mayStart = picked.some((id) => session.canActFor(id)) || new EventView(session).canManage(match);
    refuseUnless(mayStart, 'Only the team of the event can start its chat');
  }
  const asked = acceptedMembersAmong(session, others);
  // Some of the chosen people may have left the club meanwhile. The others still get their group.
  refuseUnless(asked.length || !others.length, 'We can’t find this member');
  const onTeams = membersOfTeams({ world, club }, labels, true);
  const chosen = [...asked, ...onTeams].map(({ userAccountId }) => userAccountId);
  const people = [userId, ...chosen, ...picked];
  if (chats.withGuardians(club, people, !labels.length && !match).length > MOST_MEMBERS) {
    throw new Refusal('Too many people in the chat', { message: '256 users' });
  }

  const chat = chats.startChat(club, people, {
    title,
    ...(image && { image }),
    creatorId: userId,
    conversationType: match ? 'SelectedTeam' : 'Group',
    labels: labels.length ? labels.map((contactLabelId) => ({ contactLabelId })) : null,
    ...(match && { eventFixtureId: match.eventFixtureId }),
  });
  if (match) {
    linkChatToEvent({ world, club }, match.eventFixtureId, chat.record.conversationId);
  }
  return chat;
}
