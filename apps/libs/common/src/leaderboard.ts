import { isInCurrentSeason, isLive } from './members';
import type { Contact, ContactLabel } from './wire/contacts';
import type { RewardConversion } from './wire/fundraising';

/** The target in pounds for clubs that haven't set one. */
export const DEFAULT_TARGET = 1000;

/** Adds the amounts in pence, to avoid rounding errors. */
export function sumOfPounds(rows: readonly { gbpClubAmount: number }[]): number {
  return rows.reduce((all, { gbpClubAmount }) => all + Math.round(gbpClubAmount * 100), 0) / 100;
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
  // This can't subtract milliseconds, because some weeks are an hour longer or shorter.
  const weeksAgo = (weeks: number) => new Date(year, month, day - 7 * weeks).getTime();
  return [5, 4, 3, 2, 1, 0].map((weeks) => ({ timestamp: weeksAgo(weeks), total: 0 }));
}

/** The months that have begun since then, including the current one. */
export function monthlyBuckets(since: number, now = Date.now()): PaymentBucket[] {
  const buckets: PaymentBucket[] = [];
  const month = new Date(new Date(now).getFullYear(), new Date(now).getMonth(), 1);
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
  return buckets.sort((one, other) => one.timestamp - other.timestamp);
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
  const counted = conversions.filter(({ status, gbpClubAmount }) => {
    return gbpClubAmount > 0 && /^(pending|approved|settled|paid)$/i.test(status);
  });
  const recent = counted.filter(({ created }) => created >= (weeks[0]?.timestamp ?? 0));
  const fill = (buckets: PaymentBucket[]) =>
    roundAndSortBuckets(
      buckets.map(({ timestamp }, index) => {
        const end = buckets[index + 1]?.timestamp ?? Infinity;
        const own = counted.filter(({ created }) => created >= timestamp && created < end);
        return { timestamp, total: sumOfPounds(own) };
      }),
    );
  const payers = (rows: readonly RewardConversion[]) => [...new Set(rows.map((row) => row.userAccountId))];
  const paymentsByTeam = labels
    .filter((label) => label.displayTeam && isLive(label) && isInCurrentSeason(label))
    .map((contactLabel): TeamContribution => {
      const { contactLabelId, name: teamName } = contactLabel;
      const team = new Set(
        members
          .filter(({ addressLabels }) =>
            addressLabels.some((place) => isLive(place) && place.contactLabelId === contactLabelId),
          )
          .map(({ userAccountId }) => userAccountId),
      );
      const isOn = ({ userAccountId }: RewardConversion) => team.has(userAccountId);
      return {
        contactLabel,
        teamName,
        contribution: sumOfPounds(counted.filter(isOn)),
        contributionLastSixWeeks: sumOfPounds(recent.filter(isOn)),
        payingUserAccountIds: payers(counted.filter(isOn)),
        payingLastSixWeeks: payers(recent.filter(isOn)),
      };
    });
  const totalPayment = sumOfPounds(counted);
  return {
    totalPayment,
    totalProgress: Math.min(100, Math.round((totalPayment / (target || DEFAULT_TARGET)) * 100)),
    lastSixWeeksPayment: sumOfPounds(recent),
    paymentsByTeam: sortByContribution(paymentsByTeam, false),
    recentWeeklyPayments: fill(weeks),
    allMonthlyPayments: fill(months),
  };
}

/** Puts the teams with the highest contributions first. */
export function sortByContribution(
  teams: readonly TeamContribution[],
  isSixWeeks: boolean,
): TeamContribution[] {
  const amount = (team: TeamContribution) => contributionOf(team, isSixWeeks);
  return [...teams].sort((one, other) => amount(other) - amount(one));
}

export const contributionOf = (team: TeamContribution, isSixWeeks: boolean) =>
  isSixWeeks ? team.contributionLastSixWeeks : team.contribution;

export const payerCount = (team: TeamContribution, isSixWeeks: boolean) =>
  (isSixWeeks && team.payingLastSixWeeks ? team.payingLastSixWeeks : team.payingUserAccountIds).length;
