import { isInConversation, wasMemberWhenSent } from '@common/conversations';
import { ageOf, isAdult } from '@common/members';
import type { ConversationMessage } from '@common/wire/chats';
import { support } from '../demo/clubs';
import { hasConfirmedOwner, mayNeedGuardian } from '../sign-up/accounts';
import type { Account, Member, World } from '../world';
import { hasChosenMembers, type Chat } from './chat-records';

/** Knows which guardians read along in the conversations of children. */
export class ChatGuardians {
  constructor(private readonly world: World) {}

  /**
   * Adds the guardians of children to a list of people, because a child is never alone in a conversation. `isByChoice`
   * is true if somebody has chosen these people one by one. It is false in the chat of a team or match.
   */
  withGuardians(club: string, userIds: number[], { isByChoice } = { isByChoice: false }): number[] {
    const guardianIds = userIds.flatMap((id) => this.guardianIdsReadingAlong(club, id, { isByChoice }));
    return [...new Set([...userIds, ...guardianIds])];
  }

  /** Whether somebody needs protection as a child. It is enough if either the family or the club says so. */
  isChild(club: string, userAccountId: number): boolean {
    const ages = this.knownAgesOf(club, userAccountId);
    if (ages.length) return ages.some((age) => !isAdult(age));

    return this.guardianIdsReadingAlong(club, userAccountId, { isByChoice: true }).length > 0;
  }

  /**
   * Whether the family or the club says that somebody is an adult. Then this person can’t write to children as a child
   * may, even if the other says that they are one.
   */
  isSaidToBeAdult(club: string, userAccountId: number): boolean {
    return this.knownAgesOf(club, userAccountId).some(isAdult);
  }

  private knownAgesOf(club: string, userAccountId: number): number[] {
    const { world } = this;
    const records = [
      world.accounts.get(userAccountId),
      // The club may have typed the birthday of somebody who hasn’t opened it yet.
      world.familyRecordOf(club, userAccountId),
      // A 14-year-old may have joined as an adult, and the club may have corrected this since.
      world.personIn(club, userAccountId),
    ];
    return records.map((record) => ageOf(record?.dob)).filter((age) => age !== 'Unknown');
  }

  /** Whether somebody is in a conversation because they are the guardian of a child in it. */
  isNeededGuardian(chat: Chat, userAccountId: number): boolean {
    const isByChoice = hasChosenMembers(chat);
    return chat.members.some(
      (member) =>
        isInConversation(member) &&
        this.guardianIdsReadingAlong(chat.club, member.userAccountId, { isByChoice }).includes(userAccountId),
    );
  }

  /**
   * Whether somebody is the guardian of a child who was in a conversation when a message was sent. The child may have
   * been removed since, so that nobody asks about the message.
   */
  hasChildWhoReceived(
    chat: Chat,
    message: Pick<ConversationMessage, 'sentTimestamp'>,
    userAccountId: number,
  ): boolean {
    const isByChoice = hasChosenMembers(chat);
    return chat.members.some(
      (member) =>
        wasMemberWhenSent(member, message) &&
        this.guardianIdsReadingAlong(chat.club, member.userAccountId, { isByChoice }).includes(userAccountId),
    );
  }

  /**
   * The guardians who read along with a child. Normally, the club has named them. But anybody can create a club and add
   * somebody else’s child, so the child’s parents may read along in that club, too.
   */
  guardianIdsReadingAlong(
    club: string,
    userAccountId: number,
    { isByChoice }: { isByChoice: boolean },
  ): readonly number[] {
    const { world } = this;
    const account = world.accounts.get(userAccountId);
    if (club === support.club || !account || !mayNeedGuardian(account)) return [];

    const membership = world.membership(club, userAccountId);
    const guardianIds = membership?.guardianIds ?? [];
    const parentIds = this.findParentIds(account, membership, isByChoice);
    // If an ordinary member of this club is a parent of the child, the club’s own list of guardians can be trusted.
    const isParentAmongGuardians = (account.parentIds ?? parentIds).some(
      (id) => guardianIds.includes(id) && this.isOrdinaryMember(club, id),
    );
    return isParentAmongGuardians ? guardianIds : [...guardianIds, ...parentIds];
  }

  /**
   * The parents of a child, as the family has named them. If it hasn’t named anybody, they are the guardians in the
   * club that the child joined first.
   */
  private findParentIds(account: Account, membership: Member | undefined, isByChoice: boolean): number[] {
    const { world } = this;
    const earlierMemberships = this.findEarlierMemberships(account.userAccountId, membership);
    const [firstMembership] = earlierMemberships;
    const hasFamilyNamedParents = !!account.parentIds;
    // If the family hasn’t named any parents, the chat of a team or match only has the guardians whom the club has
    // named. This is safe, because nobody can choose the members of such a chat.
    const isTeamChat = !isByChoice;
    if (hasFamilyNamedParents || isTeamChat || !firstMembership) {
      return world.parentIdsOf(account.userAccountId, earlierMemberships);
    }

    // The guardians in the child’s first club count as parents. Administrators of that club don’t, because they could
    // make themselves the guardian of any child.
    const { club } = firstMembership;
    return firstMembership.guardianIds.filter((id) => !world.membership(club, id)?.isAdministrator);
  }

  /** The child’s memberships in the clubs that they joined before this one. The earliest comes first. */
  private findEarlierMemberships(userAccountId: number, membership: Member | undefined): Member[] {
    const firstJoinedAt = ({ joined, firstJoined }: Member) => firstJoined ?? joined;
    // Before the family has opened this club in the app, all of the child’s other clubs count as earlier ones.
    const hasOpenedClub = !!membership && !membership.detailsTypedByClub;
    const isEarlier = (other: Member) => !hasOpenedClub || firstJoinedAt(other) < firstJoinedAt(membership);
    return this.world
      .openedMembershipsOf(userAccountId)
      .filter((other) => other !== membership && isEarlier(other))
      .sort((one, other) => firstJoinedAt(one) - firstJoinedAt(other));
  }

  /** Whether somebody uses the app, has opened this club, and isn’t one of its administrators. */
  private isOrdinaryMember(club: string, userAccountId: number): boolean {
    const member = this.world.membership(club, userAccountId);
    if (!member || member.detailsTypedByClub || member.isAdministrator) return false;

    return hasConfirmedOwner(this.world, this.world.accounts.get(userAccountId)!);
  }
}
