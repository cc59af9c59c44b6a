import { chargedAmount, isPaymentReceived } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { DAY_MS } from '@common/time';
import type { ClubOverview, ProductNews } from '@common/wire/manage-club';
import { areaState } from '../area-state';
import { daysFromToday } from '../demo/tools';
import { ledgerOf } from '../payments/invoices/ledger';
import type { World } from '../world';

const OVERVIEW_DAYS = 90;

/** The last overview of each club. The app shows it while the current one is being calculated. */
const storedOverviewsOf = areaState(() => new Map<string, ClubOverview>());

/** Returns the overview that was calculated last, or yesterday’s if there is none. */
export function lastOverview(world: World, club: string): ClubOverview {
  return storedOverviewsOf(world).get(club) ?? calculateOverview(world, club, 1);
}

export function updateOverview(world: World, club: string): ClubOverview {
  const overview = calculateOverview(world, club);
  storedOverviewsOf(world).set(club, overview);
  return overview;
}

/** Calculates the overview as it was a number of days ago. */
function calculateOverview(world: World, club: string, daysAgo = 0): ClubOverview {
  const dailyIncome = calculateDailyIncome(world, club, daysAgo);
  const daysSinceLastVisit = world
    .members(club)
    .filter(({ waiting, roles }) => !waiting && roles.length)
    .map(({ userAccountId }) => {
      const lastActive = world.personIn(club, userAccountId)?.lastActive ?? 0;
      return (Date.now() - lastActive) / DAY_MS;
    });
  const countMembersByLastVisit = (minDays: number, maxDays: number) =>
    daysSinceLastVisit.filter((days) => days >= minDays && days < maxDays).length;
  return {
    cached: Date.now() - daysAgo * DAY_MS,
    invoiceOverview: [...dailyIncome].map(([startOfDay, income]) => ({
      day: new Date(startOfDay).toLocaleDateString('en-GB', { day: 'numeric', month: 'short' }),
      income,
    })),
    userOverview: [
      { name: 'week', value: countMembersByLastVisit(-1, 7) },
      { name: 'month', value: countMembersByLastVisit(7, 30) },
      { name: 'longer', value: countMembersByLastVisit(30, Infinity) },
    ],
  };
}

/** Returns the income of each of the last 90 days, by the time at which the day begins. */
function calculateDailyIncome(world: World, club: string, daysAgo: number): Map<number, number> {
  const days = Array.from({ length: OVERVIEW_DAYS }, (_, index) =>
    daysFromToday(index + 1 - OVERVIEW_DAYS - daysAgo),
  );
  const dailyIncome = new Map(days.map((startOfDay) => [startOfDay, 0]));
  for (const invoice of ledgerOf(world)(club).findInvoices(isPaymentReceived)) {
    const startOfDay = new Date(invoice.paidTimestamp).setHours(0, 0, 0, 0);
    const income = dailyIncome.get(startOfDay);
    if (income !== undefined) {
      dailyIncome.set(startOfDay, sumAmounts([income, chargedAmount(invoice)]));
    }
  }
  return dailyIncome;
}

export const appNews: ProductNews[] = [
  {
    title: 'Write to a whole team at once',
    text: 'Send a broadcast to people, teams and chats. If it’s urgent, they can get it by email too.',
    date: '2026-03-02',
  },
];
export const sitesNews: ProductNews[] = [
  {
    title: 'Your results on your website',
    text: 'Show your latest results on a page of your club’s website.',
    date: '2026-02-11',
  },
];
