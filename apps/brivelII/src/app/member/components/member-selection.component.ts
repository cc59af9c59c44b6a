import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, DestroyRef, effect, inject, input, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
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

type ChangeList = Exclude<keyof SelectionChangeSet, 'positionChange'>;

const nothing: Record<ChangeList, SelectionChange[]> = {
  unselected: [],
  removals: [],
  selectedFor: [],
  addedTo: [],
  makeAvailable: [],
};
const updates: Record<ChangeList, Pick<SelectionUpdate, 'actionCategory' | 'action'>> = {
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

  protected readonly editingSelection = this.paneMessages.isEditingSelection.asReadonly();
  protected readonly savingSelectionChanges = signal(false);
  protected readonly changes = signal(nothing);
  protected readonly pending = computed(() =>
    (Object.keys(nothing) as ChangeList[])
      .map((list) => ({ list, entries: this.changes()[list] }))
      .filter(({ entries }) => entries.length),
  );
  private readonly labels = computed(() => labelsById(this.contactLabels()));
  protected readonly currentResponse = currentResponse;
  protected readonly isDraft = (eventUser: EventUser) => isDraftSelected(eventUser) && !isSelected(eventUser);

  constructor() {
    effect(() => this.paneMessages.hasUnconfirmedChanges.set(this.pending().length > 0));
    inject(DestroyRef).onDestroy(() => this.paneMessages.hasUnconfirmedChanges.set(false));
    this.paneMessages.selectionManagerMsg.pipe(takeUntilDestroyed()).subscribe((message) => {
      if (message.action === 'selectionEnd') {
        // The changes have been saved. If they stayed in this list, they would be saved again.
        this.changes.set(nothing);
        this.savingSelectionChanges.set(false);
      } else if ('event' in message) {
        const { event, inviteUser, action } = message;
        const lists = {
          selectForEvent: 'selectedFor',
          addToEvent: 'addedTo',
          makeAvailable: 'makeAvailable',
        } as const;
        this.note(lists[action], event, inviteUser);
      }
    });
  }

  protected start(): void {
    this.paneMessages.rightBarMessages.next({ action: 'startEditSelection' });
  }

  protected removeSelection({ event, eventUser }: SelectionEntry): void {
    this.note('unselected', event, undefined, { fromDraft: isDraftSelected(eventUser) });
  }

  protected removeInvite({ event }: SelectionEntry): void {
    this.note('removals', event);
  }

  protected undo(list: ChangeList, change: SelectionChange): void {
    this.changes.update((changes) => ({ ...changes, [list]: changes[list].filter((one) => one !== change) }));
  }

  protected isPending(list: 'unselected' | 'removals', { event }: SelectionEntry): boolean {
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

  protected labelOf({ contactLabelIds: [first = 0] }: EventFixture): ContactLabel | undefined {
    return this.labels().get(first);
  }

  /** The member's reply to the event that this change is about. */
  protected answerOf({ event, inviteUser }: SelectionChange): string {
    const { invited, selections } = this.selection();
    const entry = [...invited, ...selections].find(
      (one) => one.event.eventFixtureId === event.eventFixtureId,
    );
    return currentResponse(inviteUser ?? entry?.eventUser) ?? '';
  }

  private note(
    list: ChangeList,
    event: EventFixture,
    inviteUser?: EventUser,
    more: Partial<SelectionUpdate> = {},
  ): void {
    const now = Date.now();
    const update: SelectionUpdate = {
      ...updates[list],
      userAccountId: this.contact().userAccountId,
      timeStamp: now,
      eventFixtureId: event.eventFixtureId,
      eventTitle: `${this.labelOf(event)?.name ?? ''} ${event.title}`,
      ...more,
    };
    const change: SelectionChange = { event, inviteUser, updateId: now, update };
    this.changes.update((changes) => ({ ...changes, [list]: [...changes[list], change] }));
  }
}
