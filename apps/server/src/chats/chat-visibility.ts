import { isInConversation, wasMemberWhenSent } from '@common/conversations';
import { canReach, hasBlockedAllOthers, type Participants } from '../protection/blocked-people';
import { isInvitedPerson } from '../sign-up/accounts';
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
   * which the club sent their invitation. Groups are also closed until the club accepts them as members.
   */
  isClosedFor({ record, club }: Chat, userId: number): boolean {
    const member = this.world.membership(club, userId);
    if (!member) return false;

    const isGroup = record.conversationType !== 'Standard';
    return !isInvitedPerson(this.world, member) || (isGroup && !!member.waiting);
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
