import { DAY_MS } from '@common/time';
import type { RewardConversion, RewardsUser, RewardTransaction } from '@common/wire/fundraising';
import { areaState } from '../area-state';
import { daysFromToday, Dice } from '../demo/tools';
import type { World } from '../world';

/** The people who shop online for their club, and what they have bought. */
export const rewardsUsersOf = areaState((world) => {
  const users = new Map<number, RewardsUser>();
  for (const { club, dravoVoucherId, partnerData } of world.clubs.values()) {
    if (!partnerData?.['brivelKindred']) continue;

    const dice = new Dice(dravoVoucherId);
    for (const { userAccountId, waiting } of world.demoMembers(club)) {
      const { firstName, dob } = world.accounts.get(userAccountId) ?? {};
      // Noor hasn’t activated the rewards yet, so that people can try this in the demo.
      const canShop = !waiting && dob && firstName !== 'Noor';
      if (canShop && dice.chance(0.3)) {
        users.set(userAccountId, createRewardsUser(dice, dravoVoucherId));
      }
    }
  }
  return users;
});

function createRewardsUser(dice: Dice, dravoVoucherId: number): RewardsUser {
  const purchases = Array.from({ length: dice.between(0, 6) }, () => createPurchase(dice));
  return {
    hasKindred: true,
    hasKindredDesktop: dice.chance(0.3),
    dravoVoucherId,
    transactions: purchases.sort((a, b) => b.created - a.created),
  };
}

/** How much of each purchase the club gets. */
const COMMISSION_PERCENT = 4;
const shops = ['Nike', 'Boots', 'ASOS', 'Morrisons', 'Sports Direct', 'Hotel Chocolat', 'Moonpig'];

function createPurchase(dice: Dice): RewardTransaction {
  const isAmountReported = !dice.chance(0.2);
  const orderAmount = isAmountReported ? dice.between(800, 9000) / 100 : 0;
  const realAmount = isAmountReported ? orderAmount : 40;
  const gbpClubAmount = Math.round(realAmount * COMMISSION_PERCENT) / 100;
  return {
    brandName: dice.pick(shops),
    created: daysFromToday(-dice.between(0, 90), dice.between(0, 8)),
    status: dice.chance(0.7) ? 'Approved' : 'Pending',
    gbpClubAmount,
    orderAmount,
  };
}

/** The lottery tickets that were sold for the clubs. */
export const lotteryTicketsOf = areaState((world) => {
  const tickets: RewardConversion[] = [];
  for (const { club, dravoVoucherId, partnerData } of world.clubs.values()) {
    if (!partnerData?.['brivelLottery']) continue;

    const dice = new Dice(dravoVoucherId);
    for (const { userAccountId, waiting, guardianIds } of world.demoMembers(club)) {
      const isPlayer = !waiting && !guardianIds.length && dice.chance(0.12);
      if (isPlayer) {
        const ticketsOfMember = [1, 2, 3].map((monthsAgo) =>
          createTicket(userAccountId, dravoVoucherId, monthsAgo),
        );
        tickets.push(...ticketsOfMember);
      }
    }
  }
  return tickets;
});

function createTicket(userAccountId: number, dravoVoucherId: number, monthsAgo: number): RewardConversion {
  const created = daysFromToday(-30 * monthsAgo + 5, 12);
  const payout = monthsAgo > 1 ? paidStatus(created) : { status: 'Approved' };
  return {
    userAccountId,
    dravoVoucherId,
    gbpClubAmount: 2.5,
    rewardSource: 'LOTTERY',
    created,
    ...payout,
  };
}

const PAYOUT_DELAY_MS = 42 * DAY_MS;

/** The status of a reward after the club has received the money. */
const paidStatus = (created: number) => ({ status: 'Paid', commissionPaid: created + PAYOUT_DELAY_MS });

/** The status of a purchase. After some time, the money is on its way to the club, and then paid. */
function statusAfterTime({ status, created }: Pick<RewardTransaction, 'status' | 'created'>) {
  const isPaid = created < daysFromToday(-60);
  if (isPaid) return paidStatus(created);
  const isOnTheWay = created < daysFromToday(-45);
  return { status: isOnTheWay ? 'Settled' : status };
}

/** The money that a club has received since this time, from purchases and lottery tickets. */
export function rewardConversionsOf(world: World, dravoVoucherId: number, since: number): RewardConversion[] {
  const users = [...rewardsUsersOf(world)].filter(([, user]) => user.dravoVoucherId === dravoVoucherId);
  const purchases = users.flatMap(([userAccountId, { transactions }]) =>
    transactions.map((transaction) => toConversion(transaction, userAccountId, dravoVoucherId)),
  );
  const tickets = lotteryTicketsOf(world).filter((ticket) => ticket.dravoVoucherId === dravoVoucherId);
  return [...purchases, ...tickets].filter(({ created }) => created >= since);
}

function toConversion(
  { gbpClubAmount, status, created }: RewardTransaction,
  userAccountId: number,
  dravoVoucherId: number,
): RewardConversion {
  return {
    userAccountId,
    dravoVoucherId,
    gbpClubAmount,
    created,
    ...statusAfterTime({ status, created }),
    rewardSource: 'KINDRED',
  };
}
