import { Service, signal } from '@angular/core';
import { BehaviorSubject, Subject } from 'rxjs';
import type { MainWindowEvent, RightBarMessage, SelectionManagerMessage } from './pane-messages';

/** Passes messages between a table of members and the page beside it. */
@Service()
export class PaneMessagesService {
  readonly rightBarMessages = new Subject<RightBarMessage>();
  /**
   * The latest message for the page beside the table. The receiver sets this to undefined, so that no message is
   * handled twice.
   */
  readonly mainWindowEvents = new BehaviorSubject<MainWindowEvent | undefined>(undefined);
  readonly selectionManagerMsg = new Subject<SelectionManagerMessage>();
  /** Whether people are choosing new events or teams for the selected members. */
  readonly isEditingSelection = signal(false);
  /** Whether there are unconfirmed changes to a member's events in the page beside the table. */
  readonly hasUnconfirmedChanges = signal(false);
  /** False while there are unsaved changes to the selected teams. */
  selectionManagerHasNotPending = true;
}
