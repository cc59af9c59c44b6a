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

type State = 'working' | 'done' | 'failed';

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

  protected readonly states = signal<ReadonlyMap<SelectionUpdate, State>>(new Map());
  /** The people with changes, without those whom the person has removed from this list. */
  protected readonly people = linkedSignal(() => [...this.pendingUpdates()]);
  private readonly left = computed(() =>
    this.people()
      .map(({ contact, updates }) => ({
        contact,
        updates: updates.filter((update) => this.states().get(update) !== 'done'),
      }))
      .filter(({ updates }) => updates.length),
  );
  protected readonly changesDone = computed(() => !this.left().length);
  protected readonly count = computed(() =>
    this.left().reduce((sum, { updates }) => sum + updates.length, 0),
  );

  /**
   * Saves the changes in the order in which they were made, because one may need a place that an earlier one has freed.
   */
  protected readonly go = new Task(async () => {
    const updates = this.left()
      .flatMap((person) => person.updates)
      .sort((a, b) => a.timeStamp - b.timeStamp);
    for (const update of updates) {
      this.mark(update, 'working');
      this.mark(update, (await this.saving.saveUpdate(update)) ? 'done' : 'failed');
    }
    this.saving.refreshOtherDevices(
      updates.flatMap((one) => (this.states().get(one) === 'done' ? one.eventFixtureId : [])),
    );
  });

  protected override canLeave(): boolean {
    return !this.go.running();
  }

  protected override resultOnDismiss() {
    return this.changesDone() ? { result: 'reload' } : { left: this.left() };
  }

  protected async exit(): Promise<void> {
    if (this.changesDone() || (await this.agreesToDiscard())) {
      await this.close({ result: 'exit' });
    }
  }

  protected async discard(): Promise<void> {
    if (await this.agreesToDiscard()) {
      await this.close({ result: 'reload' });
    }
  }

  protected sentence({ action, fromDraft, eventTitle, newPosition = '' }: SelectionUpdate): string {
    const kind = action === 'unselected' ? `${action}${!!fromDraft}` : action;
    return this.language.text(`selectionManager.updatesSentence.${kind}`, {
      eventTitle: strong(eventTitle),
      newPosition: strong(newPosition),
    });
  }

  private agreesToDiscard(): Promise<boolean> {
    const header = this.language.text('selectionManager.review.discardQuestion', { count: this.count() });
    return this.alerts.confirm(
      header,
      'selectionManager.review.discardText',
      'selectionManager.review.discard',
    );
  }

  private mark(update: SelectionUpdate, state: State): void {
    this.states.update((states) => new Map([...states, [update, state]]));
  }
}

const strong = (text: string) => `<strong>${escapeMarkup(text)}</strong>`;
