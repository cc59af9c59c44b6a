import type { RewardConversion, RewardsUser, RewardTransaction } from '@common/wire/fundraising';
import { at, Dice } from '../demo/tools';
import { areaState, type World } from '../world';

/** Who shops for which club, and what they bought. */
export const rewardsOf = areaState((world) => {
  const users = new Map<number, RewardsUser>();
  for (const { club, dravoVoucherId, partnerData } of world.clubs.values()) {
    if (!partnerData?.['brivelKindred']) continue;
    const dice = new Dice(dravoVoucherId);
    for (const { userAccountId, waiting } of world.members(club)) {
      const { firstName, dob } = world.accounts.get(userAccountId) ?? {};
      // Noor has yet to hear of it.
      if (waiting || !dob || firstName === 'Noor' || !dice.chance(0.3)) continue;
      const transactions = Array.from({ length: dice.between(0, 6) }, () => purchase(dice));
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

function purchase(dice: Dice): RewardTransaction {
  const orderAmount = dice.chance(0.2) ? 0 : dice.between(800, 9000) / 100;
  return {
    brandName: dice.pick(shops),
    created: at(-dice.between(0, 90), dice.between(0, 8)),
    status: dice.chance(0.7) ? 'Approved' : 'Pending',
    gbpClubAmount: Math.round((orderAmount || 40) * 4) / 100,
    orderAmount,
  };
}

export function conversionsOf(world: World, dravoVoucherId: number, since: number): RewardConversion[] {
  return [...rewardsOf(world)]
    .filter(([, user]) => user.dravoVoucherId === dravoVoucherId)
    .flatMap(([userAccountId, { transactions }]) =>
      transactions
        .filter(({ created }) => created >= since)
        .map(({ gbpClubAmount, status, created }) => ({
          ...{ userAccountId, dravoVoucherId, gbpClubAmount, status, created },
          rewardSource: 'KINDRED',
        })),
    );
}
