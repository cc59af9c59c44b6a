import { Injectable } from '@angular/core';
import type { AddressLabel, Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { Subject } from 'rxjs';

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

/** From a page in the pane on the right to the table beside it. */
export type RightBarMessage =
  | { action: 'contactUpdated' | 'deletedContact' | 'reviewFamily' | 'emailRegForm'; contact: Contact }
  | { action: 'addressNotesUpdated'; userAccountId: number; notes: string }
  | { action: 'addressLabelsUpdated'; userAccountId: number; addressLabels: AddressLabel[] }
  | { action: 'clearSelection' | 'startEditSelection' }
  | { action: 'confirmInidividualChanges'; contact: Contact; selection: SelectionChangeSet };

/** From the table in which teams are picked to the page of a member beside it. */
export type SelectionManagerMessage =
  | { action: 'selectionEnd' }
  | {
      action: 'selectForEvent' | 'addToEvent' | 'makeAvailable';
      event: EventFixture;
      inviteUser?: EventUser;
    };

/** Tables of members and the pages that open in the pane beside them talk through this. */
@Injectable({ providedIn: 'root' })
export class PaymentCenterService {
  readonly rightBarMessages = new Subject<RightBarMessage>();
  readonly selectionManagerMsg = new Subject<SelectionManagerMessage>();
}
