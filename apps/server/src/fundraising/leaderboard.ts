/*
 * Gathers a club’s reward conversions, members and teams, has the shared leaderboard function rank
 * them by week and month, and returns the result as JSON with the current time.
 */
import { leaderboard, type LeaderboardData, monthlyBuckets, weeklyBuckets } from '@common/leaderboard';
import { Contacts, labelsOf } from '../contacts/records';
import type { StoredClub, World } from '../world';
import { rewardConversionsOf } from './rewards';

/** Creates the file with the leaderboard, in case no administrator’s app has saved one yet. */
export function leaderboardFile(world: World, club: StoredClub): string {
  // Without a fundraising date, counting starts when the club was created. The target may stay
  // undefined.
  const { fundraisingDate = club.createdDateTimestamp, target } = club.partnerData?.brivelKindred ?? {};
  const conversions = rewardConversionsOf(world, club.dravoVoucherId, fundraisingDate);
  const members = new Contacts(world, club.club).all();
  const teams = labelsOf(world, club.club);
  const weeks = weeklyBuckets();
  const months = monthlyBuckets(fundraisingDate);
  const data: LeaderboardData = {
    leaderboard: leaderboard(conversions, members, teams, target, weeks, months),
    timestamp: Date.now(),
  };
  return JSON.stringify(data);
}
