import { isInCurrentSeason, isLive } from './members';
import type { Contact, ContactLabel } from './wire/contacts';
import type { RewardConversion } from './wire/fundraising';

/** A club aims at that much while it has set no target. */
export const DEFAULT_TARGET = 1000;

/** In pence, where nothing gets lost. */
export function sumOfPounds(rows: readonly { gbpClubAmount: number }[]): number {
  return rows.reduce((all, { gbpClubAmount }) => all + Math.round(gbpClubAmount * 100), 0) / 100;
}

export interface PaymentBucket {
  /** Its start. */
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

/** What a club has raised, in pounds, over time and by its teams. */
export interface LeaderboardPayments {
  totalPayment: number;
  /** Of the target, in percent. */
  totalProgress: number;
  lastSixWeeksPayment: number;
  paymentsByTeam: TeamContribution[];
  /** The oldest first, like the months. */
  recentWeeklyPayments: PaymentBucket[];
  allMonthlyPayments: PaymentBucket[];
}

/** The file in which it is kept. */
export interface LeaderboardData {
  leaderboard?: LeaderboardPayments;
  timestamp?: number;
  /** Since when it counts, and against which target; 0 for none. */
  fundraisingDate?: number;
  target?: number;
}

/** Six weeks that begin on Sundays. */
export function weeklyBuckets(now = Date.now()): PaymentBucket[] {
  const sunday = new Date(now);
  sunday.setDate(sunday.getDate() - sunday.getDay());
  const [year, month, day] = [sunday.getFullYear(), sunday.getMonth(), sunday.getDate()];
  // Some weeks are an hour longer or shorter.
  const weeksAgo = (weeks: number) => new Date(year, month, day - 7 * weeks).getTime();
  return [5, 4, 3, 2, 1, 0].map((weeks) => ({ timestamp: weeksAgo(weeks), total: 0 }));
}

/** The whole months since then. */
export function monthlyBuckets(since: number, now = Date.now()): PaymentBucket[] {
  const buckets: PaymentBucket[] = [];
  const month = new Date(new Date(now).getFullYear(), new Date(now).getMonth(), 1);
  while (month.getTime() >= since) {
    buckets.unshift({ timestamp: month.getTime(), total: 0 });
    month.setMonth(month.getMonth() - 1);
  }
  return buckets;
}

export function finished(buckets: PaymentBucket[]): PaymentBucket[] {
  for (const bucket of buckets) {
    bucket.total = Math.round(bucket.total * 100) / 100;
  }
  return buckets.sort((one, other) => one.timestamp - other.timestamp);
}

/** A member's money counts for each of their teams. */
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
    finished(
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

/** The most first; equals keep their order. */
export function sortByContribution(
  teams: readonly TeamContribution[],
  isSixWeeks: boolean,
): TeamContribution[] {
  const amount = (team: TeamContribution) => amountOf(team, isSixWeeks);
  return [...teams].sort((one, other) => amount(other) - amount(one));
}

export const amountOf = (team: TeamContribution, isSixWeeks: boolean) =>
  isSixWeeks ? team.contributionLastSixWeeks : team.contribution;

export const payersOf = (team: TeamContribution, isSixWeeks: boolean) =>
  (isSixWeeks && team.payingLastSixWeeks ? team.payingLastSixWeeks : team.payingUserAccountIds).length;
