import { fullName } from '@common/members';
import type { Session } from '../handlers';
import { safeName, sendLetter } from '../letters';
import { simplifiedName } from '../registration/same-person';
import type { Account, Member } from '../world';
import { takenNameLetter } from './letters';
import { directoryOf } from './state';

/**
 * Tells a club’s administrators if a member takes the name of a manager or officer. Two people may really have the same
 * name, so this isn’t refused. But somebody could also pass for a child’s coach.
 */
export function reportNameOfOfficer(
  { world, userId }: Pick<Session, 'world' | 'userId'>,
  account: Account,
  previousName: string,
): void {
  const name = fullName(account);
  if (name === previousName) return;

  const { userAccountId } = account;
  for (const { club } of world.clubsOf(userAccountId)) {
    const otherMembers = world.members(club).filter((member) => member.userAccountId !== userAccountId);
    const hasSameName = (member: Member) => {
      const person = world.personIn(club, member.userAccountId);
      return !!person && simplifiedName(person) === simplifiedName(account);
    };
    const { addresses } = directoryOf(world);
    const hasOffice = ({ isAdministrator, isTreasurer, roles, addressId }: Member) =>
      isAdministrator ||
      isTreasurer ||
      roles.some(({ isManager }) => isManager) ||
      !!addresses.get(addressId)?.clubAccesses;
    const isNameOfOfficer = otherMembers.some((member) => hasSameName(member) && hasOffice(member));
    if (!isNameOfOfficer) continue;

    const administratorIds = otherMembers
      .filter(({ isAdministrator }) => isAdministrator)
      .map((member) => member.userAccountId);
    sendLetter({ world, club, userId }, administratorIds, takenNameLetter, {
      newName: safeName(name),
      previousName: safeName(previousName),
      link: `${world.origin}/app/contacts/open/${userAccountId}`,
    });
  }
}
