/*
 * Keeps the marked people, the target event and the kind of move in signals that are fed by
 * messages from the selection manager, and answers with messages on another channel. Confirming
 * builds a set of changes for each marked person and sends them all in one message. Nothing is
 * saved here: the saving state stays on until a message reports the end of the selection. That
 * message also clears the target event, without which a confirmation does nothing.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import type {
  SelectedInvitee,
  SelectionChange,
  SelectionChangeSet,
  SelectionUpdate,
} from '@app/shared/data/selection-changes';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { calcEvContactLabels, isDraftSelected } from '@common/events';
import { ageGroupOf } from '@common/members';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import type { Move } from '../components/selection-column.component';
import { EventRightsService } from '../data/event-rights.service';
import { matchesToLeave } from '../data/selection-changes';
import { isDraft } from '../data/teamsheet.service';

/** The list and the kind of change for each way to move people to an event. */
const moveKinds = {
  selectForEvent: { list: 'selectedFor', action: 'selected', actionCategory: 'selection' },
  addToEvent: { list: 'addedTo', action: 'added', actionCategory: 'eventFixture' },
  makeAvailable: { list: 'makeAvailable', action: 'makeAvailable', actionCategory: 'eventFixture' },
} as const;

/** Moves several people who are marked in the selection manager to an event. */
@Component({
  selector: 'app-multi-select',
  imports: [ionic, TranslatePipe, UserImageComponent],
  templateUrl: './multi-select.page.html',
})
export class MultiSelectComponent {
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly eventRights = inject(EventRightsService);

  readonly selectedInviteUsers = input.required<SelectedInvitee[]>();

  /**
   * Follows the input, but a 'listUpdated' message can replace the list in between. The next
   * change of the input wins over such a list again.
   */
  protected readonly markedPeople = linkedSignal(() => this.selectedInviteUsers());
  protected readonly isEditing = this.paneMessages.isEditingSelection.asReadonly();
  protected readonly theEvent = signal<EventFixture | undefined>(undefined);
  protected readonly type = signal<Move | undefined>(undefined);
  /** Whether the marked people stay in the other teams of that day ("addTo") or leave them ("moveTo"). */
  protected readonly action = signal<'addTo' | 'moveTo'>('addTo');
  protected readonly savingSelectionChanges = signal(false);
  /**
   * Undefined as long as no event is chosen as the target.
   */
  protected readonly targetTitle = computed(() => {
    const event = this.theEvent();
    return event && this.eventTitle(event);
  });
  protected readonly isDraft = isDraft;

  constructor() {
    // The subscription is made in the constructor because takeUntilDestroyed without an argument
    // needs an injection context. It ends together with the component.
    this.paneMessages.selectionManagerMsg.pipe(takeUntilDestroyed()).subscribe((message) => {
      switch (message.action) {
        case 'listUpdated':
          return this.markedPeople.set(message.selectedInviteUsers);
        // Clearing the event is enough to end a move. The kind of move may stay, because
        // confirmChanges needs both.
        case 'selectionEnd':
          this.savingSelectionChanges.set(false);
          return this.theEvent.set(undefined);
        case 'selectForEvent':
        case 'addToEvent':
        case 'makeAvailable':
          this.theEvent.set(message.event);
          this.type.set(message.action);
      }
    });
  }

  protected startMoving(): void {
    this.paneMessages.rightBarMessages.next({ action: 'startEditSelection' });
  }

  /**
   * Sends one message for each person. The loop walks the array that was read at its start, so a
   * list that is set meanwhile doesn't make it skip anybody.
   */
  protected unselectAll(): void {
    for (const inviteUser of this.markedPeople()) {
      this.unselect(inviteUser);
    }
  }

  protected unselect(inviteUser: SelectedInvitee): void {
    this.paneMessages.rightBarMessages.next({ action: 'unselect', inviteUser });
  }

  /**
   * Accepts a value of unknown type, and leaves the choice as it is unless the value is one of the
   * two known words.
   */
  protected setAction(action: unknown): void {
    if (action === 'addTo' || action === 'moveTo') {
      this.action.set(action);
    }
  }

  /**
   * Builds both translation keys from the current choice. For 'moveTo' the heading is
   * 'selectionManager.multiSelect.moveTo', and the message has the same key with 'Explain' at its
   * end.
   */
  protected explainAction(tap: Event): void {
    const heading = `selectionManager.multiSelect.${this.action()}`;
    void this.moreInfo.moreInfo(tap, { heading, message: `${heading}Explain` });
  }

  protected confirmChanges(): void {
    const event = this.theEvent();
    const move = this.type();
    if (!event || !move) return;

    // Set before the message goes out. If a listener answered at once with 'selectionEnd', setting
    // it afterwards would leave the saving state on.
    this.savingSelectionChanges.set(true);
    const selections = this.markedPeople().map((person) => ({
      contact: person.contact,
      selection: this.changesFor(person, event, move),
    }));
    this.paneMessages.rightBarMessages.next({ action: 'confirmMultipleChanges', selections });
  }

  protected isUnder18({ contact }: SelectedInvitee): boolean {
    return ageGroupOf(contact) === 'under18';
  }

  /** Returns the changes that move a person to an event. */
  private changesFor(person: SelectedInvitee, event: EventFixture, move: Move): SelectionChangeSet {
    // The move decides under which key the change is listed and how it is labelled. For example,
    // 'addToEvent' gives the list 'addedTo' with the action 'added'.
    const { list, action, actionCategory } = moveKinds[move];
    const invitations = [...person.selections, ...person.invited];
    // Looks for an entry that the person already has for the target event, first among the
    // selections and then among the invitations. Without one, inviteUser is undefined in the
    // change below.
    const invitation = invitations.find((entry) => entry.event.eventFixtureId === event.eventFixtureId);
    // Leave the other teams first, because the changes are saved in the order of their times.
    const unselected = this.action() === 'moveTo' ? this.changesToLeaveOtherTeams(person, event) : [];
    const change = this.createChange(person, event, { action, actionCategory });
    // The target event gives exactly one change. Somebody who leaves two other matches by
    // 'selectForEvent' therefore gets two entries in unselected and one in selectedFor.
    return { unselected, [list]: [{ ...change, inviteUser: invitation?.eventUser }] };
  }

  private changesToLeaveOtherTeams(person: SelectedInvitee, event: EventFixture): SelectionChange[] {
    // Teams that this user can't manage are left out, so the person stays selected there even with
    // 'moveTo'.
    const otherSelections = matchesToLeave(person.selections, event).filter((selection) =>
      this.eventRights.canManage(selection.event),
    );
    return otherSelections.map((selection) => {
      const change = this.createChange(person, selection.event, {
        action: 'unselected',
        actionCategory: 'selection',
      });
      // Records whether the selection that is given up was still a draft. This has to be read from
      // the old selection, because the change itself doesn't tell.
      const update = { ...change.update, fromDraft: isDraftSelected(selection.eventUser) };
      return { ...change, update };
    });
  }

  private createChange(
    { contact }: SelectedInvitee,
    event: EventFixture,
    kind: Pick<SelectionUpdate, 'action' | 'actionCategory'>,
  ) {
    // One reading of the clock serves as both the id and the time of the change, so the two are
    // equal.
    const now = Date.now();
    const update: SelectionUpdate = {
      ...kind,
      userAccountId: contact.userAccountId,
      timeStamp: now,
      eventFixtureId: event.eventFixtureId,
      eventTitle: this.eventTitle(event),
    };
    return { event, updateId: now, update } satisfies SelectionChange;
  }

  /**
   * Puts the name of the event's first team before its title, and drops whichever is missing.
   * 'Colts' and 'Cup final' give 'Colts Cup final', and an event without a team gives just its
   * title.
   */
  private eventTitle(event: EventFixture): string {
    const [team] = calcEvContactLabels(event, this.eventRights.allLabels() ?? []);
    return [team?.name, event.title].filter(Boolean).join(' ');
  }
}
