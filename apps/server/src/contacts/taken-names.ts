import { fullName } from '@common/members';
import { simplifiedName, simplifiedText } from '@common/same-person';
import { profileLink, safeName, sendLetter } from '../letters';
import type { Account, Member, World } from '../world';
import { takenNameLetter } from './letters';
import { directoryOf } from './state';

/**
 * Tells the administrators of these clubs if somebody takes the name of another member. Two people may really have the
 * same name, so this isn’t refused. But somebody could also pass for a child’s coach, or write in the name of a teammate.
 * `previousName` is empty if the person has just joined. Then only the names of managers and officers count, because
 * fathers and sons often have the same name.
 */
export function reportTakenName(
  world: World,
  account: Account,
  previousName: string,
  clubs: readonly string[],
): void {
  const { userAccountId } = account;
  const hasOnlyNewSpelling = simplifiedText(previousName) === simplifiedName(account);
  if (hasOnlyNewSpelling) return;

  for (const club of clubs) {
    const otherMembers = world.members(club).filter((member) => member.userAccountId !== userAccountId);
    const isNameTaken = otherMembers.some(
      (member) => (previousName || hasOffice(world, member)) && hasSameName(world, member, account),
    );
    if (!isNameTaken) continue;

    const administrators = otherMembers.filter(({ isAdministrator }) => isAdministrator);
    const administratorIds = administrators.map((member) => member.userAccountId);
    sendLetter({ world, club, userId: userAccountId }, administratorIds, takenNameLetter, {
      newName: safeName(fullName(account)),
      previousName: safeName(previousName),
      link: profileLink({ world, club }, userAccountId),
    });
  }
}

function hasOffice(world: World, { isAdministrator, isTreasurer, roles, addressId }: Member): boolean {
  const isManager = roles.some((role) => role.isManager);
  const hasClubAccess = !!directoryOf(world).addresses.get(addressId)?.clubAccesses;
  return isAdministrator || isTreasurer || isManager || hasClubAccess;
}

function hasSameName(world: World, { club, userAccountId }: Member, account: Account): boolean {
  const person = world.personIn(club, userAccountId);
  return !!person && simplifiedName(person) === simplifiedName(account);
}
