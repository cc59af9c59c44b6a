import { isLive } from '@common/members';
import type { Contact, ContactAddress, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import type { FitnessActivity, MemberActivity } from '@common/wire/team';
import { placesOn } from './team-people';

export type ChartType = 'steps' | 'minutes';
/** Which members of a team the league shows. An empty text means all. */
export type LeagueFilter = '' | 'playersOnly' | 'nonPlayers';

/** The goals for a day. */
export const goals: Record<ChartType, number> = { steps: 10_000, minutes: 30 };

// Phones divide the days by their own time zone, and not by the club's.

export function startOfDay(time: number, days = 0): number {
  const day = new Date(time);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + days).getTime();
}

/** The Monday of the week that contains `time`, or of the week that is `weeks` later. */
export function startOfWeek(time: number, weeks = 0): number {
  return startOfDay(time, 7 * weeks - ((new Date(time).getDay() + 6) % 7));
}

export const daysFrom = (start: number, count = 7) =>
  Array.from({ length: count }, (_, day) => startOfDay(start, day));

/** Formats a day in the phone's time zone and the person's language. */
export function dayText(time: number, language: string, format: Intl.DateTimeFormatOptions): string {
  return new Date(time).toLocaleDateString(language === 'en' ? 'en-GB' : language, format);
}

export const isRunning = ({ fitnessLeague = 0 }: Pick<ContactLabel, 'fitnessLeague'>) => fitnessLeague > 0;

export function takesPart(address: Partial<ContactAddress> | null | undefined): boolean {
  const { fitnessLeagueOptIn = 0, fitnessLeagueOptOut = 0 } = address ?? {};
  return fitnessLeagueOptIn > 0 && !(fitnessLeagueOptOut > 1);
}

/**
 * Whether a member has left the league. Other members don't get this field, but the server sends them only people who
 * take part.
 */
const hasLeft = (address: Partial<ContactAddress> | null | undefined) =>
  (address?.fitnessLeagueOptOut ?? 0) > 1;

/** Whether a person may see the league of a team. Everybody else only sees their own family. */
export const seesLeague = (
  person: Pick<CurrentUser, 'voucherAdministrator' | 'addressLabels'>,
  label: ContactLabel,
): boolean => !!person.voucherAdministrator || placesOn(person, label).length > 0;

/** The members whom a league ranks. */
export function leagueMembers(
  contacts: readonly Contact[],
  label: ContactLabel,
  filter: LeagueFilter,
): Contact[] {
  return contacts.filter((contact) => {
    const places = placesOn(contact, label).filter(isLive);
    const plays = places.some(({ clubRole }) => clubRole.isPlayer);
    return places.length > 0 && (!filter || plays === (filter === 'playersOnly'));
  });
}

/** Whether some of the members, but not all, neither play nor manage. */
export function hasMixOfPlayers(contacts: readonly Contact[], label: ContactLabel): boolean {
  const members = leagueMembers(contacts, label, '');
  const others = members.filter((contact) =>
    placesOn(contact, label).some(({ clubRole }) => !clubRole.isPlayer && !clubRole.isManager),
  );
  return others.length > 0 && others.length < members.length;
}

export interface LeagueRow extends Record<ChartType, number> {
  contact: Contact;
  /** The member's result as a percentage of the best one. */
  share: number;
  position: number;
}

const sumOf = (days: readonly FitnessActivity[], type: ChartType) =>
  days.reduce((sum, day) => sum + (day[type] || 0), 0);

/** Ranks the members by steps or minutes, with the best one first. Members who don't take part are left out. */
export function ranking(
  members: readonly Contact[],
  activity: readonly MemberActivity[],
  type: ChartType,
): LeagueRow[] {
  const byId = new Map(members.map((contact) => [contact.userAccountId, contact]));
  const rows = activity.flatMap(({ userAccountId, fitnessActivity }) => {
    const contact = byId.get(userAccountId);
    if (!contact || hasLeft(contact.address)) return [];
    return { contact, steps: sumOf(fitnessActivity, 'steps'), minutes: sumOf(fitnessActivity, 'minutes') };
  });
  const best = Math.max(...rows.map((row) => row[type]), 0) || goals[type];
  return rows
    .sort((one, other) => other[type] - one[type])
    .map((row, at) => ({ ...row, share: Math.round((row[type] / best) * 100), position: at + 1 }));
}

export interface Summary {
  total: number;
  /** The percentage of the goal for these days. More than 100 if the member did more. */
  percentage: number;
}

export function summaryOf(days: readonly FitnessActivity[], type: ChartType): Summary {
  const sum = sumOf(days, type);
  const total = type === 'steps' ? Math.round(sum) : Math.ceil(sum);
  return { total, percentage: days.length ? Math.round((sum / (goals[type] * days.length)) * 100) : 0 };
}
