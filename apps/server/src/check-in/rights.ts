import { canManageCheckIn } from '@common/rights';
import { View } from '../contacts/records';
import type { Session } from '../handlers';
import { checkInsOf } from './locations';

/**
 * Whether the person may write to these people because they have checked in, for example after somebody fell ill. Only
 * people who manage the check-in may do so.
 */
export function haveCheckedIn(session: Session, userAccountIds: readonly number[]): boolean {
  if (!canManageCheckIn(new View(session).me)) return false;
  const came = new Set(checkInsOf(session.world)(session.club).map(({ userAccountId }) => userAccountId));
  return userAccountIds.every((id) => came.has(id));
}
