import { wasMemberWhenSent } from '@common/conversations';
import { ageOf, isAdult } from '@common/members';
import type { ServerOnly } from '@common/visibility';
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
import { type FileResponse, refuseUnless } from '../handlers';
import { hasConfirmedOwner, isInvitedPerson, mayNeedGuardian } from '../sign-up/accounts';
import type { Member, RenamedTeam, World } from '../world';

/** Brivel’s support, with whom everybody can chat. The app recognises these values. */
export const support = { userAccountId: 1, addressBookId: 1, club: 'support' };

type Given =
  'conversationUsers' | 'userConversationData' | 'messages' | 'latestMessage' | 'latestMessageId' | 'hasTalk';

export type StoredMessage = ServerOnly<ConversationMessage>;
/** A member of a conversation, with their private marks, such as whether they have archived it. */
export type ChatMember = ServerOnly<ConversationUser>;

/** A conversation as the server stores it. */
export interface Chat {
  record: Omit<Conversation, Given>;
  club: string;
  members: ChatMember[];
  messages: StoredMessage[];
  /** When anything about the conversation last changed. */
  editedAt: number;
  /** When messages were changed after they had been sent, by message id. */
  messageChangeTimes: Map<number, number>;
  /** When members marked the conversation as unread. */
  markedUnreadAt: Map<number, number>;
  /** When members last read something. A sync then tells their other devices. */
  lastReadAt: Map<number, number>;
  /** The title and people at the time when somebody left. They don’t see later changes. */
  stateWhenLeft: Map<number, Pick<Chat, 'record' | 'members'>>;
}

export type NewMessage = Partial<ConversationMessage> & { userAccountId: number };

/** All conversations of the server, with the polls and files in their messages. */
export class Chats {
  readonly all = new Map<number, Chat>();
  readonly polls = new Map<number, PollQuestion>();
  readonly sketches = new Map<number, SketchData>();
  readonly sessions = new Map<number, SessionData>();
  /** Messages that were sent to many people at once, as their sender sees them, by message id. */
  readonly broadcasts = new Map<number, StoredMessage>();
  /** The pictures of groups. */
  readonly groupImages = new Map<string, FileResponse>();

  constructor(private readonly world: World) {}

  startChat(club: string, userIds: number[], fields: Partial<Chat['record']> = {}, time = Date.now()): Chat {
    const conversationId = this.world.nextId('conversation');
    const creatorId = fields.creatorId ?? userIds[0] ?? 0;
    const secret = `${this.world.sharedCredentialOf(creatorId)} ${conversationId}`;
    const chat: Chat = {
      record: {
        conversationId,
        conversationHash: createHash('sha256').update(secret).digest('hex').slice(0, 32),
        title: '',
        description: '',
        image: 'groupHTML',
        creatorId,
        startDateTimestamp: time,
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
      editedAt: time,
      messageChangeTimes: new Map(),
      markedUnreadAt: new Map(),
      lastReadAt: new Map(),
      stateWhenLeft: new Map(),
    };
    for (const id of this.withGuardians(club, userIds, hasChosenMembers(chat))) {
      this.addOrBringBack(chat, id, time);
    }
    this.all.set(conversationId, chat);
    return chat;
  }

  /** Adds somebody to a conversation, or brings them back. The guardians of a child are added, too. */
  addMember(chat: Chat, userAccountId: number, time = Date.now()): ChatMember {
    const family = this.withGuardians(chat.club, [userAccountId], hasChosenMembers(chat));
    const isIn = (id: number) => chat.members.some((one) => one.userAccountId === id && isInChat(one));
    const isNews = !family.every(isIn);
    const [joined] = family.map((id) => this.addOrBringBack(chat, id, time));
    if (isNews) {
      this.pushMovedMembers(chat, family);
    }
    return joined as ChatMember;
  }

  /**
   * Tells open chats at once who has joined or left. The conversation itself gets no message about people who come and
   * go with a team.
   */
  private pushMovedMembers(chat: Chat, moved: readonly number[]): void {
    const { club, members, record } = chat;
    const conversationUsers = members
      .filter((one) => moved.includes(one.userAccountId))
      .map(withoutPrivateMarks);
    const readers = members.filter((one) => isInChat(one) || moved.includes(one.userAccountId));
    // People who can’t see this chat mustn’t learn about it.
    const ids = readers
      .map(({ userAccountId }) => userAccountId)
      .filter((id) => !this.isBlockedBy(chat, id) && !this.isClosedFor(chat, id));
    const { conversationId } = record;
    this.world.push('movedInConversation', club, { conversationId, conversationUsers }, ids);
  }

  /** Adds the guardians of children to a list of people, because a child is never alone in a conversation. */
  withGuardians(club: string, userIds: number[], isByChoice = false): number[] {
    return [
      ...new Set([...userIds, ...userIds.flatMap((id) => this.readingGuardianIds(club, id, isByChoice))]),
    ];
  }

  isChild(club: string, userAccountId: number): boolean {
    const age = ageOf(this.world.accounts.get(userAccountId)?.dob);
    return age === 'Unknown' ? this.readingGuardianIds(club, userAccountId, true).length > 0 : !isAdult(age);
  }

  /**
   * The people who read along with a child in this club. Anybody can create a club and enter somebody else’s child
   * there. So the child’s parents may read along, too, even if this club doesn’t name them as guardians.
   */
  private readingGuardianIds(club: string, userAccountId: number, isByChoice: boolean): number[] {
    const { world } = this;
    const account = world.accounts.get(userAccountId);
    if (club === support.club || !account || !mayNeedGuardian(account)) return [];

    const here = world.membership(club, userAccountId);
    const guardians = here ? world.currentGuardianIds(here) : [];
    const firstDay = ({ joined, firstJoined }: Member) => firstJoined ?? joined;
    const isNew = (member: Member) =>
      !!here && !here.detailsTypedByClub && firstDay(member) >= firstDay(here);
    const before = world
      .openedMembershipsOf(userAccountId)
      .filter((member) => member !== here && !isNew(member))
      .sort((one, other) => firstDay(one) - firstDay(other));
    // If no family has named the parents, the guardians in the child’s first club count as parents. This isn’t needed
    // in the chats of teams and matches, where nobody can choose the members.
    const [first] = account.parentIds || !isByChoice ? [] : before;
    const parents = first
      ? world.currentGuardianIds(first).filter((id) => !world.membership(first.club, id)?.isAdministrator)
      : world.parentIdsOf(userAccountId, before);
    const isHere = (id: number) => {
      const member = guardians.includes(id) ? world.membership(club, id) : undefined;
      return (
        !!member &&
        !member.detailsTypedByClub &&
        !member.isAdministrator &&
        hasConfirmedOwner(world, world.accounts.get(id)!)
      );
    };
    // If a parent is in this club and doesn’t run it, the club’s own list of guardians can be trusted.
    return (account.parentIds ?? parents).some(isHere) ? guardians : [...guardians, ...parents];
  }

  private isNeededGuardian(chat: Chat, userAccountId: number): boolean {
    return chat.members.some(
      (member) =>
        isInChat(member) &&
        this.readingGuardianIds(chat.club, member.userAccountId, hasChosenMembers(chat)).includes(
          userAccountId,
        ),
    );
  }

  private addOrBringBack(chat: Chat, userAccountId: number, time: number): ChatMember {
    const known = chat.members.find((member) => member.userAccountId === userAccountId);
    chat.editedAt = time;
    // Messages that were sent at the same moment get times slightly ahead of the clock. New members mustn’t see them.
    const since = Math.max(time, chat.messages.at(-1)?.sentTimestamp ?? 0);
    chat.stateWhenLeft.delete(userAccountId);
    if (known) {
      if (!isInChat(known)) {
        // What people read before they left stays visible to them.
        known.absences = [...(known.absences ?? []), { from: known.removedDateTimestamp, until: since }];
        known.removedDateTimestamp = -1;
      }
      return known;
    }

    const { conversationId } = chat.record;
    const member: ChatMember = {
      unseen: true,
      conversationUserId: this.world.nextId('conversationUser'),
      conversationId,
      userAccountId,
      firstName: this.world.personIn(chat.club, userAccountId)?.firstName ?? '',
      deleted: -1,
      joinedDateTimestamp: since,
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
    chat.members.push(member);
    return member;
  }

  /** Removes somebody from a conversation. They can still read what was written until now. */
  removeMember(chat: Chat, member: ChatMember): void {
    const { userAccountId } = member;
    refuseUnless(
      !this.isNeededGuardian(chat, userAccountId),
      'A child’s guardian has to stay in the chat as long as the child does',
    );
    const now = Date.now();
    member.removedDateTimestamp = Math.max(now, (chat.messages.at(-1)?.sentTimestamp ?? 0) + 1);
    chat.stateWhenLeft.set(userAccountId, {
      record: { ...chat.record },
      members: chat.members.map((other) => ({ ...other })),
    });
    chat.editedAt = now;
    this.pushMovedMembers(chat, [userAccountId]);
  }

  /**
   * Adds somebody to the chats of teams that they have joined, and removes them from the chats of teams that they have
   * left. People can’t join or leave these chats themselves.
   */
  updateTeamChats({ club, userAccountId, roles, waiting }: Member, teamIds: readonly number[]): void {
    if (waiting) return;
    // The chat of a section is for the members of all its teams.
    const withSections = (ids: readonly number[]) =>
      new Set(ids.flatMap((id) => [id, ...this.world.withSectionsAbove(id)]));
    const changed = withSections(teamIds);
    const current = withSections(roles.map(({ teamId }) => teamId));
    for (const chat of this.all.values()) {
      const { labels, eventFixtureId, creatorId } = chat.record;
      const isConcerned = labels?.some(({ contactLabelId }) => changed.has(contactLabelId));
      if (chat.club !== club || !isConcerned || eventFixtureId) continue;
      const own = chat.members.find((member) => member.userAccountId === userAccountId);
      const takesPartNow = !!own && isInChat(own);
      const isOn = !!labels?.some(({ contactLabelId }) => current.has(contactLabelId));
      if (isOn && !takesPartNow) {
        this.addMember(chat, userAccountId);
      }
      // The person who started a team’s chat stays in it as long as they may manage the team, even if they aren’t on
      // it.
      const isHost =
        creatorId === userAccountId &&
        !!labels?.some(({ contactLabelId }) => this.world.canManageTeam(club, userAccountId, contactLabelId));
      const stays = isOn || isHost || this.isNeededGuardian(chat, userAccountId);
      if (!stays && takesPartNow) {
        this.removeMember(chat, own);
      }
    }
  }

  /**
   * Removes somebody from the chat of a match after they have left its team. Guardians who were there for them leave,
   * too.
   */
  leaveMatchChat(chat: Chat, userAccountId: number, stays: (userAccountId: number) => boolean): void {
    for (const id of this.withGuardians(chat.club, [userAccountId], hasChosenMembers(chat))) {
      const own = chat.members.find((member) => member.userAccountId === id);
      if (own && isInChat(own) && !stays(id) && !this.isNeededGuardian(chat, id)) {
        this.removeMember(chat, own);
      }
    }
  }

  /** Renames the chats that have the same title as their team. */
  renameTeamChats({ teamId, previousName, name }: RenamedTeam): void {
    for (const chat of this.teamChats(teamId)) {
      if (chat.record.title === previousName) {
        Object.assign(chat, { editedAt: Date.now() }).record.title = name;
      }
    }
  }

  /** Turns the chats of a deleted team into ordinary groups, so that people can go on writing, and can also leave. */
  detachFromTeam(teamId: number): void {
    for (const chat of this.teamChats(teamId)) {
      const labels = chat.record.labels?.filter(({ contactLabelId }) => contactLabelId !== teamId);
      chat.record.labels = labels?.length ? labels : null;
      chat.editedAt = Date.now();
    }
  }

  private teamChats(teamId: number): Chat[] {
    return [...this.all.values()].filter(({ record: { labels } }) =>
      labels?.some(({ contactLabelId }) => contactLabelId === teamId),
    );
  }

  /** Removes somebody who is no longer a child’s guardian from the child’s one-to-one chats. */
  removeFormerGuardian(club: string, childId: number, userAccountId: number): void {
    for (const chat of this.all.values()) {
      const [one, other, ...guardians] = chat.members;
      const own = guardians.find((member) => member.userAccountId === userAccountId);
      const isChilds = one?.userAccountId === childId || other?.userAccountId === childId;
      const isOver = own && isInChat(own) && !this.isNeededGuardian(chat, userAccountId);
      if (chat.club === club && chat.record.conversationType === 'Standard' && isChilds && isOver) {
        this.removeMember(chat, own);
      }
    }
  }

  /** Removes parents from the chats of children who have come of age. They can still read what was written before. */
  removeGuardiansOfAdults(chats: Iterable<Chat> = this.all.values()): void {
    for (const chat of chats) {
      if (chat.record.conversationType !== 'Standard' || chat.club === support.club) continue;
      const [, , ...guardians] = chat.members;
      for (const own of guardians) {
        if (isInChat(own) && !this.isNeededGuardian(chat, own.userAccountId)) {
          this.removeMember(chat, own);
        }
      }
    }
  }

  /** Removes somebody who has left the club from its groups, and from their chats with children. */
  removeFormerClubMember(club: string, userAccountId: number): void {
    for (const chat of this.all.values()) {
      const { record, members } = chat;
      const member = members.find((other) => other.userAccountId === userAccountId);
      if (chat.club !== club || !member || !isInChat(member)) continue;
      const isForAdults = members.every((other) => !this.isChild(club, other.userAccountId));
      const goesOn = record.conversationType === 'Standard' && isForAdults;
      if (!goesOn && !this.isNeededGuardian(chat, userAccountId)) {
        this.removeMember(chat, member);
      }
    }
  }

  /** Adds a message at the end of a conversation. Demo data sets `past` to the time of an earlier message. */
  addMessage(chat: Chat, message: NewMessage, past?: number): StoredMessage {
    const time = past ?? Date.now();
    if (past === undefined) {
      this.removeGuardiansOfAdults([chat]);
      const present = chat.members.filter(isInChat).map(({ userAccountId }) => userAccountId);
      // Somebody may have become a guardian since the last message.
      for (const id of this.withGuardians(chat.club, present, hasChosenMembers(chat))) {
        if (!present.includes(id)) {
          this.addOrBringBack(chat, id, time);
        }
      }
    }
    const last = chat.messages.at(-1);
    const sender = chat.members.find(({ userAccountId }) => userAccountId === message.userAccountId);
    // People who have just joined must see the new message, and those who have just left must not. The times must also
    // have the same order as the ids.
    const moved = chat.members.map(({ joinedDateTimestamp, removedDateTimestamp, absences }) =>
      Math.max(removedDateTimestamp, absences?.at(-1)?.until ?? joinedDateTimestamp),
    );
    const sentTimestamp = Math.max(time, 1 + Math.max(last?.sentTimestamp ?? 0, ...moved));
    // People who send a message to many people, or who wrote it without a network, may not have read the latest
    // messages yet.
    const hasRead =
      past !== undefined ||
      !this.countUnread(chat, sender, this.messagesVisibleTo(chat, message.userAccountId));
    const conversationMessageId = this.world.nextId('conversationMessage');
    const added: StoredMessage = {
      unseen: true,
      message: '',
      sentLocal: sentTimestamp,
      pinMessage: false,
      statusMessage: false,
      quotedMessageId: -1,
      deleted: -1,
      ...message,
      sentTimestamp,
      attachments: (message.attachments ?? []).map((attachment) =>
        this.storeAttachment(attachment, conversationMessageId),
      ),
      conversationMessageId,
      conversationId: chat.record.conversationId,
      conversationUserId: sender?.conversationUserId ?? -1,
      previousMessageId: last?.conversationMessageId ?? 0,
    };
    chat.messages.push(added);
    chat.editedAt = time;
    if (sender) {
      Object.assign(sender, { sentId: conversationMessageId, sentDateTimestamp: sentTimestamp });
      if (hasRead) {
        this.markAsViewed(chat, sender, conversationMessageId, sentTimestamp);
      }
    }
    return added;
  }

  markAsDelivered({ messages }: Chat, member: ChatMember, named: number, time = Date.now()): void {
    const id = Math.min(named, messages.at(-1)?.conversationMessageId ?? 0);
    if (id <= member.deliveredId) return;
    Object.assign(member, { deliveredId: id, deliveredDateTimestamp: time });
  }

  markAsViewed(chat: Chat, member: ChatMember, named: number, time = Date.now()): void {
    const id = Math.min(named, chat.messages.at(-1)?.conversationMessageId ?? 0);
    this.markAsDelivered(chat, member, id, time);
    if (id > member.viewedId) {
      Object.assign(member, { viewedId: id, viewedDateTimestamp: time });
    }
  }

  /**
   * A person’s conversations, also those that they have left. Conversations with people whom they have blocked aren’t
   * included.
   */
  visibleTo(userId: number): Chat[] {
    return [...this.all.values()].filter(
      (chat) =>
        chat.members.some((member) => member.userAccountId === userId) &&
        !this.isBlockedBy(chat, userId) &&
        !this.isClosedFor(chat, userId),
    );
  }

  /**
   * Whether a conversation is closed to somebody. All conversations are closed until people confirm the address to
   * which the club invited them. Groups are also closed while people wait for the club to accept them.
   */
  isClosedFor({ record, club }: Chat, userId: number): boolean {
    const member = this.world.membership(club, userId);
    if (!member) return false;
    return (
      !isInvitedPerson(this.world, member) || (record.conversationType !== 'Standard' && !!member.waiting)
    );
  }

  /** Whether this is a conversation with only one other person, whom the reader has blocked. */
  isBlockedBy({ record, members }: Chat, userId: number): boolean {
    const blocked = this.world.accounts.get(userId)?.brivelSettings?.contactsFilter?.blockedUserAccountIds;
    if (!blocked?.length) return false;

    const others = members.filter((member) => member.userAccountId !== userId);
    if (record.conversationType !== 'Standard') {
      const [only, another] = others.filter(isInChat);
      return !!only && !another && blocked.includes(only.userAccountId);
    }

    // In a chat with a child, only the child counts. Blocking a guardian who reads along doesn’t end the chat.
    const child = others.find((member) => member.primaryUser);
    return (child ? [child] : others).some((member) => blocked.includes(member.userAccountId));
  }

  /** The conversation as one of its members sees it. */
  show(chat: Chat, userId: number): Conversation {
    const own = chat.members.find((member) => member.userAccountId === userId);
    const seen = this.messagesVisibleTo(chat, userId);
    const latest = seen.at(-1);
    const { record, members } = chat.stateWhenLeft.get(userId) ?? chat;
    const { addressBookId = record.addressBookId } = this.world.clubs.get(this.clubFor(chat, userId)) ?? {};
    return {
      ...record,
      addressBookId,
      conversationUsers: members.map(withoutPrivateMarks),
      ...(own && { userConversationData: withPrivateMarks(own) }),
      messages: [],
      latestMessage: latest ? this.showMessage(chat, latest, userId) : null,
      latestMessageId: latest?.conversationMessageId ?? null,
      newMessages: this.countUnread(chat, own, seen),
      hasTalk: seen.some(({ broadcastMessage }) => !broadcastMessage),
    };
  }

  /**
   * The club in which somebody finds a conversation. If parents aren’t in the club that writes to their child, it is
   * another club of the child.
   */
  clubFor({ club, members }: Chat, userId: number): string {
    if (!this.world.clubs.has(club) || this.world.membership(club, userId)) return club;
    const isChilds = (other: string) =>
      members.some((one) => this.world.membership(other, one.userAccountId)?.guardianIds.includes(userId));
    return this.world.clubsOf(userId).find((other) => isChilds(other.club))?.club ?? club;
  }

  /** The messages that were written while somebody took part. */
  messagesVisibleTo({ members, messages }: Chat, userId: number): StoredMessage[] {
    const own = members.find((member) => member.userAccountId === userId);
    return own ? messages.filter((message) => wasMemberWhenSent(own, message)) : [];
  }

  /**
   * A message as somebody may see it. Only the person who deleted a message and the club’s administrators can still
   * read its text.
   */
  showMessage({ club }: Chat, kept: StoredMessage, userId: number): ConversationMessage {
    const { unseen, ...message } = kept;
    void unseen;
    const sentToAll = this.broadcasts.get(message.broadcastConversationMessageId ?? 0);
    const { unseen: hidden, ...record } = sentToAll ?? {};
    void hidden;
    const shown = {
      ...message,
      ...(sentToAll && { broadcastConversationMessage: record as ConversationMessage }),
    };
    const isLive = !message.deleted || message.deleted === -1;
    if (isLive || message.deletorId === userId || this.world.membership(club, userId)?.isAdministrator) {
      return shown;
    }
    return { ...message, message: '', attachments: [], resourceTags: [] };
  }

  /** The copies of a message that was sent to many people, each with its conversation. */
  copiesOf({ conversationMessageId }: StoredMessage): [StoredMessage, Chat][] {
    if (!this.broadcasts.has(conversationMessageId)) return [];
    const isCopy = (one: StoredMessage) => one.broadcastConversationMessageId === conversationMessageId;
    return [...this.all.values()].flatMap((chat) =>
      chat.messages.filter(isCopy).map((copy): [StoredMessage, Chat] => [copy, chat]),
    );
  }

  /**
   * Who has received and read a message that was sent to many people. Each of them has a copy in another conversation,
   * with another id.
   */
  readersOf(message: StoredMessage): ConversationUser[] {
    const { conversationMessageId: id, userAccountId: sender } = message;
    const readers = this.copiesOf(message).flatMap(([copy, { members }]) => {
      // The ids of a copy can’t be compared with the id of this message. So the result only says whether the member has
      // read up to just before the message, exactly to it, or further.
      const here = (mark: number) => id + Math.sign(mark - copy.conversationMessageId);
      return members
        .filter((member) => member.userAccountId !== sender && wasMemberWhenSent(member, copy))
        .map((member) => ({
          ...withoutPrivateMarks(member),
          joinedDateTimestamp: 0,
          removedDateTimestamp: -1,
          absences: undefined,
          deliveredId: here(member.deliveredId),
          viewedId: here(member.viewedId),
        }));
    });
    // Parents may have a second copy in their child’s chat. The one that they have read counts.
    readers.sort((one, other) => one.viewedId - other.viewedId);
    return [...new Map(readers.map((reader) => [reader.userAccountId, reader])).values()];
  }

  private countUnread({ markedUnreadAt }: Chat, own: ChatMember | undefined, seen: StoredMessage[]) {
    if (!own || !isInChat(own)) return 0;
    let count = 0;
    for (let at = seen.length - 1; at >= 0; at--) {
      const message = seen[at] as StoredMessage;
      if (message.conversationMessageId <= own.viewedId) break;
      if (countsAsUnread(message, own)) {
        count++;
      }
    }
    return count || Number(markedUnreadAt.has(own.userAccountId));
  }

  /**
   * Whether a file was in a message that the person may read. Without this check, people could guess the ids of other
   * files.
   */
  hasReceivedFile(
    { contentType, contentId }: Pick<Attachment, 'contentType' | 'contentId'>,
    userId: number,
  ): boolean {
    const isMedia = contentType === 'CustomPractice';
    const isIt = (file: Attachment) =>
      file.contentId === contentId && (file.contentType === 'CustomPractice') === isMedia;
    return this.visibleTo(userId).some((chat) =>
      this.messagesVisibleTo(chat, userId).some((message) =>
        this.showMessage(chat, message, userId).attachments.some(isIt),
      ),
    );
  }

  /** Stores an attached file separately. The app loads it when it shows the message. */
  private storeAttachment(attachment: Attachment, conversationMessageId: number): Attachment {
    const { contentId, contentType, sketchData, sessionData, attachmentLocalId, localId } = attachment;
    const file = { ...sketchData, customPracticeId: contentId } as SketchData;
    if (sketchData && !this.sketches.has(contentId)) {
      this.sketches.set(contentId, file);
    }
    if (sessionData && !this.sessions.has(contentId)) {
      this.sessions.set(contentId, { ...sessionData, sessionEntityId: contentId });
    }
    const attachmentId = this.world.nextId('attachment');
    return { attachmentId, attachmentLocalId, localId, contentId, contentType, conversationMessageId };
  }
}

/** Whether people can join and leave a group freely. In the chats of teams and matches, the members are fixed. */
export const isOpenGroup = ({ record }: Chat): boolean =>
  record.conversationType === 'Group' && !record.labels?.length && !record.eventFixtureId;

const hasChosenMembers = (chat: Chat) => chat.record.conversationType === 'Standard' || isOpenGroup(chat);

/** Whether a message counts as unread. Status messages, such as that somebody has joined, don’t. */
const countsAsUnread = ({ userAccountId, deleted = -1, statusMessage }: StoredMessage, own: ChatMember) =>
  userAccountId !== own.userAccountId && deleted === -1 && !statusMessage;

export const isInChat = ({ removedDateTimestamp }: ChatMember) => removedDateTimestamp === -1;

/** A member’s own place in a conversation, with their private marks. */
export function withPrivateMarks({ unseen, ...member }: ChatMember): ConversationUser {
  void unseen;
  return member;
}

/**
 * Removes a member’s private marks, because nobody else should know whether they have archived or muted a conversation.
 */
export function withoutPrivateMarks(member: ChatMember): ConversationUser {
  const shown = withPrivateMarks(member);
  for (const mark of ['archivedTimestamp', 'silent', 'muteUntilTimestamp'] as const) {
    delete shown[mark];
  }
  return shown;
}
