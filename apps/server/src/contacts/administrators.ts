import { canSetUpClub } from '@common/rights';
import type { Session } from '../handlers';
import { Contacts } from './records';

export const administratorIdsOf = ({ world, club }: Session): number[] =>
  world
    .members(club)
    .filter(({ isAdministrator }) => isAdministrator)
    .map(({ userAccountId }) => userAccountId);

/** Whether this member is the only one who can set up the club. Without them, nobody could give that right to others. */
export function isLastAdministrator({ world, club }: Session, userAccountId: number): boolean {
  const contacts = new Contacts(world, club);
  const fullAdministrators = world
    .members(club)
    .filter((member) => !member.waiting && canSetUpClub(contacts.contactOf(member)));
  return fullAdministrators.length === 1 && fullAdministrators[0]?.userAccountId === userAccountId;
}
