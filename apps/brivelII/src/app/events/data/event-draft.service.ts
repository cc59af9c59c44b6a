import { effect, inject, Injector, type OnDestroy, Service } from '@angular/core';
import { isNewNavigation } from '@app/platform/data/new-navigation';
import { readDraft, storeDraft } from '@app/session/data/drafts';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import type { EventEdits } from './event-edits';
import { EventFormService } from './event-form.service';
import { EventRightsService } from './event-rights.service';

interface EventDraft {
  /** Says to whom and to which event the changes belong. */
  key: string;
  edits: EventEdits;
}

/**
 * Keeps the unsaved changes of the event form during a reload, because phones may close the page while somebody uses
 * another app. When the form closes, they are deleted.
 */
@Service({ autoProvided: false })
export class EventDraftService implements OnDestroy {
  private readonly form = inject(EventFormService);
  private readonly eventRights = inject(EventRightsService);
  private readonly injector = inject(Injector);

  /** Restores the changes from before a reload, and stores all further ones. */
  keepChanges(): void {
    const draft = isNewNavigation() ? undefined : readDraft<EventDraft>(draftStorageKeys.event);
    if (draft?.key === this.draftKey()) {
      this.form.edits.update((edits) => ({ ...edits, ...draft.edits }));
    }
    effect(() => this.storeChanges(), { injector: this.injector });
  }

  private storeChanges(): void {
    const draft: EventDraft = { key: this.draftKey(), edits: this.form.edits() };
    storeDraft(draftStorageKeys.event, draft);
  }

  ngOnDestroy(): void {
    sessionStorage.removeItem(draftStorageKeys.event);
  }

  /**
   * The key changes when somebody else saves the event. Changes from before a reload aren't restored then, because they
   * could undo those of the other person.
   */
  private draftKey(): string {
    const { userAccountId } = this.eventRights.currentUser();
    const { club } = this.form.club();
    const event = this.form.externalEvent() ?? (this.form.storedEvent() || undefined);
    const lastChange = event?.changedDate ?? event?.editedDate;
    return JSON.stringify([
      userAccountId,
      club,
      event?.eventFixtureId,
      event?.eventType,
      event?.title,
      event?.startDate,
      event?.contactLabelIds,
      lastChange,
    ]);
  }
}
