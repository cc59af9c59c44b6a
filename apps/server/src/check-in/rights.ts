import { canManageCheckIn } from '@common/rights';
import { View } from '../contacts/records';
import type { Session } from '../handlers';
import { checkInsOf } from './locations';

/** Who keeps the check-in writes to those who came, as when somebody there fell ill. */
export function cameHere(session: Session, userAccountIds: readonly number[]): boolean {
  if (!canManageCheckIn(new View(session).me)) return false;
  const came = new Set(checkInsOf(session.world)(session.club).map(({ userAccountId }) => userAccountId));
  return userAccountIds.every((id) => came.has(id));
}
