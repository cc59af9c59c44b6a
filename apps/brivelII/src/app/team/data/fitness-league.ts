import { guardianIdsOf, isAdultMember } from '@common/members';
import type { Contact, ContactAddress, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import type { FitnessActivity, MemberActivity } from '@common/wire/team';
import { rolesInTeam } from './team-people';

export type ChartType = 'steps' | 'minutes';
/** Which members of a team the league shows. An empty text means all. */
export type LeagueFilter = '' | 'playersOnly' | 'nonPlayers';

/** The goals for a day. */
export const dailyGoals: Record<ChartType, number> = { steps: 10_000, minutes: 30 };

// The following functions use the time zone of the phone, because phones count the steps of a day in their own time
// zone. The club may be in another one.

export function startOfDay(time: number, days = 0): number {
  const day = new Date(time);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + days).getTime();
}

/** The Monday of the week that contains `time`, or of the week that is `weeks` later. */
export function startOfWeek(time: number, weeks = 0): number {
  const daysSinceMonday = (new Date(time).getDay() + 6) % 7;
  return startOfDay(time, 7 * weeks - daysSinceMonday);
}

/** The starts of several days in a row, by default of a week. */
export function consecutiveDays(start: number, count = 7): number[] {
  return Array.from({ length: count }, (_, index) => startOfDay(start, index));
}

/** Formats a day in the phone's time zone and the person's language. */
export function formatDay(time: number, language: string, format: Intl.DateTimeFormatOptions): string {
  const locale = language === 'en' ? 'en-GB' : language;
  return new Date(time).toLocaleDateString(locale, format);
}

export const isLeagueRunning = ({ fitnessLeague = 0 }: Pick<ContactLabel, 'fitnessLeague'>) =>
  fitnessLeague > 0;

export function takesPartInLeague(address: Partial<ContactAddress> | null | undefined): boolean {
  const hasJoined = (address?.fitnessLeagueOptIn ?? 0) > 0;
  return hasJoined && !hasLeftLeague(address);
}

/**
 * Whether a member has left the league. The server sends this field only to some people. For everybody else, it leaves
 * out members who don't take part.
 */
export function hasLeftLeague(address: Partial<ContactAddress> | null | undefined): boolean {
  return (address?.fitnessLeagueOptOut ?? 0) > 1;
}

/** Whether a person may see everybody in a team's league. Other people only see members of their own family. */
export function canSeeLeague(
  person: Pick<CurrentUser, 'voucherAdministrator' | 'addressLabels'>,
  label: ContactLabel,
): boolean {
  return !!person.voucherAdministrator || rolesInTeam(person, label).length > 0;
}

/** The children in a team’s league for whom a guardian decides whether they may take part. */
export function childrenInLeague(
  contacts: readonly Contact[],
  label: ContactLabel,
  guardianId: number,
): Contact[] {
  return leagueMembers(contacts, label, '').filter(
    (member) => !isAdultMember(member) && guardianIdsOf(member, member.addressBookId).includes(guardianId),
  );
}

/** The members who can appear in the league of a team. */
export function leagueMembers(
  contacts: readonly Contact[],
  label: ContactLabel,
  filter: LeagueFilter,
): Contact[] {
  return contacts.filter((contact) => {
    const roles = rolesInTeam(contact, label);
    if (!roles.length) return false;
    if (!filter) return true;

    const isPlayer = roles.some(({ clubRole }) => clubRole.isPlayer);
    return filter === 'playersOnly' ? isPlayer : !isPlayer;
  });
}

/**
 * Whether a team has helpers, who neither play nor manage, and also other members. The page only offers a filter if it
 * has both.
 */
export function hasMixOfPlayers(contacts: readonly Contact[], label: ContactLabel): boolean {
  const members = leagueMembers(contacts, label, '');
  const isHelper = (contact: Contact) =>
    rolesInTeam(contact, label).some(({ clubRole }) => !clubRole.isPlayer && !clubRole.isManager);
  return members.some(isHelper) && !members.every(isHelper);
}

export interface LeagueRow extends Record<ChartType, number> {
  contact: Contact;
  /** The member's result as a percentage of the best one. */
  share: number;
  position: number;
}

function totalActivity(days: readonly FitnessActivity[], type: ChartType): number {
  return days.reduce((total, day) => total + (day[type] || 0), 0);
}

/** Ranks the members by steps or minutes, with the best one first. Members who don't take part are left out. */
export function rankMembers(
  members: readonly Contact[],
  activity: readonly MemberActivity[],
  type: ChartType,
): LeagueRow[] {
  const membersById = new Map(members.map((contact) => [contact.userAccountId, contact]));
  const results = activity.flatMap(({ userAccountId, fitnessActivity: days }) => {
    const contact = membersById.get(userAccountId);
    if (!contact || hasLeftLeague(contact.address)) return [];
    return { contact, steps: totalActivity(days, 'steps'), minutes: totalActivity(days, 'minutes') };
  });
  const bestResult = Math.max(...results.map((result) => result[type]), 0);
  const resultForFullBar = bestResult || dailyGoals[type];
  results.sort((a, b) => b[type] - a[type]);
  return results.map((result, index) => ({
    ...result,
    share: Math.round((result[type] / resultForFullBar) * 100),
    position: index + 1,
  }));
}

export interface ActivitySummary {
  total: number;
  /** How much of the goal for these days was reached, in percent. It can be more than 100. */
  percentage: number;
}

export function summariseActivity(days: readonly FitnessActivity[], type: ChartType): ActivitySummary {
  const exactTotal = totalActivity(days, type);
  const total = type === 'steps' ? Math.round(exactTotal) : Math.ceil(exactTotal);
  if (!days.length) return { total, percentage: 0 };

  const goal = dailyGoals[type] * days.length;
  return { total, percentage: Math.round((exactTotal / goal) * 100) };
}
