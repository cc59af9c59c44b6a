import { HOUR_MS } from '@common/time';
import type { SquadEntry, TeamSiteData } from '@common/wire/contacts';
import { daysFromToday } from '../demo/tools';
import type { Team, World } from '../world';

const editedAt = daysFromToday(-20, 18);

/**
 * What a demo team shows on the club’s website. All teams show their calendar, and one team also shows everything else.
 */
export function createDemoTeamSite(world: World, { teamId, club, name }: Team): TeamSiteData {
  const common = {
    public: true,
    hasCalendar: true,
    editedTimestamp: editedAt,
    lastPublishedTimestamp: editedAt + HOUR_MS,
    teamCalendar: { fixtures: true, results: true, training: true, social: true },
  };
  if (name !== 'Women’s 2nds') return { ...common, hasNews: false, hasSquad: false, teamPage: {} };

  const people = world.members(club).flatMap((member) => {
    const role = member.roles.find((one) => one.teamId === teamId);
    return role && !member.waiting ? [{ ...member, role }] : [];
  });
  const entry = ({ userAccountId }: { userAccountId: number }) => ({ userAccountId, useProfileImage: true });
  const managers = people.filter(({ role }) => role.isManager);
  const players = people.filter(({ role }) => role.isPlayer);
  const squadInfo: SquadEntry[] = [
    { subtitle: 'Staff' },
    ...managers.map((one) => ({ ...entry(one), clubRole: one.role.name, canMessage: true })),
    { subtitle: 'Players' },
    ...players.map(entry),
  ];
  return {
    ...common,
    hasNews: true,
    hasSquad: true,
    teamPage: {
      hasContacts: true,
      contacts: managers.map((one) => ({ ...entry(one), title: one.role.name, canMessage: true })),
      showIntro: true,
      introText:
        '<p>We play in the second division of the Coast League, on Saturdays at two. Half of us started as adults, some last year. If you can run for a bus, you can play on the wing.</p><p>New players are welcome all season: come on a Wednesday, or <a href="<%= dirRoute %>/contact">write to us</a> first.</p>',
      showTraining: true,
      trainingTimes: [
        {
          sessionName: 'Team training',
          dayOfWeek: 'Wednesday',
          time: '19:00',
          endTime: '20:30',
          venue: 'Saltmarsh Ground, main pitch',
        },
        { sessionName: 'Goalkeepers, and whoever likes mud', dayOfWeek: 'Friday', time: '18:00' },
      ],
      recentNews: true,
      fixtures: true,
      results: true,
    },
    squadData: { lastUpdated: editedAt, squadInfo },
  };
}
