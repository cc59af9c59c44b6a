/*
 * Books lottery tickets as a treasurer or an administrator and reads them back through the rewards
 * summary. The summary is asked with the ticket’s own date. Each test calls setUp for itself.
 */
import { expect, it } from 'vitest';
import { daysFromToday } from '../demo/tools';
import { administrator, setUp, treasurer } from '../testing/club-money';

it('records a ticket only once if two treasurers import it at the same moment', async () => {
  const { ask, id } = await setUp();
  const [userAccountId, created] = [id('Wren Ito'), daysFromToday(0)];
  const ticket = { userAccountId, created, gbpClubAmount: 2.5, status: 'Approved', rewardSource: 'LOTTERY' };
  const rewardConversion = { ...ticket, dravoVoucherId: -1 };
  // The place tells equal tickets apart: the same place counts once, whoever sends it, while a
  // call without a place adds another ticket.
  const book = (name: string, place?: number) =>
    ask(name, 'upsertRewardConversion', { rewardConversion, place });
  // Starts all three requests before waiting for an answer, so that the two for place 1 overlap.
  await Promise.all([book(treasurer, 1), book(administrator, 1), book(treasurer, 2)]);
  const booked = async () =>
    (await ask(treasurer, 'rewardsSummary', { fundraisingDate: created })).rewardConversions.filter(
      (one) => one.userAccountId === userAccountId && one.rewardSource === 'LOTTERY',
    );
  expect(await booked()).toHaveLength(2);
  await book(treasurer);
  expect(await booked()).toHaveLength(3);
});

it('records the ticket of a former member', async () => {
  const { world, ask, id } = await setUp();
  const [userAccountId, created] = [id('Wren Ito'), daysFromToday(0)];
  await ask(administrator, 'deleteContact', { targetUserAccountId: userAccountId });
  // Without this check, the test could pass for somebody who is still a member.
  expect(world.membership('saltmarsh', userAccountId)).toBeUndefined();
  const rewardConversion = {
    userAccountId,
    created,
    gbpClubAmount: 2.5,
    status: 'Approved',
    rewardSource: 'LOTTERY',
    dravoVoucherId: -1,
  };
  await ask(treasurer, 'upsertRewardConversion', { rewardConversion });
  const { rewardConversions } = await ask(treasurer, 'rewardsSummary', { fundraisingDate: created });
  expect(rewardConversions).toContainEqual(
    expect.objectContaining({ userAccountId, rewardSource: 'LOTTERY' }),
  );
});
