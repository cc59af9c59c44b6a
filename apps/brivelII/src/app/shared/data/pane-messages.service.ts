import { Injectable, signal } from '@angular/core';
import { BehaviorSubject, Subject } from 'rxjs';
import type { MainWindowEvent, RightBarMessage, SelectionManagerMessage } from './pane-messages';

/** How a table of members and the page in the pane beside it talk with each other. */
@Injectable({ providedIn: 'root' })
export class PaneMessagesService {
  readonly rightBarMessages = new Subject<RightBarMessage>();
  /** Who has acted on one empties it, so that nobody does it again. */
  readonly mainWindowEvents = new BehaviorSubject<MainWindowEvent | undefined>(undefined);
  readonly selectionManagerMsg = new Subject<SelectionManagerMessage>();
  /** Where those who are marked shall go is being chosen. */
  readonly editsSelection = signal(false);
  /** Moves of a member were noted in the pane, and not confirmed. */
  readonly hasNotedMoves = signal(false);
  /** False while picked teams wait to be saved. */
  selectionManagerHasNotPending = true;
}
