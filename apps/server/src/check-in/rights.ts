import { canManageCheckIn } from '@common/rights';
import { MemberView } from '../contacts/records';
import type { Session } from '../handlers';
import { checkInsOf } from './locations';

/**
 * Whether all of these people have checked in at the club. Only officers who manage the check-in learn this, and for
 * everybody else the answer is false. The officers may write to these people, for example after somebody fell ill.
 */
export function haveCheckedIn(session: Session, userAccountIds: readonly number[]): boolean {
  if (!canManageCheckIn(new MemberView(session).ownContact)) return false;
  const checkIns = checkInsOf(session.world)(session.club);
  const checkedInIds = new Set(checkIns.map(({ userAccountId }) => userAccountId));
  return userAccountIds.every((id) => checkedInIds.has(id));
}
