import { leaderboard, type LeaderboardData, monthlyBuckets, weeklyBuckets } from '@common/leaderboard';
import { Contacts, labelsOf } from '../contacts/records';
import type { StoredClub, World } from '../world';
import { rewardConversionsOf } from './rewards';

/** Creates the file with the leaderboard. Normally, the app of an administrator saves it for all members. */
export function leaderboardFile(world: World, club: StoredClub): string {
  const { fundraisingDate = club.createdDateTimestamp, target } = club.partnerData?.brivelKindred ?? {};
  const data: LeaderboardData = {
    leaderboard: leaderboard(
      rewardConversionsOf(world, club.dravoVoucherId, fundraisingDate),
      new Contacts(world, club.club).all(),
      labelsOf(world, club.club),
      ...([target, weeklyBuckets(), monthlyBuckets(fundraisingDate)] as const),
    ),
    timestamp: Date.now(),
  };
  return JSON.stringify(data);
}
