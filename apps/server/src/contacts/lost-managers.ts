import { fullName } from '@common/members';
import { websiteLanguage } from '@common/site-pages';
import type { Session } from '../handlers';
import { type Language, safeName } from '../letters';
import { notifyAboutMember, teamManagersOrAdministrators } from '../registration/team-requests';
import type { Member } from '../world';

const messages: Record<Language, (values: { team: string; manager: string }) => string> = {
  en: ({ team, manager }) =>
    `${manager} no longer looks after ${team}, and nobody else does. Please choose a new coach or manager, so that somebody sees who’s coming.`,
  es: ({ team, manager }) =>
    `${manager} ya no lleva ${team}, y no hay nadie más. Elige a otra persona para que alguien vea quién viene.`,
};

/**
 * Tells the administrators if the last manager of a team has left it. Otherwise, children would go on coming to training,
 * and nobody would read their parents’ answers. Administrators who have removed the manager themselves already know.
 */
export function reportLastManagerLeft(session: Session, manager: Member, teamId: number): void {
  const { world, club, clubRecord, userId, rights } = session;
  const members = world.members(club);
  const team = world.teams.get(teamId);
  const hasPlayers = members.some(({ roles }) =>
    roles.some((role) => role.teamId === teamId && role.isPlayer),
  );
  const hasManager = members.some((member) => world.isManagerOfTeam(member, teamId));
  if (!team || !hasPlayers || hasManager || rights.canManageMembers) return;

  const { userAccountId } = manager;
  const message = messages[websiteLanguage(clubRecord)]({
    team: safeName(team.name),
    manager: safeName(fullName(world.personIn(club, userAccountId) ?? {})),
  });
  const readerIds = teamManagersOrAdministrators(world, club, teamId, new Set([userAccountId]));
  notifyAboutMember(world, manager, readerIds, userId, message);
}
