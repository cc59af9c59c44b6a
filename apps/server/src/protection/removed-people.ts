import { ageOf, isAdult } from '@common/members';
import { findFormerRecord } from '../contacts/state';
import { refuseUnless, type Session } from '../handlers';
import type { World } from '../world';
import { isTeamOfAdults } from './teams-of-adults';

// Whoever was removed comes back only through an administrator, who reads why they left. The club may have removed
// somebody to protect a child, and coaches often don’t know this. So they can only bring people back to a team of adults.

/** Whether an adult was removed from the club, and no administrator has let them in again. */
export function wasRemoved(world: World, club: string, userAccountId: number): boolean {
  const account = world.accounts.get(userAccountId);
  const member = world.membership(club, userAccountId);
  const isBack = !!member && !member.waiting && !member.isBackThroughCoach;
  return !!account && !isBack && isAdult(ageOf(account.dob)) && !!findFormerRecord(world, club, account);
}

/** Refuses to let a coach bring removed adults back to these teams, unless all of them are teams of adults. */
export function refuseToBringBack(
  session: Session,
  userAccountIds: readonly number[],
  teamIds: readonly number[],
): void {
  const { world, club, rights } = session;
  if (rights.canManageMembers || !userAccountIds.some((id) => wasRemoved(world, club, id))) return;

  const isOnlyAmongAdults = teamIds.length > 0 && teamIds.every((id) => isTeamOfAdults(session, id));
  refuseUnless(
    isOnlyAmongAdults,
    'This person was removed from the club. Please ask an administrator to add them again.',
  );
}

/**
 * Whether a coach is letting a removed adult into the club again. Ask this before the person becomes an accepted member, and
 * store it in `isBackThroughCoach`.
 */
export const isBroughtBackByCoach = ({ world, club, rights }: Session, userAccountId: number): boolean =>
  !rights.canManageMembers && wasRemoved(world, club, userAccountId);
