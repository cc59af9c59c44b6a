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
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventRightsService } from '../data/event-rights.service';
import { otherMatches } from '../data/selection-changes';
import { isDraft } from '../data/teamsheet.service';

const lists = {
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
  private readonly eventUtils = inject(EventFixtureUtilsService);

  readonly selectedInviteUsers = input.required<SelectedInvitee[]>();

  protected readonly people = linkedSignal(() => this.selectedInviteUsers());
  protected readonly isEditing = this.paneMessages.isEditingSelection.asReadonly();
  protected readonly theEvent = signal<EventFixture | undefined>(undefined);
  protected readonly type = signal<Move | undefined>(undefined);
  /** Whether the marked people stay in the other teams of that day ("addTo") or leave them ("moveTo"). */
  protected readonly action = signal<'addTo' | 'moveTo'>('addTo');
  protected readonly savingSelectionChanges = signal(false);
  protected readonly target = computed(() => {
    const event = this.theEvent();
    return event && this.titleOf(event);
  });
  protected readonly isDraft = isDraft;

  constructor() {
    this.paneMessages.selectionManagerMsg.pipe(takeUntilDestroyed()).subscribe((message) => {
      switch (message.action) {
        case 'listUpdated':
          return this.people.set(message.selectedInviteUsers);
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

  protected start(): void {
    this.paneMessages.rightBarMessages.next({ action: 'startEditSelection' });
  }

  protected clear(): void {
    for (const inviteUser of this.people()) {
      this.unselect(inviteUser);
    }
  }

  protected unselect(inviteUser: SelectedInvitee): void {
    this.paneMessages.rightBarMessages.next({ action: 'unselect', inviteUser });
  }

  protected setAction(action: unknown): void {
    if (action === 'addTo' || action === 'moveTo') {
      this.action.set(action);
    }
  }

  protected explainAction(tap: Event): void {
    const heading = `selectionManager.multiSelect.${this.action()}`;
    void this.moreInfo.moreInfo(tap, { heading, message: `${heading}Explain` });
  }

  protected confirmChanges(): void {
    const [event, type] = [this.theEvent(), this.type()];
    if (!event || !type) return;
    this.savingSelectionChanges.set(true);
    const selections = this.people().map((person) => ({
      contact: person.contact,
      selection: this.changesFor(person, event, type),
    }));
    this.paneMessages.rightBarMessages.next({ action: 'confirmMultipleChanges', selections });
  }

  protected isYoung({ contact }: SelectedInvitee): boolean {
    return ageGroupOf(contact) === 'under18';
  }

  private changesFor(person: SelectedInvitee, event: EventFixture, type: Move): SelectionChangeSet {
    const { list, ...kind } = lists[type];
    const { selections, invited, contact } = person;
    const inviteUser = [...selections, ...invited].find(
      (entry) => entry.event.eventFixtureId === event.eventFixtureId,
    )?.eventUser;
    const change = (target: EventFixture, more: Pick<SelectionUpdate, 'action' | 'actionCategory'>) => {
      const now = Date.now();
      const update: SelectionUpdate = {
        ...more,
        userAccountId: contact.userAccountId,
        timeStamp: now,
        eventFixtureId: target.eventFixtureId,
        eventTitle: this.titleOf(target),
      };
      return { event: target, updateId: now, update } satisfies SelectionChange;
    };
    const left =
      this.action() === 'moveTo'
        ? otherMatches(selections, event).filter((other) => this.eventRights.canManage(other.event))
        : [];
    return {
      unselected: left.map(({ event: other, eventUser }) => {
        const undone = change(other, { action: 'unselected', actionCategory: 'selection' });
        return { ...undone, update: { ...undone.update, fromDraft: isDraftSelected(eventUser) } };
      }),
      [list]: [{ ...change(event, kind), inviteUser }],
    };
  }

  private titleOf(event: EventFixture): string {
    const [team] = calcEvContactLabels(event, this.eventRights.allLabels() ?? []);
    return [team?.name, event.title].filter(Boolean).join(' ');
  }
}
