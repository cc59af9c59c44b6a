import { isDeletedMessage, isInConversation, wasMemberWhenSent } from '@common/conversations';
import { DAY_MS } from '@common/time';
import type {
  Attachment,
  Conversation,
  ConversationMessage,
  ConversationUser,
  PollQuestion,
  SessionData,
  SketchData,
} from '@common/wire/chats';
import { createHash } from 'node:crypto';
import { support } from '../demo/clubs';
import { type FileResponse, refuseUnless } from '../handlers';
import { hasBlocked } from '../protection/blocked-people';
import type { Member, RenamedTeam, World } from '../world';
import { ChatGuardians } from './chat-guardians';
import {
  Chat,
  ChatMember,
  findMember,
  guardiansIn,
  hasChosenMembers,
  isUserInChat,
  StoredMessage,
  writersOf,
} from './chat-records';
import { ChatVisibility } from './chat-visibility';

export type NewMessage = Partial<ConversationMessage> & { userAccountId: number };

/** After this time, an administrator who joins a team no longer sees what was written before a report. */
const TIME_TO_CHECK_REPORT_MS = 30 * DAY_MS;

/** All conversations of the server, with the polls and files in their messages. */
export class Chats {
  readonly all = new Map<number, Chat>();
  readonly polls = new Map<number, PollQuestion>();
  readonly sketches = new Map<number, SketchData>();
  readonly sessions = new Map<number, SessionData>();
  /** Messages that were sent to many people at once, as their sender sees them, by message id. */
  readonly broadcasts = new Map<number, StoredMessage>();
  /** Messages that were deleted because a child has taken back the photo in them. */
  readonly takenBackIds = new Set<number>();
  /** The pictures of groups, by file name. */
  readonly groupImages = new Map<string, FileResponse>();

  readonly guardians: ChatGuardians;
  readonly visibility: ChatVisibility;

  constructor(private readonly world: World) {
    this.guardians = new ChatGuardians(world);
    this.visibility = new ChatVisibility(world, this.guardians);
  }

  startChat(
    club: string,
    userIds: number[],
    fields: Partial<Chat['record']> = {},
    startedAt = Date.now(),
  ): Chat {
    const conversationId = this.world.nextId('conversation');
    const creatorId = fields.creatorId ?? userIds[0] ?? 0;
    const chat: Chat = {
      record: {
        conversationId,
        conversationHash: this.createConversationHash(conversationId, creatorId),
        title: '',
        description: '',
        image: 'groupHTML',
        creatorId,
        startDateTimestamp: startedAt,
        conversationType: 'Group',
        broadcast: false,
        labels: null,
        addressBookId: this.world.clubs.get(club)?.addressBookId ?? support.addressBookId,
        pinnedMessageId: null,
        ...fields,
      },
      club,
      members: [],
      messages: [],
      editedAt: startedAt,
      messageChangeTimes: new Map(),
      markedUnreadAt: new Map(),
      lastReadAt: new Map(),
      stateWhenLeft: new Map(),
      openedBy: new Set([creatorId]),
      reportedAt: new Map(),
      readableFrom: new Map(),
    };
    for (const userId of this.guardians.withGuardians(club, userIds, {
      isByChoice: hasChosenMembers(chat),
    })) {
      this.addOrBringBack(chat, userId, startedAt);
    }
    this.all.set(conversationId, chat);
    return chat;
  }

  private createConversationHash(conversationId: number, creatorId: number): string {
    const secret = `${this.world.sharedCredentialOf(creatorId)} ${conversationId}`;
    return createHash('sha256').update(secret).digest('hex').slice(0, 32);
  }

  /** Adds somebody to a conversation, or brings them back. The guardians of a child are added, too. */
  addMember(chat: Chat, userAccountId: number, addedAt = Date.now()): ChatMember {
    const familyIds = this.guardians.withGuardians(chat.club, [userAccountId], {
      isByChoice: hasChosenMembers(chat),
    });
    const isAnybodyNew = familyIds.some((id) => !isUserInChat(chat, id));
    const [addedMember] = familyIds.map((id) => this.addOrBringBack(chat, id, addedAt));
    if (isAnybodyNew) {
      this.pushJoinedAndLeftMembers(chat, familyIds);
    }
    return addedMember as ChatMember;
  }

  /**
   * Shows in open chats at once who has joined or left. In the chat of a team, people join and leave with the team, so
   * there is no message about it.
   */
  private pushJoinedAndLeftMembers(chat: Chat, changedUserIds: readonly number[]): void {
    const { club, members, record } = chat;
    const { conversationId } = record;
    const hasJoinedOrLeft = ({ userAccountId }: ChatMember) => changedUserIds.includes(userAccountId);
    const conversationUsers = members.filter(hasJoinedOrLeft).map(withoutPrivateMarks);
    // People who weren’t in the chat before or after this change mustn’t learn about it.
    const receiverIds = members
      .filter((member) => isInConversation(member) || hasJoinedOrLeft(member))
      .map(({ userAccountId }) => userAccountId)
      .filter((id) => !this.visibility.isBlockedBy(chat, id) && !this.visibility.isClosedFor(chat, id));
    this.world.push('movedInConversation', club, { conversationId, conversationUsers }, receiverIds);
  }

  private addOrBringBack(chat: Chat, userAccountId: number, addedAt: number): ChatMember {
    chat.editedAt = addedAt;
    chat.stateWhenLeft.delete(userAccountId);
    // The time of the last message may be slightly later than the current time. New members mustn’t see this message,
    // so they join after it.
    const lastSentAt = chat.messages.at(-1)?.sentTimestamp ?? 0;
    const joinedAt = Math.max(addedAt, lastSentAt);
    const existingMember = findMember(chat, userAccountId);
    if (!existingMember) {
      const newMember = this.createMember(chat, userAccountId, joinedAt);
      chat.members.push(newMember);
      return newMember;
    }

    if (!isInConversation(existingMember)) {
      // People who come back can read the messages from before they left, but not those from the time when they were
      // away.
      const absence = { from: existingMember.removedDateTimestamp, until: joinedAt };
      existingMember.absences = [...(existingMember.absences ?? []), absence];
      existingMember.removedDateTimestamp = -1;
    }
    return existingMember;
  }

  private createMember(
    { club, record, reportedAt, readableFrom }: Chat,
    userAccountId: number,
    joinedAt: number,
  ): ChatMember {
    const isAdministrator = !!this.world.membership(club, userAccountId)?.isAdministrator;
    const lastReportedAt = Math.max(0, ...[...reportedAt.values()].flat());
    const canCheckReport = isAdministrator && lastReportedAt > Date.now() - TIME_TO_CHECK_REPORT_MS;
    const reportedFrom = canCheckReport ? readableFrom.get(userAccountId) : undefined;
    return {
      unseen: true,
      conversationUserId: this.world.nextId('conversationUser'),
      conversationId: record.conversationId,
      userAccountId,
      firstName: this.world.personIn(club, userAccountId)?.firstName ?? '',
      deleted: -1,
      joinedDateTimestamp: reportedFrom ?? joinedAt,
      removedDateTimestamp: -1,
      sentId: 0,
      sentDateTimestamp: -1,
      deliveredId: 0,
      deliveredDateTimestamp: -1,
      viewedId: 0,
      viewedDateTimestamp: -1,
      archivedTimestamp: -1,
      silent: false,
      muteUntilTimestamp: -1,
    };
  }

  /** Removes somebody from a conversation. They can still read what was written until now. */
  removeMember(chat: Chat, member: ChatMember): void {
    const { userAccountId } = member;
    refuseUnless(
      !this.guardians.isNeededGuardian(chat, userAccountId),
      'A child’s guardian has to stay in the chat as long as the child does',
    );
    const now = Date.now();
    const lastSentAt = chat.messages.at(-1)?.sentTimestamp ?? 0;
    member.removedDateTimestamp = Math.max(now, lastSentAt + 1);
    chat.stateWhenLeft.set(userAccountId, {
      record: { ...chat.record },
      members: chat.members.map((other) => ({ ...other })),
    });
    chat.editedAt = now;
    this.pushJoinedAndLeftMembers(chat, [userAccountId]);
  }

  /**
   * Removes the guardians of a child who has left a group of children. They were there only to read along with the child.
   * If adults take part in the group as well, the guardians may have been chosen themselves, and stay.
   */
  removeGuardiansOfFormerMember(chat: Chat, childId: number): void {
    const { club, record } = chat;
    const guardianIds = this.guardians
      .guardianIdsReadingAlong(club, childId, { isByChoice: true })
      .filter((id) => id !== record.creatorId);
    const isForChildren = chat.members
      .filter((member) => isInConversation(member) && !guardianIds.includes(member.userAccountId))
      .every(
        ({ userAccountId: id }) =>
          this.guardians.isChild(club, id) ||
          (id !== record.creatorId && this.guardians.isNeededGuardian(chat, id)),
      );
    if (!isForChildren) return;

    for (const guardianId of guardianIds) {
      const guardian = findMember(chat, guardianId);
      if (guardian) {
        this.removeUnlessNeeded(chat, guardian);
      }
    }
  }

  /**
   * Adds a member to the chats of the teams that they have joined, and removes them from the chats of the teams that
   * they have left. Nobody can join or leave such a chat without the team.
   */
  updateTeamChats(member: Member, changedTeamIds: readonly number[]): void {
    if (member.waiting) return;

    // The chat of a section is for the members of all its teams.
    const withSections = (teamIds: readonly number[]) =>
      new Set(teamIds.flatMap((id) => [id, ...this.world.withSectionsAbove(id)]));
    const changedIds = withSections(changedTeamIds);
    const currentIds = withSections(member.roles.map(({ teamId }) => teamId));
    const isForAny = ({ record }: Chat, teamIds: ReadonlySet<number>) =>
      !!record.labels?.some(({ contactLabelId }) => teamIds.has(contactLabelId));

    for (const chat of this.all.values()) {
      const isTeamChat = chat.club === member.club && !chat.record.eventFixtureId;
      if (isTeamChat && isForAny(chat, changedIds)) {
        this.updateTeamChat(chat, member.userAccountId, isForAny(chat, currentIds));
      }
    }
  }

  private updateTeamChat(chat: Chat, userAccountId: number, isOnTeam: boolean): void {
    const member = findMember(chat, userAccountId);
    const isInChatNow = !!member && isInConversation(member);
    if (isOnTeam && !isInChatNow) {
      this.addMember(chat, userAccountId);
    }
    if (isOnTeam || !isInChatNow) return;

    // Somebody may have started a team’s chat without being on the team. They stay in the chat as long as they may
    // manage the team.
    const { labels, creatorId } = chat.record;
    const isHost =
      creatorId === userAccountId &&
      !!labels?.some(({ contactLabelId }) =>
        this.world.canManageTeam(chat.club, userAccountId, contactLabelId),
      );
    if (!isHost && !this.guardians.isNeededGuardian(chat, userAccountId)) {
      this.removeMember(chat, member);
    }
  }

  /**
   * Removes a player and their guardians from the chat of a match, after the player has left the team. `staysInChat`
   * returns true for people who still belong in the chat, such as managers of the match.
   */
  leaveMatchChat(chat: Chat, userAccountId: number, staysInChat: (userId: number) => boolean): void {
    for (const id of this.guardians.withGuardians(chat.club, [userAccountId], {
      isByChoice: hasChosenMembers(chat),
    })) {
      const member = findMember(chat, id);
      const isLeaving = !!member && isInConversation(member) && !staysInChat(id);
      if (isLeaving && !this.guardians.isNeededGuardian(chat, id)) {
        this.removeMember(chat, member);
      }
    }
  }

  /** Renames the chats that have the same title as their team. */
  renameTeamChats({ teamId, previousName, name }: RenamedTeam): void {
    const chatsWithTeamName = this.teamChats(teamId).filter(({ record }) => record.title === previousName);
    for (const chat of chatsWithTeamName) {
      chat.record.title = name;
      chat.editedAt = Date.now();
    }
  }

  /** Turns the chats of a deleted team into ordinary groups, so that people can go on writing, and can also leave. */
  detachFromTeam(teamId: number): void {
    for (const chat of this.teamChats(teamId)) {
      const otherLabels = chat.record.labels?.filter(({ contactLabelId }) => contactLabelId !== teamId);
      chat.record.labels = otherLabels?.length ? otherLabels : null;
      chat.editedAt = Date.now();
    }
  }

  private teamChats(teamId: number): Chat[] {
    return [...this.all.values()].filter(({ record: { labels } }) =>
      labels?.some(({ contactLabelId }) => contactLabelId === teamId),
    );
  }

  /**
   * Removes somebody who is no longer a child’s guardian from the child’s chats and groups, and from groups of parents
   * of the child’s teams. Coaches of the child stay in the groups.
   */
  removeFormerGuardian(child: Member, guardianId: number): void {
    const { club, userAccountId: childId, roles } = child;
    const guardian = this.world.membership(club, guardianId);
    const isCoach = !!guardian && roles.some(({ teamId }) => this.world.isManagerOfTeam(guardian, teamId));
    for (const chat of this.all.values()) {
      if (chat.club !== club || !hasChosenMembers(chat)) continue;

      const isOneToOne = chat.record.conversationType === 'Standard';
      const isChildsChat = isOneToOne
        ? writersOf(chat).some(({ userAccountId }) => userAccountId === childId)
        : !isCoach && (isUserInChat(chat, childId) || this.isForParentsOfTeam(chat, child, guardian));
      const readers = isOneToOne ? guardiansIn(chat) : chat.members;
      const formerGuardian = readers.find(({ userAccountId }) => userAccountId === guardianId);
      if (isChildsChat && formerGuardian) {
        this.removeUnlessNeeded(chat, formerGuardian);
      }
    }
  }

  /**
   * Whether all others in a group are parents and coaches of one of the child’s teams, so that it is about the children
   * there. Teams in which the former guardian still has a place don’t count.
   */
  private isForParentsOfTeam(chat: Chat, child: Member, formerGuardian: Member | undefined): boolean {
    const formerTeamIds = child.roles
      .map(({ teamId }) => teamId)
      .filter((id) => !formerGuardian?.roles.some(({ teamId }) => teamId === id));
    const others = chat.members.filter(
      (member) => isInConversation(member) && member.userAccountId !== formerGuardian?.userAccountId,
    );
    return formerTeamIds.some((id) =>
      others.every(({ userAccountId }) => {
        const role = this.world
          .membership(child.club, userAccountId)
          ?.roles.find(({ teamId }) => teamId === id);
        return role?.name === 'Guardian' || !!role?.isManager;
      }),
    );
  }

  /** Removes parents from the chats of children who have turned 18. The parents can still read the earlier messages. */
  removeGuardiansOfAdults(chats: Iterable<Chat> = this.all.values()): void {
    for (const chat of chats) {
      const isOneToOne = chat.record.conversationType === 'Standard' && chat.club !== support.club;
      if (!isOneToOne) continue;

      for (const guardian of guardiansIn(chat)) {
        this.removeUnlessNeeded(chat, guardian);
      }
    }
  }

  private removeUnlessNeeded(chat: Chat, member: ChatMember): void {
    if (isInConversation(member) && !this.guardians.isNeededGuardian(chat, member.userAccountId)) {
      this.removeMember(chat, member);
    }
  }

  /** Removes somebody who has left the club from its groups, and from their chats with children. */
  removeFormerClubMember(club: string, userAccountId: number): void {
    for (const chat of this.all.values()) {
      const member = chat.club === club ? findMember(chat, userAccountId) : undefined;
      if (!member || !isInConversation(member)) continue;

      const isBetweenAdults =
        chat.record.conversationType === 'Standard' &&
        chat.members.every((other) => !this.guardians.isChild(club, other.userAccountId));
      if (!isBetweenAdults) {
        this.removeUnlessNeeded(chat, member);
      }
    }
  }

  /** Adds a message at the end of a conversation. Demo data sets `pastTime` to the time of an earlier message. */
  addMessage(chat: Chat, newMessage: NewMessage, pastTime?: number): StoredMessage {
    const isFromDemoData = pastTime !== undefined;
    const time = pastTime ?? Date.now();
    if (!isFromDemoData) {
      this.bringBackWriters(chat);
      this.updateGuardians(chat, time);
    }
    const sender = findMember(chat, newMessage.userAccountId);
    // The sender may not have read the latest messages, for example if the new message goes to many people at once.
    const hasReadAll = isFromDemoData || !sender || !this.hasUnreadMessages(chat, sender);

    const message = this.createMessage(chat, newMessage, sender, time);
    const { conversationMessageId, sentTimestamp } = message;
    chat.messages.push(message);
    chat.editedAt = time;
    if (sender) {
      sender.sentId = conversationMessageId;
      sender.sentDateTimestamp = sentTimestamp;
    }
    if (sender && hasReadAll) {
      this.markAsViewed(chat, sender, conversationMessageId, sentTimestamp);
    }
    return message;
  }

  private hasUnreadMessages(chat: Chat, member: ChatMember): boolean {
    const visibleMessages = this.visibility.messagesVisibleTo(chat, member.userAccountId);
    return this.countUnread(chat, member, visibleMessages) > 0;
  }

  private createMessage(
    chat: Chat,
    newMessage: NewMessage,
    sender: ChatMember | undefined,
    time: number,
  ): StoredMessage {
    const sentTimestamp = findNextSentTime(chat, time);
    const conversationMessageId = this.world.nextId('conversationMessage');
    const attachments = newMessage.attachments ?? [];
    return {
      unseen: true,
      message: '',
      sentLocal: sentTimestamp,
      pinMessage: false,
      statusMessage: false,
      quotedMessageId: -1,
      deleted: -1,
      ...newMessage,
      sentTimestamp,
      attachments: attachments.map((attachment) => this.storeAttachment(attachment, conversationMessageId)),
      conversationMessageId,
      conversationId: chat.record.conversationId,
      conversationUserId: sender?.conversationUserId ?? -1,
      previousMessageId: chat.messages.at(-1)?.conversationMessageId ?? 0,
    };
  }

  /** Stores an attached file separately. The app loads it when it shows the message. */
  private storeAttachment(attachment: Attachment, conversationMessageId: number): Attachment {
    const { contentId, contentType, sketchData, sessionData, attachmentLocalId, localId } = attachment;
    if (sketchData && !this.sketches.has(contentId)) {
      this.sketches.set(contentId, { ...sketchData, customPracticeId: contentId });
    }
    if (sessionData && !this.sessions.has(contentId)) {
      this.sessions.set(contentId, { ...sessionData, sessionEntityId: contentId });
    }
    const attachmentId = this.world.nextId('attachment');
    return { attachmentId, attachmentLocalId, localId, contentId, contentType, conversationMessageId };
  }

  /**
   * If one of the two people in a one-to-one chat has left the club and come back, adds them to the chat again.
   * Otherwise, they wouldn’t get new messages.
   */
  private bringBackWriters(chat: Chat): void {
    if (chat.record.conversationType !== 'Standard') return;

    const formerWriters = writersOf(chat).filter((writer) => !isInConversation(writer));
    for (const { userAccountId } of formerWriters) {
      const member = this.world.membership(chat.club, userAccountId);
      if (member && !member.waiting) {
        this.addMember(chat, userAccountId);
      }
    }
  }

  /** Whether a child has written something that no adult could read, except for this one. */
  isBegunByChild(chat: Chat, adultId: number): boolean {
    const isOtherAdult = ({ userAccountId }: ChatMember) =>
      userAccountId !== adultId && !this.guardians.isChild(chat.club, userAccountId);
    const otherAdults = chat.members.filter(isOtherAdult);
    const isAdults = ({ userAccountId }: StoredMessage) =>
      userAccountId === adultId || otherAdults.some((adult) => adult.userAccountId === userAccountId);
    return chat.messages.some(
      (message) =>
        !message.statusMessage &&
        !isAdults(message) &&
        !otherAdults.some((adult) => wasMemberWhenSent(adult, message)),
    );
  }

  /** Adds new guardians to a conversation, and removes the guardians of children who have turned 18. */
  private updateGuardians(chat: Chat, time: number): void {
    this.removeGuardiansOfAdults([chat]);
    const memberIds = chat.members.filter(isInConversation).map(({ userAccountId }) => userAccountId);
    const neededIds = this.guardians.withGuardians(chat.club, memberIds, {
      isByChoice: hasChosenMembers(chat),
    });
    for (const id of neededIds.filter((neededId) => !memberIds.includes(neededId))) {
      this.addOrBringBack(chat, id, time);
    }
  }

  /** Marks all messages up to this one as delivered to a member’s device. */
  markAsDelivered(
    { messages }: Chat,
    member: ChatMember,
    conversationMessageId: number,
    deliveredAt = Date.now(),
  ): void {
    const deliveredId = Math.min(conversationMessageId, messages.at(-1)?.conversationMessageId ?? 0);
    if (deliveredId > member.deliveredId) {
      Object.assign(member, { deliveredId, deliveredDateTimestamp: deliveredAt });
    }
  }

  /** Marks all messages up to this one as read. */
  markAsViewed(chat: Chat, member: ChatMember, conversationMessageId: number, viewedAt = Date.now()): void {
    const viewedId = Math.min(conversationMessageId, chat.messages.at(-1)?.conversationMessageId ?? 0);
    this.markAsDelivered(chat, member, viewedId, viewedAt);
    if (viewedId > member.viewedId) {
      Object.assign(member, { viewedId, viewedDateTimestamp: viewedAt });
    }
  }

  /**
   * A person’s conversations, including those that the person has left. Conversations with people whom the person has
   * blocked are left out.
   */
  visibleTo(userId: number): Chat[] {
    return [...this.all.values()].filter(
      (chat) =>
        !!findMember(chat, userId) &&
        !this.visibility.isBlockedBy(chat, userId) &&
        !this.visibility.isClosedFor(chat, userId),
    );
  }

  /**
   * A member of a conversation as another one sees them. Somebody who is blocked can see that a message was read, but not
   * when. Otherwise, a former partner could go on watching the member in the chat of their child’s team.
   */
  private showMember(member: ChatMember, readerId: number): ConversationUser {
    const visibleMember = withoutPrivateMarks(member);
    return hasBlocked(this.world, member.userAccountId, readerId)
      ? { ...visibleMember, deliveredDateTimestamp: -1, viewedDateTimestamp: -1 }
      : visibleMember;
  }

  /** The conversation as one of its members sees it. */
  show(chat: Chat, userId: number): Conversation {
    const { record, members } = chat.stateWhenLeft.get(userId) ?? chat;
    const ownMember = findMember(chat, userId);
    const visibleMessages = this.visibility.messagesVisibleTo(chat, userId);
    const latestMessage = visibleMessages.at(-1);
    const clubRecord = this.world.clubs.get(this.clubFor(chat, userId));
    const conversation: Conversation = {
      ...record,
      addressBookId: clubRecord?.addressBookId ?? record.addressBookId,
      conversationUsers: members.map((member) => this.showMember(member, userId)),
      messages: [],
      latestMessage: latestMessage ? this.showMessage(chat, latestMessage, userId) : null,
      latestMessageId: latestMessage?.conversationMessageId ?? null,
      newMessages: this.countUnread(chat, ownMember, visibleMessages),
      hasTalk: visibleMessages.some(({ broadcastMessage }) => !broadcastMessage),
    };
    if (ownMember) {
      conversation.userConversationData = withPrivateMarks(ownMember);
    }
    return conversation;
  }

  /**
   * The club in which the app shows a conversation to somebody. Usually, this is the club of the conversation. Parents
   * who aren’t in that club see the conversation in another club of their child.
   */
  clubFor({ club, members }: Chat, userId: number): string {
    const { world } = this;
    const isChatWithSupport = !world.clubs.has(club);
    if (isChatWithSupport || world.membership(club, userId)) return club;

    const isGuardianIn = (otherClub: string) =>
      members.some(({ userAccountId }) =>
        world.membership(otherClub, userAccountId)?.guardianIds.includes(userId),
      );
    const clubOfChild = world.clubsOf(userId).find((clubRecord) => isGuardianIn(clubRecord.club));
    return clubOfChild?.club ?? club;
  }

  /**
   * Returns a message as this person may see it. The text of a deleted message is only sent to the person who deleted
   * it, to the club’s administrators, and to guardians who read along with a child. Otherwise, somebody could delete a
   * message as soon as the child has read it. If a manager has deleted it, its writer and the writer’s guardians can
   * still read it, too. So can somebody who reported the conversation before, because they have to show it to the club.
   * If a child has taken back a photo that somebody had passed on, only the administrators and the writer’s guardians can
   * still see it.
   */
  showMessage(chat: Chat, storedMessage: StoredMessage, userId: number): ConversationMessage {
    const message = sendableMessage(storedMessage);
    const isAdministrator = () => !!this.world.membership(chat.club, userId)?.isAdministrator;
    const isTakenBack = this.takenBackIds.has(message.conversationMessageId);
    const isReadingAlong = () =>
      hasChosenMembers(chat) && this.guardians.hasChildWhoReceived(chat, message, userId);
    const canReadText =
      !isDeletedMessage(message) ||
      message.deletorId === userId ||
      this.hasLostMessage(chat, message, userId) ||
      isAdministrator() ||
      (!isTakenBack && (wasDeletedAfterReport(chat, message, userId) || isReadingAlong()));
    if (!canReadText) return { ...message, message: '', attachments: [], resourceTags: [] };

    const readableMessage = isDeletedMessage(message) ? this.withFiles(message) : message;
    const broadcast = this.broadcasts.get(message.broadcastConversationMessageId ?? 0);
    return broadcast
      ? { ...readableMessage, broadcastConversationMessage: sendableMessage(broadcast) }
      : readableMessage;
  }

  /**
   * Adds the addresses of the attached files. They have changed when the message was deleted, and devices only know the
   * old ones.
   */
  private withFiles(message: ConversationMessage): ConversationMessage {
    const attachments = message.attachments.map((attachment) =>
      attachment.contentType === 'SessionEntity'
        ? { ...attachment, sessionData: this.sessions.get(attachment.contentId) }
        : { ...attachment, sketchData: this.sketches.get(attachment.contentId) },
    );
    return { ...message, attachments };
  }

  /** Whether somebody else has deleted a message of this person, or of a child whose guardian they are. */
  private hasLostMessage(chat: Chat, message: ConversationMessage, userId: number): boolean {
    const { userAccountId: writerId, deletorId, conversationMessageId } = message;
    if (deletorId === writerId) return false;

    const isByChoice = hasChosenMembers(chat);
    const guardianIds = this.guardians.guardianIdsReadingAlong(chat.club, writerId, { isByChoice });
    const canWriterRead = !this.takenBackIds.has(conversationMessageId);
    return (writerId === userId && canWriterRead) || guardianIds.includes(userId);
  }

  /** The copies of a message that was sent to many people, each with its conversation. */
  copiesOf({ conversationMessageId }: StoredMessage): [StoredMessage, Chat][] {
    if (!this.broadcasts.has(conversationMessageId)) return [];

    const isCopy = (message: StoredMessage) =>
      message.broadcastConversationMessageId === conversationMessageId;
    return [...this.all.values()].flatMap((chat) =>
      chat.messages.filter(isCopy).map((copy): [StoredMessage, Chat] => [copy, chat]),
    );
  }

  /**
   * The messages with which others have passed on a child’s photos and videos. If the child deletes its own message, they
   * are deleted, too. Otherwise, nobody could remove a girl’s photo from a group in which she isn’t. What the child’s own
   * guardians have passed on stays, such as a photo of an injury.
   */
  forwardsOf(
    { userAccountId: childId, attachments }: StoredMessage,
    { club }: Chat,
  ): [StoredMessage, Chat][] {
    const ownFileIds = attachments
      .filter((file) => this.isFileBy(childId, file))
      .map((file) => file.contentId);
    if (!ownFileIds.length || !this.guardians.isChild(club, childId)) return [];

    const family = [childId, ...this.guardians.guardianIdsReadingAlong(club, childId, { isByChoice: true })];
    const isForward = ({ userAccountId, attachments: files }: StoredMessage) =>
      !family.includes(userAccountId) &&
      files.some((file) => ownFileIds.includes(file.contentId) && this.isFileBy(childId, file));
    return [...this.all.values()].flatMap((chat) =>
      chat.messages.filter(isForward).map((message): [StoredMessage, Chat] => [message, chat]),
    );
  }

  /** Whether somebody has uploaded this photo or video. */
  private isFileBy(userId: number, { contentType, contentId }: Attachment): boolean {
    return contentType === 'CustomPractice' && this.sketches.get(contentId)?.authorId === userId;
  }

  /**
   * The people who received a message that was sent to many people, and whether they have read it. Each of them has a
   * copy in their own conversation.
   */
  readersOf(message: StoredMessage): ConversationUser[] {
    const readers = this.copiesOf(message).flatMap(([copy, chat]) =>
      chat.members
        .filter((member) => member.userAccountId !== message.userAccountId && wasMemberWhenSent(member, copy))
        .map((member) => asReaderOf(message, copy, this.showMember(member, message.userAccountId))),
    );
    // A parent may have received the message in two chats: in their own, and in that of their child. The map keeps the
    // last entry of each person. So sort the copies that were read to the end.
    const readersWithReadCopiesLast = readers.sort((one, other) => one.viewedId - other.viewedId);
    const readersById = new Map(readersWithReadCopiesLast.map((reader) => [reader.userAccountId, reader]));
    return [...readersById.values()];
  }

  private countUnread(
    { markedUnreadAt }: Chat,
    ownMember: ChatMember | undefined,
    visibleMessages: StoredMessage[],
  ): number {
    if (!ownMember || !isInConversation(ownMember)) return 0;

    let count = 0;
    // Begin with the latest message, and stop at the first one that was read. This is faster in long conversations.
    for (let index = visibleMessages.length - 1; index >= 0; index--) {
      const message = visibleMessages[index] as StoredMessage;
      if (message.conversationMessageId <= ownMember.viewedId) break;
      if (countsAsUnread(message, ownMember)) {
        count++;
      }
    }
    // A conversation that somebody has marked as unread shows at least one unread message.
    const minCount = markedUnreadAt.has(ownMember.userAccountId) ? 1 : 0;
    return Math.max(count, minCount);
  }

  /**
   * Whether a file was in a message that the person may read. Without this check, people could guess the ids of other
   * files.
   */
  hasReceivedFile(
    { contentType, contentId }: Pick<Attachment, 'contentType' | 'contentId'>,
    userId: number,
  ): boolean {
    const isPicture = (file: Pick<Attachment, 'contentType'>) => file.contentType === 'CustomPractice';
    const isThisFile = (file: Attachment) =>
      file.contentId === contentId && isPicture(file) === isPicture({ contentType });
    return this.visibleTo(userId).some((chat) =>
      this.visibility
        .messagesVisibleTo(chat, userId)
        .some((message) => this.showMessage(chat, message, userId).attachments.some(isThisFile)),
    );
  }
}

/** Whether a message counts as unread. Status messages, such as “Noor has joined”, don’t. */
function countsAsUnread(message: StoredMessage, ownMember: ChatMember): boolean {
  const isOwn = message.userAccountId === ownMember.userAccountId;
  return !isOwn && !message.statusMessage && !isDeletedMessage(message);
}

/** Whether somebody has reported the conversation while they could still read a message that was deleted later. */
function wasDeletedAfterReport(chat: Chat, message: ConversationMessage, userId: number): boolean {
  const { sentTimestamp, deleted = -1 } = message;
  const reportTimes = chat.reportedAt.get(userId) ?? [];
  return reportTimes.some((time) => sentTimestamp <= time && time <= deleted);
}

/**
 * The time to store for a new message. It is later than all earlier messages, and later than the moment when somebody
 * last joined or left. So all current members see the message, and former members don’t.
 */
function findNextSentTime({ members, messages }: Chat, time: number): number {
  const lastSentAt = messages.at(-1)?.sentTimestamp ?? 0;
  const joinAndLeaveTimes = members.flatMap(({ joinedDateTimestamp, removedDateTimestamp, absences }) => {
    const lastJoinedAt = absences?.at(-1)?.until ?? joinedDateTimestamp;
    return [lastJoinedAt, removedDateTimestamp];
  });
  const lastChangeAt = Math.max(lastSentAt, ...joinAndLeaveTimes);
  return Math.max(time, lastChangeAt + 1);
}

/**
 * Describes for the sender’s app how far a receiver has read a message that was sent to many people. The app only knows
 * the id of the original message, so this id replaces the id of the receiver’s copy.
 */
function asReaderOf(message: StoredMessage, copy: StoredMessage, member: ConversationUser): ConversationUser {
  const { conversationMessageId: messageId } = message;
  const { conversationMessageId: copyId } = copy;
  const translateLastReadId = (lastReadId: number) => {
    const hasReadExactlyTo = lastReadId === copyId;
    if (hasReadExactlyTo) return messageId;

    const idAfterMessage = messageId + 1;
    const idBeforeMessage = messageId - 1;
    return lastReadId > copyId ? idAfterMessage : idBeforeMessage;
  };
  return {
    ...member,
    joinedDateTimestamp: 0,
    removedDateTimestamp: -1,
    absences: undefined,
    deliveredId: translateLastReadId(member.deliveredId),
    viewedId: translateLastReadId(member.viewedId),
  };
}

function sendableMessage({ unseen, ...message }: StoredMessage): ConversationMessage {
  void unseen; // This mark says that a stored message isn’t ready to be sent.
  return message;
}

/** A member of a conversation with their private marks, which only the member may see. */
export function withPrivateMarks({ unseen, ...member }: ChatMember): ConversationUser {
  void unseen; // This mark says that a stored member isn’t ready to be sent.
  return member;
}

/**
 * Removes a member’s private marks, because nobody else should know whether they have archived or muted a conversation.
 */
export function withoutPrivateMarks(member: ChatMember): ConversationUser {
  const visibleMember = withPrivateMarks(member);
  delete visibleMember.archivedTimestamp;
  delete visibleMember.silent;
  delete visibleMember.muteUntilTimestamp;
  return visibleMember;
}
