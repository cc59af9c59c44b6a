/** The entries in the menu of an open event. */
export type EventOption =
  | 'editEvent'
  | 'playCricket'
  | 'fullTime'
  | 'manageEvent'
  | 'promote'
  | 'writeReport'
  | 'vimbly'
  | 'message'
  | 'duplicate';

export type ShareChoice = 'shareResult' | 'shareFixture';
