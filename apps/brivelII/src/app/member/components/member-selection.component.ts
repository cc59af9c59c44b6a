/*
 * Collects unconfirmed selection changes for one member in a single signal and hands them over
 * together through `PaneMessagesService`. Changes arrive either from the component's own remove
 * methods or as messages from the table, and both routes end in `addPendingChange`. Confirming
 * sends the collected set out but leaves it in place. The lists are emptied and the saving state
 * ends when a `selectionEnd` message comes back.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, DestroyRef, effect, inject, input, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import type { SelectionManagerMessage } from '@app/shared/data/pane-messages';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import type {
  MemberSelections,
  SelectionChange,
  SelectionChangeSet,
  SelectionEntry,
  SelectionUpdate,
} from '@app/shared/data/selection-changes';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { currentResponse, isDraftSelected, isSelected } from '@common/events';
import { labelsById } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Both constants below are records over this type, so a list added to `SelectionChangeSet` doesn't
 * compile until it has an empty start value and an action here.
 */
type ChangeList = Exclude<keyof SelectionChangeSet, 'positionChange'>;

/**
 * Serves as the start value and as the reset value, so its arrays are shared and must not be
 * mutated. Updates build new objects and arrays instead. The order of the keys is also the order
 * of the groups in `pendingChanges`.
 */
const NO_CHANGES: Record<ChangeList, SelectionChange[]> = {
  unselected: [],
  removals: [],
  selectedFor: [],
  addedTo: [],
  makeAvailable: [],
};
/**
 * The category and action that each list writes into its updates. A change in `removals`, for
 * example, is sent as `contactLabel` with `removeFrom`.
 */
const ACTIONS_BY_LIST: Record<ChangeList, Pick<SelectionUpdate, 'actionCategory' | 'action'>> = {
  unselected: { actionCategory: 'selection', action: 'unselected' },
  removals: { actionCategory: 'contactLabel', action: 'removeFrom' },
  selectedFor: { actionCategory: 'selection', action: 'selected' },
  addedTo: { actionCategory: 'eventFixture', action: 'added' },
  makeAvailable: { actionCategory: 'eventFixture', action: 'makeAvailable' },
};

/**
 * The matches of a member, beside the table in which teams are selected. Changes are collected here and confirmed
 * together.
 */
@Component({
  selector: 'app-member-selection',
  imports: [ionic, ContactLabelIconComponent, NgTemplateOutlet, TranslatePipe],
  templateUrl: './member-selection.component.html',
  styleUrl: './member-selection.component.css',
})
export class MemberSelectionComponent {
  private readonly paneMessages = inject(PaneMessagesService);

  readonly contact = input.required<Contact>();
  readonly selection = input.required<MemberSelections>();
  readonly contactLabels = input.required<ContactLabel[]>();

  /**
   * Read-only here: `startEditing` just sends a request, and this signal changes when the
   * service's own signal does.
   */
  protected readonly editingSelection = this.paneMessages.isEditingSelection.asReadonly();
  protected readonly savingSelectionChanges = signal(false);
  protected readonly changes = signal(NO_CHANGES);
  /**
   * Leaves out empty lists, so the length counts groups and not changes. One removal and two
   * entries in `addedTo` give a length of 2.
   */
  protected readonly pendingChanges = computed(() =>
    (Object.keys(NO_CHANGES) as ChangeList[])
      .map((list) => ({ list, entries: this.changes()[list] }))
      .filter(({ entries }) => entries.length),
  );
  private readonly teamsById = computed(() => labelsById(this.contactLabels()));
  protected readonly currentResponse = currentResponse;
  protected readonly isOnlyDraftSelected = (eventUser: EventUser) =>
    isDraftSelected(eventUser) && !isSelected(eventUser);

  constructor() {
    // Mirrors into the shared service whether something is unconfirmed. The effect stops with this
    // component, so the flag has to be cleared separately on destroy, or it would stay true with
    // no changes left behind it.
    effect(() => this.paneMessages.hasUnconfirmedChanges.set(this.pendingChanges().length > 0));
    inject(DestroyRef).onDestroy(() => this.paneMessages.hasUnconfirmedChanges.set(false));
    // `takeUntilDestroyed` without an argument needs an injection context, so this subscription
    // has to be set up in the constructor.
    this.paneMessages.selectionManagerMsg
      .pipe(takeUntilDestroyed())
      .subscribe((message) => this.handleTableMessage(message));
  }

  /** Reacts to what people do in the table beside this page. */
  private handleTableMessage(message: SelectionManagerMessage): void {
    if (message.action === 'selectionEnd') {
      // The changes have been saved. If they stayed in this list, they would be saved again.
      this.changes.set(NO_CHANGES);
      this.savingSelectionChanges.set(false);
    } else if ('event' in message) {
      // `as const` keeps the values as literal list names, which `addPendingChange` requires.
      // Messages without an `event` never get here and are ignored.
      const listsByAction = {
        selectForEvent: 'selectedFor',
        addToEvent: 'addedTo',
        makeAvailable: 'makeAvailable',
      } as const;
      const list = listsByAction[message.action];
      this.addPendingChange(list, message.event, {}, message.inviteUser);
    }
  }

  protected startEditing(): void {
    this.paneMessages.rightBarMessages.next({ action: 'startEditSelection' });
  }

  protected removeSelection({ event, eventUser }: SelectionEntry): void {
    const fromDraft = isDraftSelected(eventUser);
    // Records whether the selection being removed was a draft at the moment of the click.
    this.addPendingChange('unselected', event, { fromDraft });
  }

  protected removeInvite({ event }: SelectionEntry): void {
    this.addPendingChange('removals', event);
  }

  protected undoChange(list: ChangeList, undoneChange: SelectionChange): void {
    this.changes.update((changes) => {
      // Compares by reference, so the caller must pass the very object held in the list. A copy
      // with equal fields would remove nothing.
      const remainingChanges = changes[list].filter((change) => change !== undoneChange);
      return { ...changes, [list]: remainingChanges };
    });
  }

  protected hasPendingChange(list: 'unselected' | 'removals', { event }: SelectionEntry): boolean {
    // Matches by event id, because the entry comes from the member's selections and not from the
    // pending lists.
    return this.changes()[list].some((change) => change.event.eventFixtureId === event.eventFixtureId);
  }

  protected confirmChanges(): void {
    this.savingSelectionChanges.set(true);
    this.paneMessages.rightBarMessages.next({
      action: 'confirmInidividualChanges',
      contact: this.contact(),
      selection: this.changes(),
    });
  }

  /**
   * Without team ids the lookup uses 0, and an id that isn't among `contactLabels` gives
   * undefined. Callers have to cope with a missing team.
   */
  protected firstTeamOf({ contactLabelIds }: EventFixture): ContactLabel | undefined {
    const [firstTeamId = 0] = contactLabelIds;
    return this.teamsById().get(firstTeamId);
  }

  /** The member's reply to the event that this change is about. */
  protected memberReplyTo({ event, inviteUser }: SelectionChange): string {
    const { invited, selections } = this.selection();
    const selectionEntry = [...invited, ...selections].find(
      (entry) => entry.event.eventFixtureId === event.eventFixtureId,
    );
    // The user sent along with the change takes precedence over the member's own entries, where
    // `invited` is searched before `selections`. With no reply the result is an empty string.
    const eventUser = inviteUser ?? selectionEntry?.eventUser;
    return currentResponse(eventUser) ?? '';
  }

  /** Adds a change to the list of those that the reader still has to confirm. */
  private addPendingChange(
    list: ChangeList,
    event: EventFixture,
    extraFields: Partial<SelectionUpdate> = {},
    inviteUser?: EventUser,
  ): void {
    const now = Date.now();
    const teamName = this.firstTeamOf(event)?.name ?? '';
    // `extraFields` is spread last, so it can override any field above it. For a team "U12" and an
    // event "Cup", the title becomes "U12 Cup".
    const update: SelectionUpdate = {
      ...ACTIONS_BY_LIST[list],
      userAccountId: this.contact().userAccountId,
      timeStamp: now,
      eventFixtureId: event.eventFixtureId,
      eventTitle: `${teamName} ${event.title}`,
      ...extraFields,
    };
    const change: SelectionChange = { event, inviteUser, updateId: now, update };
    this.changes.update((changes) => ({ ...changes, [list]: [...changes[list], change] }));
  }
}
