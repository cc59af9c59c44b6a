/*
 * Lets the person check pending selection changes, grouped by contact, and then save or discard
 * them. Each change gets a state in one map, and the lists, counts and closing results are derived
 * from that map, so a saved change drops out of them by itself. Saving runs through the changes
 * one by one and keeps the modal open until it ends. The result tells the opener whether to leave,
 * to reload, or which changes are left.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { SelectionUpdate } from '@app/shared/data/selection-changes';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { TranslatePipe } from '@ngx-translate/core';
import type { PendingContactUpdates } from '../data/selection-changes';
import { SelectionSavingService } from '../data/selection-saving.service';

type SaveState = 'working' | 'done' | 'failed';

/** Shows all changes of the selection manager by person, and saves them together. */
@Component({
  selector: 'app-save-review',
  imports: [ionic, ModalHeadComponent, SafePipe, TranslatePipe, UserImageComponent],
  templateUrl: './save-review.page.html',
  styleUrl: './save-review.page.css',
})
export class SaveReviewComponent extends ModalScreen<{
  result?: 'exit' | 'reload';
  left?: PendingContactUpdates[];
}> {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly saving = inject(SelectionSavingService);

  readonly pendingUpdates = input.required<readonly PendingContactUpdates[]>();

  /**
   * The update objects themselves are the keys, so code that regroups them must pass on the same
   * objects. A copy would count as unsaved.
   */
  protected readonly saveStates = signal<ReadonlyMap<SelectionUpdate, SaveState>>(new Map());
  /** The people with changes, without those whom the person has removed from this list. */
  protected readonly people = linkedSignal(() => [...this.pendingUpdates()]);
  /** The people with changes that aren't saved yet. */
  private readonly unsavedPeople = computed(() => {
    // Changes without a state, in progress or failed all count as unsaved, so a failed one is
    // included when saving is started again.
    const isUnsaved = (update: SelectionUpdate) => this.saveStates().get(update) !== 'done';
    const people = this.people().map(({ contact, updates }) => ({
      contact,
      updates: updates.filter(isUnsaved),
    }));
    // A person whose changes are all saved has an empty list here and is left out.
    return people.filter(({ updates }) => updates.length);
  });
  protected readonly changesDone = computed(() => !this.unsavedPeople().length);
  /** Whether players will be told about some of the changes. Only the draft and their positions are changed silently. */
  protected readonly tellsPlayers = computed(() =>
    this.unsavedPeople().some(({ updates }) =>
      updates.some(({ action, fromDraft }) => action !== 'positionChange' && !fromDraft),
    ),
  );
  protected readonly unsavedCount = computed(() =>
    this.unsavedPeople().reduce((sum, { updates }) => sum + updates.length, 0),
  );

  /**
   * Saves the changes in the order in which they were made, because one may need a place that an earlier one has freed.
   */
  protected readonly saveAll = new Task(async () => {
    // `flatMap` builds a new array. Sorting it leaves the signals' data alone, and the loop keeps
    // its full list although `unsavedPeople` shrinks with each saved change.
    const updates = this.unsavedPeople().flatMap((person) => person.updates);
    updates.sort((first, second) => first.timeStamp - second.timeStamp);
    for (const update of updates) {
      this.setSaveState(update, 'working');
      // Waiting here keeps the requests in order. A result of false marks this change as failed,
      // and the loop goes on with the next.
      const isSaved = await this.saving.saveUpdate(update);
      this.setSaveState(update, isSaved ? 'done' : 'failed');
    }
    // Covers this run alone, since changes saved in an earlier run were no longer in `updates`.
    const savedUpdates = updates.filter((update) => this.saveStates().get(update) === 'done');
    this.saving.refreshOtherDevices(savedUpdates.map(({ eventFixtureId }) => eventFixtureId));
  });

  protected override canLeave(): boolean {
    return !this.saveAll.running();
  }

  protected override resultOnDismiss() {
    // If three of five changes were saved, `left` holds the other two, still grouped by person.
    return this.changesDone() ? { result: 'reload' } : { left: this.unsavedPeople() };
  }

  protected async exit(): Promise<void> {
    // The question is skipped when nothing is unsaved.
    const canExit = this.changesDone() || (await this.confirmDiscarding());
    if (canExit) {
      await this.close({ result: 'exit' });
    }
  }

  protected async discard(): Promise<void> {
    const isSure = await this.confirmDiscarding();
    if (isSure) {
      await this.close({ result: 'reload' });
    }
  }

  protected describeUpdate(update: SelectionUpdate): string {
    const { action, fromDraft, eventTitle, newPosition = '' } = update;
    // Unselecting has two texts, with the keys `unselectedtrue` and `unselectedfalse`. The double
    // negation turns a missing `fromDraft` into false.
    const textKey = action === 'unselected' ? `${action}${!!fromDraft}` : action;
    return this.language.text(`selectionManager.updatesSentence.${textKey}`, {
      eventTitle: strong(eventTitle),
      newPosition: strong(newPosition),
    });
  }

  private confirmDiscarding(): Promise<boolean> {
    const question = this.language.text('selectionManager.review.discardQuestion', {
      count: this.unsavedCount(),
    });
    return this.alerts.confirm(
      question,
      'selectionManager.review.discardText',
      'selectionManager.review.discard',
    );
  }

  private setSaveState(update: SelectionUpdate, state: SaveState): void {
    // Builds a new map because a signal doesn't notify its readers when it is set to the same
    // object. The last entry wins, so the new state replaces the old one.
    this.saveStates.update((states) => new Map([...states, [update, state]]));
  }
}

/**
 * Escapes before wrapping, so that these tags stay markup while the text's own characters don't
 * become any.
 */
const strong = (text: string) => `<strong>${escapeMarkup(text)}</strong>`;
