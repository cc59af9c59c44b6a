import type { EventFixture, EventUser } from '@common/wire/events';

/** What became of a member's place in an event, for the history of who was picked when. */
export interface SelectionUpdate {
  userAccountId: number;
  timeStamp: number;
  eventFixtureId: number;
  eventTitle: string;
  actionCategory: 'selection' | 'contactLabel' | 'eventFixture';
  action: 'unselected' | 'removeFrom' | 'selected' | 'added' | 'makeAvailable';
  fromDraft?: boolean;
}

export interface SelectionChange {
  event: EventFixture;
  inviteUser?: EventUser;
  /** When it was made. */
  updateId: number;
  update: SelectionUpdate;
}

export interface SelectionEntry {
  event: EventFixture;
  eventUser: EventUser;
}

/** For what a member is picked and invited, as the table beside it knows. */
export interface MemberSelections {
  selections: SelectionEntry[];
  invited: SelectionEntry[];
}

/** Changes that wait to be confirmed together. */
export interface SelectionChangeSet {
  unselected: SelectionChange[];
  removals: SelectionChange[];
  selectedFor: SelectionChange[];
  addedTo: SelectionChange[];
  makeAvailable: SelectionChange[];
}
