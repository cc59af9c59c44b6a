import type { OtherAdultNeeded } from '@common/wire/chats';
import { chatsOf } from '../chats/state';
import { support } from '../demo/clubs';
import { Refusal, type Session } from '../handlers';
import { hasOpenedClub } from '../letters';
import { addressesAndNumbersOf } from '../sign-up/accounts';
import type { World } from '../world';

/** A chat or a private discussion in which somebody wants to write. It may not exist yet. */
export interface PlannedConversation {
  club: string;
  /** Everybody who can read it, including the guardians of children. */
  readerIds: readonly number[];
  /** Whether it is for all people of a team or match, so that nobody has chosen its members one by one. */
  isForTeam?: boolean;
  /** Whether a child has already written to the adult when no other adult could read it. */
  isBegunByChild: () => boolean;
}

/**
 * Refuses to let an adult begin a conversation with a child that no other adult can read. The child’s own guardians may
 * do so, and everybody may answer a child.
 */
export function refuseToBeAloneWithChild(
  { world, userId }: Pick<Session, 'world' | 'userId'>,
  { club, readerIds, isForTeam, isBegunByChild }: PlannedConversation,
): void {
  const chats = chatsOf(world);
  const isChild = (id: number) => chats.guardians.isChild(club, id);
  const isWriterChild = isChild(userId) && !chats.guardians.isSaidToBeAdult(club, userId);
  if (club === support.club || isWriterChild) return;

  const otherIds = readerIds.filter((id) => id !== userId);
  const isOwnChild = (id: number) =>
    chats.guardians.guardianIdsReadingAlong(club, id, { isByChoice: true }).includes(userId);
  const childId = otherIds.find((id) => isChild(id) && !isOwnChild(id));
  if (!childId) return;

  const isGuardian = (id: number) =>
    otherIds.some((otherId) =>
      chats.guardians.guardianIdsReadingAlong(club, otherId, { isByChoice: true }).includes(id),
    );
  const canSignIn = (id: number) => addressesAndNumbersOf(world.accounts.get(id)!).length > 0;
  const canOtherAdultRead = otherIds
    .filter((id) => !isChild(id))
    .some((id) => (isGuardian(id) ? canSignIn(id) : usesClub(world, club, id)));
  // A coach has to reach the whole team, even if no parent is in the club.
  const canTeamRead = !!isForTeam && otherIds.length > 1;
  if (canOtherAdultRead || canTeamRead || isBegunByChild()) return;

  const { firstName = '' } = world.personIn(club, childId) ?? {};
  throw new Refusal(
    `${firstName} is under 18, and no other adult could read this chat. Here, you can only answer. To write first, please start a group with another adult, such as a coach.`,
    { needsOtherAdult: true } satisfies OtherAdultNeeded,
  );
}

/** Whether a member has opened the club. Otherwise, a coach could add somebody to the chat who never reads it. */
function usesClub(world: World, club: string, userId: number): boolean {
  const member = world.membership(club, userId);
  return !!member && hasOpenedClub(world, member);
}
