import { CRICKET, FOOTBALL, HOCKEY, RUGBY } from '@common/sports';
import type { MatchStatisticKind } from '@common/wire/events';

/** What can happen in a match. `icon` is the name of an Ionicon. */
export const eventStatData: readonly MatchStatisticKind[] = [
  { keyName: 'try', title: 'Try', icon: 'american-football-outline' },
  { keyName: 'conversion', title: 'Conversion', icon: 'flag-outline' },
  { keyName: 'goal', title: 'Goal', icon: 'football-outline' },
  { keyName: 'assist', title: 'Assist', icon: 'git-merge-outline' },
  { keyName: 'penalty', title: 'Penalty', icon: 'radio-button-on-outline' },
  { keyName: 'dropGoal', title: 'Drop goal', icon: 'arrow-up-outline' },
  { keyName: 'ownGoal', title: 'Own goal', icon: 'sad-outline' },
  { keyName: 'save', title: 'Save', icon: 'hand-left-outline' },
  { keyName: 'greenCard', title: 'Green card', icon: 'square' },
  { keyName: 'yellowCard', title: 'Yellow card', icon: 'square' },
  { keyName: 'redCard', title: 'Red card', icon: 'square' },
  { keyName: 'substitution', title: 'Substitution', icon: 'swap-horizontal-outline' },
  { keyName: 'injury', title: 'Injury', icon: 'bandage-outline' },
  { keyName: 'playerOfTheMatch', title: 'Player of the match', icon: 'star-outline' },
];

const rugbyOnlyKinds = ['try', 'conversion', 'dropGoal'];
const kindsNotInRugby = ['goal', 'ownGoal', 'save'];
/** What can be recorded in cricket. Everything else is in the scorecard. */
const cricketKinds = ['injury', 'playerOfTheMatch'];

/**
 * The icon for something that happened in a match. Undefined for an unknown kind. The usual icon of a goal is a
 * football, so other sports get a plain ball.
 */
export function statIcon(keyName: string, sportCodeId: number): string | undefined {
  const hasFootballs = sportCodeId === FOOTBALL || sportCodeId === UNKNOWN_SPORT;
  if (keyName === 'goal' && !hasFootballs) return 'ellipse-outline';
  return eventStatData.find((kind) => kind.keyName === keyName)?.icon;
}

const UNKNOWN_SPORT = -1;

/** The translation key for something that happened in a match. A penalty in rugby has another name than in football. */
export function statTextKey(keyName: string, sportCodeId: number): string {
  const isPenaltyInRugby = keyName === 'penalty' && sportCodeId === RUGBY;
  return `events.newEvent.stats.kinds.${isPenaltyInRugby ? 'penaltyKick' : keyName}`;
}

/** What can happen in a match of this sport. The kind of an existing entry (`chosen`) is always included. */
export function statKindsForSport(sportCodeId: number, chosen?: string): MatchStatisticKind[] {
  const isPossible = (keyName: string) =>
    sportCodeId === CRICKET
      ? cricketKinds.includes(keyName)
      : !impossibleKinds(sportCodeId).includes(keyName);
  return eventStatData.filter(({ keyName }) => keyName === chosen || isPossible(keyName));
}

/** What can't happen in a match of this sport. */
function impossibleKinds(sportCodeId: number): string[] {
  const kindsOfOtherSports = sportCodeId === RUGBY ? kindsNotInRugby : rugbyOnlyKinds;
  return sportCodeId === HOCKEY ? kindsOfOtherSports : [...kindsOfOtherSports, 'greenCard'];
}
