import { websiteLanguage } from '@common/site-pages';
import { areaState } from '../area-state';
import { runLater } from '../background';
import type { Session } from '../handlers';
import { type Language, recipientsOf, safeName } from '../letters';
import { notifyAboutMember } from '../registration/team-requests';
import type { Member } from '../world';

/** How long a wrong role can be corrected before the person is told. */
const CORRECTION_MS = 30_000;

interface ChangedManager {
  team: string;
  isManager: boolean;
  /** The child’s name if the message goes to a guardian. */
  child: string | undefined;
}

const messages: Record<Language, (values: ChangedManager) => string> = {
  en: ({ team, isManager, child }) =>
    isManager
      ? `${child ? `${child} now looks` : 'You now look'} after ${team}, and can see who’s coming. If this isn’t right, please tell the club.`
      : `${child ? `${child} no longer looks` : 'You no longer look'} after ${team}. If you didn’t expect this, please ask the club.`,
  es: ({ team, isManager, child }) =>
    isManager
      ? `${child ? `${child} ahora lleva` : 'Ahora llevas'} ${team} y puede${child ? '' : 's'} ver quién viene. Si no es correcto, avisa al club.`
      : `${child ? `${child} ya no lleva` : 'Ya no llevas'} ${team}. Si no te lo esperabas, pregunta al club.`,
};

/** The members and teams about which a message is waiting. If a role is changed and changed back, nobody is told. */
const waitingNewsOf = areaState(() => new Set<string>());

/**
 * Tells somebody who stays on a team if another person has made them its manager, or has ended this. Otherwise, a mother
 * wouldn’t know that parents now rely on her. Call this before the change.
 */
export function tellOfChangedManagerLater(session: Session, member: Member, teamId: number): void {
  const { world, club, clubRecord, actingUserId } = session;
  const { userAccountId } = member;
  const waitingNews = waitingNewsOf(world);
  const key = `${club} ${userAccountId} ${teamId}`;
  if (waitingNews.has(key)) return;

  const wasManager = world.isManagerOfTeam(member, teamId);
  waitingNews.add(key);
  runLater(CORRECTION_MS, () => {
    waitingNews.delete(key);
    const currentMember = world.membership(club, userAccountId);
    const team = world.teams.get(teamId);
    const isOnTeam = currentMember?.roles.some((role) => role.teamId === teamId);
    if (!currentMember || !team || !isOnTeam) return;

    const isManager = world.isManagerOfTeam(currentMember, teamId);
    if (isManager === wasManager) return;

    const language = websiteLanguage(clubRecord);
    const name = safeName(world.personIn(club, userAccountId)?.firstName ?? '');
    for (const { id } of recipientsOf({ world, club, userId: 0 }, [userAccountId])) {
      if (id === actingUserId) continue;

      const child = id === userAccountId ? undefined : name;
      const message = messages[language]({ team: safeName(team.name), isManager, child });
      notifyAboutMember(world, currentMember, [id], actingUserId, message);
    }
  });
}
