import { areaState } from '../area-state';
import { daysFromToday } from '../demo/tools';
import type { Member, World } from '../world';

/** When each member last answered all questions of the club, by address id. -1 means that they have to do it again. */
export const formCompletionTimesOf = areaState(() => new Map<number, number>());

/** Returns when a member last answered all questions of the club, or -1 if the app has to ask them. */
export function formCompletedAt(world: World, { addressId, userAccountId, joined }: Member): number {
  const storedTime = formCompletionTimesOf(world).get(addressId);
  if (storedTime !== undefined) return storedTime;

  const isNewMember = joined > daysFromToday(-30);
  const hasToAnswer = isNewMember || isDemoPersonWithoutAnswers(world, userAccountId);
  const demoCompletionTime = daysFromToday(-60);
  return hasToAnswer ? -1 : demoCompletionTime;
}

/** Some people in the demo haven’t answered any question yet. They are recognised by their first name. */
export function isDemoPersonWithoutAnswers(world: World, userAccountId: number): boolean {
  return world.accounts.get(userAccountId)?.firstName === 'Mateusz';
}
