import { ageOf, isAdult } from '@common/members';
import { chatsOf } from '../chats/state';
import { canManageMember } from '../contacts/record-access';
import { withTeamsBelow } from '../contacts/records';
import { refuseUnless, type Session } from '../handlers';
import type { Member, TeamRole } from '../world';

/**
 * Refuses to let the manager of an adults’ team add any child to it, and so read what only coaches of the child may know,
 * such as allergies. The child’s own coaches, its guardians and the administrators may add it.
 */
export function refuseToAddChildToAdults(
  session: Session,
  { club, userAccountId }: Member,
  teamId: number,
): void {
  const isChild = chatsOf(session.world).guardians.isChild(club, userAccountId);
  const mayAddChild = session.canActFor(userAccountId) || canManageMember(session, userAccountId);
  refuseUnless(
    !isChild || mayAddChild || !isTeamOfAdults(session, teamId),
    'Only administrators and this child’s coaches can add them to a team of adults',
  );
}

/**
 * Whether most people in a team, section or group are adults. This isn’t so if nobody is in it yet. Otherwise, coaches
 * couldn’t fill a new children’s team.
 */
export function isTeamOfAdults({ world, club }: Pick<Session, 'world' | 'club'>, teamId: number): boolean {
  const teamIds = withTeamsBelow({ world, club }, [teamId]);
  const isMainlyForRole = ({ isManager, isPlayer, name, teamId: id }: TeamRole) => {
    const isGroup = world.teams.get(id)?.kind === 'group';
    return teamIds.includes(id) && (isPlayer || (isGroup && !isManager && name !== 'Guardian'));
  };
  const ages = world
    .members(club)
    .filter(({ waiting, roles }) => !waiting && roles.some(isMainlyForRole))
    .map(({ userAccountId }) => ageOf(world.familyRecordOf(club, userAccountId)?.dob))
    .filter((age) => age !== 'Unknown');
  return ages.filter(isAdult).length > ages.length / 2;
}
