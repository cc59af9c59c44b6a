import { at } from '../demo/tools';
import { areaState, type Member, type World } from '../world';

/** By address id: when a member last had no question of the club open. */
export const checkedOf = areaState(() => new Map<number, number>());

/** One who plays on here and there has yet to answer anything. */
export const answersNothing = 'Mateusz';

export function checkedAt(world: World, { addressId, userAccountId, joined }: Member): number {
  const isOpen = joined > at(-30) || world.accounts.get(userAccountId)?.firstName === answersNothing;
  return checkedOf(world).get(addressId) ?? (isOpen ? -1 : at(-60));
}
