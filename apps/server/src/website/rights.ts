import { directoryOf } from '../contacts/state';
import type { World } from '../world';

/** Whether a member may change the club's website: its administrators and webmasters may. */
export function mayEditSite(world: World, club: string, userId: number): boolean {
  const member = world.membership(club, userId);
  if (!member || member.waiting) return false;
  return member.administrator || !!directoryOf(world).addresses.get(member.addressId)?.isWebmaster;
}
