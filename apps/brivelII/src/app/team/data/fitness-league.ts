import { isLive } from '@common/members';
import type { Contact, ContactAddress, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import type { FitnessActivity, MemberActivity } from '@common/wire/team';
import { rolesInTeam } from './team-people';

export type ChartType = 'steps' | 'minutes';
/** Which members of a team the league shows. An empty text means all. */
export type LeagueFilter = '' | 'playersOnly' | 'nonPlayers';

/** The goals for a day. */
export const dailyGoals: Record<ChartType, number> = { steps: 10_000, minutes: 30 };

// All functions below use the time zone of the phone, and not that of the club, because phones count the steps of a day
// in it.

export function startOfDay(time: number, days = 0): number {
  const day = new Date(time);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + days).getTime();
}

/** The Monday of the week that contains `time`, or of the week that is `weeks` later. */
export function startOfWeek(time: number, weeks = 0): number {
  return startOfDay(time, 7 * weeks - ((new Date(time).getDay() + 6) % 7));
}

export const consecutiveDays = (start: number, count = 7) =>
  Array.from({ length: count }, (_, day) => startOfDay(start, day));

/** Formats a day in the phone's time zone and the person's language. */
export function formatDay(time: number, language: string, format: Intl.DateTimeFormatOptions): string {
  return new Date(time).toLocaleDateString(language === 'en' ? 'en-GB' : language, format);
}

export const isLeagueRunning = ({ fitnessLeague = 0 }: Pick<ContactLabel, 'fitnessLeague'>) =>
  fitnessLeague > 0;

export function takesPartInLeague(address: Partial<ContactAddress> | null | undefined): boolean {
  const { fitnessLeagueOptIn = 0, fitnessLeagueOptOut = 0 } = address ?? {};
  return fitnessLeagueOptIn > 0 && !(fitnessLeagueOptOut > 1);
}

/**
 * Whether a member has left the league. Most people don't receive this field of others. For them, the server has
 * already left out everybody who doesn't take part.
 */
const hasLeftLeague = (address: Partial<ContactAddress> | null | undefined) =>
  (address?.fitnessLeagueOptOut ?? 0) > 1;

/** Whether a person may see the league of a team. Other people only see members of their own family in it. */
export const canSeeLeague = (
  person: Pick<CurrentUser, 'voucherAdministrator' | 'addressLabels'>,
  label: ContactLabel,
): boolean => !!person.voucherAdministrator || rolesInTeam(person, label).length > 0;

/** The members whom a league ranks. */
export function leagueMembers(
  contacts: readonly Contact[],
  label: ContactLabel,
  filter: LeagueFilter,
): Contact[] {
  return contacts.filter((contact) => {
    const places = rolesInTeam(contact, label).filter(isLive);
    const plays = places.some(({ clubRole }) => clubRole.isPlayer);
    return places.length > 0 && (!filter || plays === (filter === 'playersOnly'));
  });
}

/**
 * Whether a team has both helpers, who neither play nor manage, and other members. Only then can the league be
 * filtered.
 */
export function hasMixOfPlayers(contacts: readonly Contact[], label: ContactLabel): boolean {
  const members = leagueMembers(contacts, label, '');
  const others = members.filter((contact) =>
    rolesInTeam(contact, label).some(({ clubRole }) => !clubRole.isPlayer && !clubRole.isManager),
  );
  return others.length > 0 && others.length < members.length;
}

export interface LeagueRow extends Record<ChartType, number> {
  contact: Contact;
  /** The member's result as a percentage of the best one. */
  share: number;
  position: number;
}

const totalActivity = (days: readonly FitnessActivity[], type: ChartType) =>
  days.reduce((sum, day) => sum + (day[type] || 0), 0);

/** Ranks the members by steps or minutes, with the best one first. Members who don't take part are left out. */
export function rankMembers(
  members: readonly Contact[],
  activity: readonly MemberActivity[],
  type: ChartType,
): LeagueRow[] {
  const byId = new Map(members.map((contact) => [contact.userAccountId, contact]));
  const rows = activity.flatMap(({ userAccountId, fitnessActivity }) => {
    const contact = byId.get(userAccountId);
    if (!contact || hasLeftLeague(contact.address)) return [];
    return {
      contact,
      steps: totalActivity(fitnessActivity, 'steps'),
      minutes: totalActivity(fitnessActivity, 'minutes'),
    };
  });
  const best = Math.max(...rows.map((row) => row[type]), 0) || dailyGoals[type];
  return rows
    .sort((one, other) => other[type] - one[type])
    .map((row, at) => ({ ...row, share: Math.round((row[type] / best) * 100), position: at + 1 }));
}

export interface ActivitySummary {
  total: number;
  /** The percentage of the goal for these days. More than 100 if the member did more. */
  percentage: number;
}

export function summariseActivity(days: readonly FitnessActivity[], type: ChartType): ActivitySummary {
  const sum = totalActivity(days, type);
  const total = type === 'steps' ? Math.round(sum) : Math.ceil(sum);
  return { total, percentage: days.length ? Math.round((sum / (dailyGoals[type] * days.length)) * 100) : 0 };
}
