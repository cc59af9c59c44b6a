import { chargedAmount, isPaymentReceived } from '@common/invoices';
import { fromMinorUnits, toMinorUnits } from '@common/money';
import { DAY_MS } from '@common/time';
import type { ClubOverview, ProductNews } from '@common/wire/manage-club';
import { daysFromToday } from '../demo/tools';
import { ledgerOf } from '../payments/invoices/ledger';
import { areaState, type World } from '../world';

const OVERVIEW_DAYS = 90;

/** The last overview of each club. The app shows it while the current one is being calculated. */
const storedOverviewsOf = areaState(() => new Map<string, ClubOverview>());

export function lastOverview(world: World, club: string): ClubOverview {
  return storedOverviewsOf(world).get(club) ?? calculateOverview(world, club, 1);
}

export function updateOverview(world: World, club: string): ClubOverview {
  const overview = calculateOverview(world, club);
  storedOverviewsOf(world).set(club, overview);
  return overview;
}

/** Calculates the overview as it was a number of days ago. */
function calculateOverview(world: World, club: string, ago = 0): ClubOverview {
  const days = Array.from({ length: OVERVIEW_DAYS }, (_, index) =>
    daysFromToday(index + 1 - OVERVIEW_DAYS - ago),
  );
  const income = new Map(days.map((start) => [start, 0]));
  for (const invoice of ledgerOf(world)(club).findInvoices(isPaymentReceived)) {
    const start = new Date(invoice.paidTimestamp).setHours(0, 0, 0, 0);
    const before = income.get(start);
    if (before !== undefined) {
      income.set(start, fromMinorUnits(toMinorUnits(before) + toMinorUnits(chargedAmount(invoice))));
    }
  }
  const ages = world
    .members(club)
    .filter(({ waiting, roles }) => !waiting && roles.length)
    .map(
      ({ userAccountId }) => (Date.now() - (world.personIn(club, userAccountId)?.lastActive ?? 0)) / DAY_MS,
    );
  const within = (from: number, to: number) => ages.filter((age) => age >= from && age < to).length;
  return {
    cached: Date.now() - ago * DAY_MS,
    invoiceOverview: [...income].map(([start, sum]) => ({
      day: new Date(start).toLocaleDateString('en-GB', { day: 'numeric', month: 'short' }),
      income: sum,
    })),
    userOverview: [
      { name: 'week', value: within(-1, 7) },
      { name: 'month', value: within(7, 30) },
      { name: 'longer', value: within(30, Infinity) },
    ],
  };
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
