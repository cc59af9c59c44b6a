import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';

/** What became of a member's place in an event, for the history of who was picked when. */
export interface SelectionUpdate {
  userAccountId: number;
  timeStamp: number;
  eventFixtureId: number;
  eventTitle: string;
  actionCategory: 'selection' | 'contactLabel' | 'eventFixture' | 'eventUser';
  action: 'unselected' | 'removeFrom' | 'selected' | 'added' | 'makeAvailable' | 'positionChange';
  /** Of who is taken out of a team: only the draft knew them. */
  fromDraft?: boolean;
  newPosition?: string;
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
  unselected?: SelectionChange[];
  removals?: SelectionChange[];
  selectedFor?: SelectionChange[];
  addedTo?: SelectionChange[];
  makeAvailable?: SelectionChange[];
  positionChange?: SelectionChange[];
}

/** A person who is marked in the table, from the event or the squad where they were tapped. */
export interface SelectedInvitee extends MemberSelections {
  contact: Contact;
  eventUser?: EventUser;
}

/** Whether the table shows an event, or the squad of a team without one that day. */
export interface MatchFilterEntry {
  customEventFixtureId: number | string;
  contactLabel?: ContactLabel;
  fakeFixture: boolean;
  visible: boolean;
  title: string;
}
