import { canManageCheckIn } from '@common/rights';
import { MemberView } from '../contacts/records';
import type { Session } from '../handlers';
import { checkInsOf } from './locations';

/**
 * Whether all of these people have checked in at the club. The answer is only for officers who manage the check-in, and
 * is false for everybody else.
 */
export function haveCheckedIn(session: Session, userAccountIds: readonly number[]): boolean {
  if (!canManageCheckIn(new MemberView(session).ownContact)) return false;
  const checkIns = checkInsOf(session.world)(session.club);
  const checkedInIds = new Set(checkIns.map(({ userAccountId }) => userAccountId));
  return userAccountIds.every((id) => checkedInIds.has(id));
}
