import type { MatchStatisticKind } from '@common/wire/events';

/** What can happen in a match. The icon is the name of an Ionicon. */
export const eventStatData: readonly MatchStatisticKind[] = [
  { keyName: 'goal', title: 'Goal', icon: 'football-outline' },
  { keyName: 'assist', title: 'Assist', icon: 'git-merge-outline' },
  { keyName: 'penalty', title: 'Penalty', icon: 'radio-button-on-outline' },
  { keyName: 'ownGoal', title: 'Own goal', icon: 'sad-outline' },
  { keyName: 'save', title: 'Save', icon: 'hand-left-outline' },
  { keyName: 'yellowCard', title: 'Yellow card', icon: 'square' },
  { keyName: 'redCard', title: 'Red card', icon: 'square' },
  { keyName: 'substitution', title: 'Substitution', icon: 'swap-horizontal-outline' },
  { keyName: 'injury', title: 'Injury', icon: 'bandage-outline' },
  { keyName: 'playerOfTheMatch', title: 'Player of the match', icon: 'star-outline' },
];
