import { isInCurrentSeason, isLive } from './members';
import type { Contact, ContactLabel } from './wire/contacts';
import type { RewardConversion } from './wire/fundraising';

/** The target in pounds for clubs that haven't set one. */
export const DEFAULT_TARGET = 1000;

/** Adds the amounts in pence, to avoid rounding errors. */
export function sumOfPounds(conversions: readonly { gbpClubAmount: number }[]): number {
  const pence = conversions.map(({ gbpClubAmount }) => Math.round(gbpClubAmount * 100));
  return pence.reduce((sum, amount) => sum + amount, 0) / 100;
}

export interface PaymentBucket {
  /** When the week or month begins. */
  timestamp: number;
  total: number;
}

export interface TeamContribution {
  contactLabel: ContactLabel;
  teamName: string;
  contribution: number;
  contributionLastSixWeeks: number;
  payingUserAccountIds: number[];
  payingLastSixWeeks?: number[];
}

/** What a club has raised, in pounds: in total, over time and by team. */
export interface LeaderboardPayments {
  totalPayment: number;
  /** In percent of the target. */
  totalProgress: number;
  lastSixWeeksPayment: number;
  paymentsByTeam: TeamContribution[];
  /** The oldest week comes first, and so does the oldest month. */
  recentWeeklyPayments: PaymentBucket[];
  allMonthlyPayments: PaymentBucket[];
}

/** The file in which the server stores a club's leaderboard. */
export interface LeaderboardData {
  leaderboard?: LeaderboardPayments;
  timestamp?: number;
  /** When the fundraising began, and its target. 0 if there is none. */
  fundraisingDate?: number;
  target?: number;
}

/** The current week and the five before it. Weeks begin on Sundays. */
export function weeklyBuckets(now = Date.now()): PaymentBucket[] {
  const sunday = new Date(now);
  sunday.setDate(sunday.getDate() - sunday.getDay());
  const [year, month, day] = [sunday.getFullYear(), sunday.getMonth(), sunday.getDate()];
  // Subtract days and not milliseconds, because some weeks are an hour longer or shorter.
  const weeksAgo = (weeks: number) => new Date(year, month, day - 7 * weeks).getTime();
  return [5, 4, 3, 2, 1, 0].map((weeks) => ({ timestamp: weeksAgo(weeks), total: 0 }));
}

/** The months that have begun since this time, including the current one. */
export function monthlyBuckets(since: number, now = Date.now()): PaymentBucket[] {
  const buckets: PaymentBucket[] = [];
  const today = new Date(now);
  const month = new Date(today.getFullYear(), today.getMonth(), 1);
  while (month.getTime() >= since) {
    buckets.unshift({ timestamp: month.getTime(), total: 0 });
    month.setMonth(month.getMonth() - 1);
  }
  return buckets;
}

export function roundAndSortBuckets(buckets: PaymentBucket[]): PaymentBucket[] {
  for (const bucket of buckets) {
    bucket.total = Math.round(bucket.total * 100) / 100;
  }
  return buckets.sort((a, b) => a.timestamp - b.timestamp);
}

/** Calculates what a club has raised. A member's contribution counts for each of their teams. */
export function leaderboard(
  conversions: readonly RewardConversion[],
  members: readonly Pick<Contact, 'userAccountId' | 'addressLabels'>[],
  labels: readonly ContactLabel[],
  target: number | undefined,
  weeks: PaymentBucket[],
  months: PaymentBucket[],
): LeaderboardPayments {
  const payments = conversions.filter(isSuccessfulPayment);
  const sixWeeksAgo = weeks[0]?.timestamp ?? 0;
  const recentPayments = payments.filter(({ created }) => created >= sixWeeksAgo);

  const teams = labels.filter((label) => label.displayTeam && isLive(label) && isInCurrentSeason(label));
  const paymentsByTeam = teams.map((team) => teamContribution(team, members, payments, recentPayments));

  const totalPayment = sumOfPounds(payments);
  const progress = Math.round((totalPayment / (target || DEFAULT_TARGET)) * 100);
  return {
    totalPayment,
    totalProgress: Math.min(100, progress),
    lastSixWeeksPayment: sumOfPounds(recentPayments),
    paymentsByTeam: sortByContribution(paymentsByTeam, { isSixWeeks: false }),
    recentWeeklyPayments: fillBuckets(weeks, payments),
    allMonthlyPayments: fillBuckets(months, payments),
  };
}

const isSuccessfulPayment = ({ status, gbpClubAmount }: RewardConversion): boolean =>
  gbpClubAmount > 0 && /^(pending|approved|settled|paid)$/i.test(status);

/** Adds up the payments of each week or month. */
function fillBuckets(buckets: PaymentBucket[], payments: readonly RewardConversion[]): PaymentBucket[] {
  const filled = buckets.map(({ timestamp }, index) => {
    const end = buckets[index + 1]?.timestamp ?? Infinity;
    const paymentsInBucket = payments.filter(({ created }) => created >= timestamp && created < end);
    return { timestamp, total: sumOfPounds(paymentsInBucket) };
  });
  return roundAndSortBuckets(filled);
}

function teamContribution(
  team: ContactLabel,
  members: readonly Pick<Contact, 'userAccountId' | 'addressLabels'>[],
  payments: readonly RewardConversion[],
  recentPayments: readonly RewardConversion[],
): TeamContribution {
  const isOnTeam = ({ addressLabels }: Pick<Contact, 'addressLabels'>) =>
    addressLabels.some((place) => isLive(place) && place.contactLabelId === team.contactLabelId);
  const teamMemberIds = new Set(members.filter(isOnTeam).map(({ userAccountId }) => userAccountId));
  const isFromTeam = ({ userAccountId }: RewardConversion) => teamMemberIds.has(userAccountId);

  const teamPayments = payments.filter(isFromTeam);
  const recentTeamPayments = recentPayments.filter(isFromTeam);
  return {
    contactLabel: team,
    teamName: team.name,
    contribution: sumOfPounds(teamPayments),
    contributionLastSixWeeks: sumOfPounds(recentTeamPayments),
    payingUserAccountIds: payerIds(teamPayments),
    payingLastSixWeeks: payerIds(recentTeamPayments),
  };
}

function payerIds(payments: readonly RewardConversion[]): number[] {
  const ids = payments.map(({ userAccountId }) => userAccountId);
  return [...new Set(ids)];
}

/** Puts the teams with the highest contributions first. */
export function sortByContribution(
  teams: readonly TeamContribution[],
  { isSixWeeks }: { isSixWeeks: boolean },
): TeamContribution[] {
  return [...teams].sort((a, b) => contributionOf(b, isSixWeeks) - contributionOf(a, isSixWeeks));
}

export const contributionOf = (team: TeamContribution, isSixWeeks: boolean) =>
  isSixWeeks ? team.contributionLastSixWeeks : team.contribution;

export function payerCount(team: TeamContribution, isSixWeeks: boolean): number {
  const recentPayers = isSixWeeks ? team.payingLastSixWeeks : undefined;
  const payers = recentPayers ?? team.payingUserAccountIds;
  return payers.length;
}
