import { areaState } from '../world';
import { Chats } from './chats';
import { seedChats } from './demo';

export const chatsOf = areaState((world) => {
  const chats = new Chats(world);
  seedChats(world, chats);
  world.followLeaving.push((club, userAccountId) => chats.leaveClub(club, userAccountId));
  world.followRenaming.push((_, team) => chats.renameTeam(team));
  return chats;
});
