import { daysFromToday } from '../demo/tools';
import { areaState, type Member, type World } from '../world';

/** When each member had last answered all questions of the club, by address id. */
export const formCompletionTimesOf = areaState(() => new Map<number, number>());

/** The first name of demo people who haven’t answered any question yet. */
export const demoNameWithoutAnswers = 'Mateusz';

export function formCompletedAt(world: World, { addressId, userAccountId, joined }: Member): number {
  const isOpen =
    joined > daysFromToday(-30) || world.accounts.get(userAccountId)?.firstName === demoNameWithoutAnswers;
  return formCompletionTimesOf(world).get(addressId) ?? (isOpen ? -1 : daysFromToday(-60));
}
