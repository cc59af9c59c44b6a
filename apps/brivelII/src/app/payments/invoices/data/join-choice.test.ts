/*
 * Checks how the number of available teams relaxes a product's rule.
 */
import { expect, it } from 'vitest';
import { isAllowedTeamCount, teamChoiceRule } from './join-choice';

it('lets buyers continue if fewer teams are left than they should choose', () => {
  const options = { joinOnPurchase: { selectMultiple: true, minJoinTeams: 3, maxJoinTeams: 3 } };
  // With 2 teams left, both limits drop from 3 to 2, so 2 passes and 3 fails.
  const counts = [1, 2, 3].map((count) => [
    isAllowedTeamCount(count, teamChoiceRule(options)),
    isAllowedTeamCount(count, teamChoiceRule(options, 2)),
  ]);
  expect(counts).toEqual([
    [false, false],
    [false, true],
    [true, false],
  ]);
});
