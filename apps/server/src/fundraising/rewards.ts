import { DAY_MS } from '@common/time';
import type { RewardConversion, RewardsUser, RewardTransaction } from '@common/wire/fundraising';
import { daysFromToday, Dice } from '../demo/tools';
import { areaState, type World } from '../world';

/** The people who shop online for their club, and what they have bought. */
export const rewardsUsersOf = areaState((world) => {
  const users = new Map<number, RewardsUser>();
  for (const { club, dravoVoucherId, partnerData } of world.clubs.values()) {
    if (!partnerData?.['brivelKindred']) continue;
    const dice = new Dice(dravoVoucherId);
    for (const { userAccountId, waiting } of world.demoMembers(club)) {
      const { firstName, dob } = world.accounts.get(userAccountId) ?? {};
      // Noor hasn’t activated the rewards yet, so that people can try this in the demo.
      if (waiting || !dob || firstName === 'Noor' || !dice.chance(0.3)) continue;
      const transactions = Array.from({ length: dice.between(0, 6) }, () => createPurchase(dice));
      users.set(userAccountId, {
        hasKindred: true,
        hasKindredDesktop: dice.chance(0.3),
        dravoVoucherId,
        transactions: transactions.sort((one, other) => other.created - one.created),
      });
    }
  }
  return users;
});

const shops = ['Nike', 'Boots', 'ASOS', 'Morrisons', 'Sports Direct', 'Hotel Chocolat', 'Moonpig'];

function createPurchase(dice: Dice): RewardTransaction {
  const orderAmount = dice.chance(0.2) ? 0 : dice.between(800, 9000) / 100;
  return {
    brandName: dice.pick(shops),
    created: daysFromToday(-dice.between(0, 90), dice.between(0, 8)),
    status: dice.chance(0.7) ? 'Approved' : 'Pending',
    gbpClubAmount: Math.round((orderAmount || 40) * 4) / 100,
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
      if (waiting || guardianIds.length || !dice.chance(0.12)) continue;
      for (const month of [1, 2, 3]) {
        const ticket = { userAccountId, dravoVoucherId, gbpClubAmount: 2.5, rewardSource: 'LOTTERY' };
        const created = daysFromToday(-30 * month + 5, 12);
        tickets.push({ ...ticket, created, ...(month > 1 ? paidStatus(created) : { status: 'Approved' }) });
      }
    }
  }
  return tickets;
});

/** Marks a reward as paid. Clubs get their money six weeks after it was earned. */
const paidStatus = (created: number) => ({ status: 'Paid', commissionPaid: created + 42 * DAY_MS });

/** The status of a purchase. After some time, the money is on its way to the club, and then paid. */
function statusAfterTime({ status, created }: Pick<RewardTransaction, 'status' | 'created'>) {
  if (created < daysFromToday(-60)) return paidStatus(created);
  return { status: created < daysFromToday(-45) ? 'Settled' : status };
}

export function rewardConversionsOf(world: World, dravoVoucherId: number, since: number): RewardConversion[] {
  const shopping = [...rewardsUsersOf(world)]
    .filter(([, user]) => user.dravoVoucherId === dravoVoucherId)
    .flatMap(([userAccountId, { transactions }]) =>
      transactions.map(({ gbpClubAmount, status, created }) => ({
        userAccountId,
        dravoVoucherId,
        gbpClubAmount,
        created,
        ...statusAfterTime({ status, created }),
        rewardSource: 'KINDRED',
      })),
    );
  const tickets = lotteryTicketsOf(world).filter((ticket) => ticket.dravoVoucherId === dravoVoucherId);
  return [...shopping, ...tickets].filter(({ created }) => created >= since);
}
