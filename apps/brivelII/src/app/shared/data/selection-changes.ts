import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';

/** A change of a member's place in an event, for the history of the selection. */
export interface SelectionUpdate {
  userAccountId: number;
  timeStamp: number;
  eventFixtureId: number;
  eventTitle: string;
  actionCategory: 'selection' | 'contactLabel' | 'eventFixture' | 'eventUser';
  action: 'unselected' | 'removeFrom' | 'selected' | 'added' | 'makeAvailable' | 'positionChange';
  /** Whether the member was only selected in a draft that nobody else has seen. */
  fromDraft?: boolean;
  newPosition?: string;
}

export interface SelectionChange {
  event: EventFixture;
  inviteUser?: EventUser;
  /** The time of the change, which is also its id. */
  updateId: number;
  update: SelectionUpdate;
}

export interface SelectionEntry {
  event: EventFixture;
  eventUser: EventUser;
}

/** The events for which a member is selected, and those to which they are invited. */
export interface MemberSelections {
  selections: SelectionEntry[];
  invited: SelectionEntry[];
}

/** Changes that will be confirmed together. */
export interface SelectionChangeSet {
  unselected?: SelectionChange[];
  removals?: SelectionChange[];
  selectedFor?: SelectionChange[];
  addedTo?: SelectionChange[];
  makeAvailable?: SelectionChange[];
  positionChange?: SelectionChange[];
}

/** A person who is selected in the table, with the event or squad in which they were tapped. */
export interface SelectedInvitee extends MemberSelections {
  contact: Contact;
  eventUser?: EventUser;
}

/** Whether an event is visible in the table. A team without an event on that day has a placeholder with its squad. */
export interface MatchFilterEntry {
  customEventFixtureId: number | string;
  contactLabel?: ContactLabel;
  fakeFixture: boolean;
  visible: boolean;
  title: string;
}
