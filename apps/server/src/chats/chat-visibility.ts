import { isInConversation, wasMemberWhenSent } from '@common/conversations';
import { canReach, hasBlockedAllOthers, type Participants } from '../protection/blocked-people';
import { isInvitedPerson, needsGuardian } from '../sign-up/accounts';
import type { World } from '../world';
import type { ChatGuardians } from './chat-guardians';
import {
  findMember,
  guardiansIn,
  hasChosenMembers,
  writersOf,
  type Chat,
  type StoredMessage,
} from './chat-records';

/** Decides who may see a conversation and its messages. */
export class ChatVisibility {
  constructor(
    private readonly world: World,
    private readonly guardians: ChatGuardians,
  ) {}

  /**
   * Whether somebody can’t open a conversation yet. All conversations are closed until people confirm the address to
   * which the club sent their invitation. Groups and chats with other people’s children are also closed until the club
   * accepts them as members. So whoever is put back into the waiting room can’t go on writing to a child.
   *
   * Nobody hears of a one-to-one chat that somebody else has only opened. Perhaps a child sees there that a guardian
   * reads along, and prefers to talk about them elsewhere.
   */
  isClosedFor(chat: Chat, userId: number): boolean {
    const isOneToOne = chat.record.conversationType === 'Standard';
    if (isOneToOne && !chat.messages.length && !chat.openedBy.has(userId)) return true;

    const member = this.world.membership(chat.club, userId);
    if (!member) return false;
    if (!isInvitedPerson(this.world, member)) return true;

    return !!member.waiting && (!isOneToOne || this.isWritingToChildOfOthers(chat, userId));
  }

  private isWritingToChildOfOthers(chat: Chat, userId: number): boolean {
    const writers = writersOf(chat);
    // Guardians who read along have to see what others write to their child, and to report it.
    const isReadingAlong = !writers.some(({ userAccountId }) => userAccountId === userId);
    if (isReadingAlong) return false;

    return writers.some(({ userAccountId }) => {
      const person = this.world.personIn(chat.club, userAccountId);
      const isByChoice = hasChosenMembers(chat);
      const guardianIds = this.guardians.guardianIdsReadingAlong(chat.club, userAccountId, { isByChoice });
      const isChild = guardianIds.length > 0 || (!!person && needsGuardian(person));
      return isChild && userAccountId !== userId && !guardianIds.includes(userId);
    });
  }

  /** Whether somebody has blocked everybody else who takes part in this conversation. */
  isBlockedBy(chat: Chat, userId: number): boolean {
    return hasBlockedAllOthers(this.world, this.participantsOf(chat), userId);
  }

  /** Whether a member of a conversation gets what another member writes there. */
  canReach(chat: Chat, writerId: number, readerId: number): boolean {
    return canReach(this.world, this.participantsOf(chat), writerId, readerId);
  }

  /** Whether everybody else in a conversation gets what this member writes there. */
  canReachEverybody(chat: Chat, writerId: number): boolean {
    return chat.members
      .filter(isInConversation)
      .every(({ userAccountId }) => this.canReach(chat, writerId, userAccountId));
  }

  private participantsOf(chat: Chat): Participants {
    const isGroup = chat.record.conversationType !== 'Standard';
    // A one-to-one chat stays one between the same two people, even if one of them has left the club.
    const members = isGroup
      ? chat.members.filter(isInConversation)
      : [...writersOf(chat), ...guardiansIn(chat).filter(isInConversation)];
    const isByChoice = hasChosenMembers(chat);
    return {
      userIds: members.map(({ userAccountId }) => userAccountId),
      guardianIdsOf: (userId) => this.guardians.guardianIdsReadingAlong(chat.club, userId, { isByChoice }),
    };
  }

  /** The messages that were written while somebody took part, without those of people who can’t reach them. */
  messagesVisibleTo(chat: Chat, userId: number): StoredMessage[] {
    const ownMember = findMember(chat, userId);
    if (!ownMember) return [];

    const hiddenWriterIds = chat.members
      .map(({ userAccountId }) => userAccountId)
      .filter((writerId) => !this.canReach(chat, writerId, userId));
    return chat.messages.filter(
      (message) => wasMemberWhenSent(ownMember, message) && !hiddenWriterIds.includes(message.userAccountId),
    );
  }
}
