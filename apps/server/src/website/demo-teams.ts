/*
 * Creates the website data of a demo team. Each team starts from the same calendar-only data, and
 * the one team picked by its name gets a full page on top. For that, its members are paired with
 * their role in the team and split into managers and players, who then fill the contacts and the
 * squad list.
 */
import { HOUR_MS } from '@common/time';
import type { SquadEntry, TeamSiteData } from '@common/wire/contacts';
import { daysFromToday } from '../demo/tools';
import type { Team, TeamRole, World } from '../world';

const editedAt = daysFromToday(-20, 18);

/**
 * What a demo team shows on the club’s website. All teams show their calendar, and one team also shows everything else.
 */
export function createDemoTeamSite(world: World, { teamId, club, name }: Team): TeamSiteData {
  const calendarOnly: TeamSiteData = {
    public: true,
    hasCalendar: true,
    hasNews: false,
    hasSquad: false,
    editedTimestamp: editedAt,
    lastPublishedTimestamp: editedAt + HOUR_MS,
    teamCalendar: { fixtures: true, results: true, training: true, social: true },
    teamPage: {},
  };
  // Compares the displayed name, so a team that is called something else gets only the calendar.
  if (name !== 'Women’s 2nds') return calendarOnly;

  // Filters and pairs in one step: an empty list drops people without a role in this team and
  // those still waiting. Only the first matching role counts.
  const members = world.members(club).flatMap((member) => {
    const role = member.roles.find((memberRole) => memberRole.teamId === teamId);
    return role && !member.waiting ? [{ userAccountId: member.userAccountId, role }] : [];
  });
  // The two lists can overlap. Somebody who manages and plays appears under both subtitles of the
  // squad.
  const managers = members.filter(({ role }) => role.isManager);
  const players = members.filter(({ role }) => role.isPlayer);
  return {
    ...calendarOnly,
    hasNews: true,
    hasSquad: true,
    teamPage: {
      hasContacts: true,
      contacts: managers.map(({ userAccountId, role }) => ({
        userAccountId,
        useProfileImage: true,
        title: role.name,
        canMessage: true,
      })),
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
    squadData: { lastUpdated: editedAt, squadInfo: createSquad(managers, players) },
  };
}

interface TeamMember {
  userAccountId: number;
  role: TeamRole;
}

function createSquad(managers: TeamMember[], players: TeamMember[]): SquadEntry[] {
  const managerEntries = managers.map(({ userAccountId, role }) => ({
    userAccountId,
    useProfileImage: true,
    clubRole: role.name,
    canMessage: true,
  }));
  const playerEntries = players.map(({ userAccountId }) => ({ userAccountId, useProfileImage: true }));
  // A flat list in which a subtitle applies to the entries after it, so the order matters. One
  // manager and two players give five entries. The subtitles stay even if a group is empty.
  return [{ subtitle: 'Staff' }, ...managerEntries, { subtitle: 'Players' }, ...playerEntries];
}
