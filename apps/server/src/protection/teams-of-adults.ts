import { ageOf } from '@common/members';
import { chatsOf } from '../chats/state';
import { canManageMember } from '../contacts/record-access';
import { withTeamsBelow } from '../contacts/records';
import { refuseUnless, type Session } from '../handlers';
import type { Member, TeamRole } from '../world';

const ADULT_AGE = 18;

/**
 * Refuses to let the manager of an adults’ team add any child to it, and so read what only coaches of the child may know,
 * such as allergies. The child’s own coaches, its guardians and the administrators may add it.
 */
export function refuseToAddChildToAdults(
  session: Session,
  { club, userAccountId }: Member,
  teamId: number,
): void {
  const { world } = session;
  const isChild = chatsOf(world).guardians.isChild(club, userAccountId);
  const mayAddChild = session.canActFor(userAccountId) || canManageMember(session, userAccountId);
  const age = ageOf(world.familyRecordOf(club, userAccountId)?.dob);
  // Juniors play with others who are up to three years older, such as 16-year-olds with 19-year-olds.
  const minimumAge = age === 'Unknown' ? ADULT_AGE : Math.max(ADULT_AGE, age + 4);
  refuseUnless(
    !isChild || mayAddChild || !isTeamOfAdults(session, teamId, minimumAge),
    'Only administrators and this child’s coaches can add them to a team of adults',
  );
}

/**
 * Whether most people in a team, section or group are adults, or at least as old as `minimumAge`. This isn’t so if nobody
 * is in it yet. Otherwise, coaches couldn’t fill a new children’s team.
 */
export function isTeamOfAdults(
  { world, club }: Pick<Session, 'world' | 'club'>,
  teamId: number,
  minimumAge = ADULT_AGE,
): boolean {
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
  return ages.filter((age) => age >= minimumAge).length > ages.length / 2;
}
