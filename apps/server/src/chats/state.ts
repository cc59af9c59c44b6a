/*
 * Sets up a world's chats: seeds them, then registers listeners so that departures and team
 * renames reach them.
 */
import { areaState } from '../area-state';
import { Chats } from './chats';
import { seedChats } from './demo';

export const chatsOf = areaState((world) => {
  const chats = new Chats(world);
  seedChats(world, chats);
  world.memberLeftListeners.push((club, userAccountId) => chats.removeFormerClubMember(club, userAccountId));
  world.teamRenamedListeners.push((_, team) => chats.renameTeamChats(team));
  return chats;
});
