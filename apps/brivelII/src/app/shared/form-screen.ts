import { inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { ModalScreen } from '@app/shared/modal.service';

/**
 * A form whose changes are lost unless people save them. If there are any, the form asks before it is closed or the
 * page is reloaded.
 */
export abstract class FormScreen<Result> extends ModalScreen<Result> {
  protected readonly alerts = inject(AlertsService);

  protected abstract readonly hasChanges: () => boolean;

  constructor() {
    super();
    // In a modal, `ModalScreen` asks about unsaved changes.
    if (!this.isInModal) {
      guardUnsavedChanges(() => this.hasChanges(), this);
    }
  }

  protected override hasUnsaved(): boolean {
    return this.hasChanges();
  }

  protected override async canLeave(): Promise<boolean> {
    return !this.hasChanges() || this.confirmDiscard();
  }

  /** For forms that are a page of their own. Their route needs the `CanDeactivateGuard`. */
  canDeactivate(): Promise<boolean> {
    return this.canLeave();
  }

  /** Asks whether to discard the changes. Forms can override this to use their own text. */
  protected confirmDiscard(): Promise<boolean> {
    return this.alerts.confirmDiscard();
  }
}
