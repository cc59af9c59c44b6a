import { inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { ModalScreen } from '@app/shared/modal.service';

/**
 * A screen whose changes count once the person confirms them. It says what there is to lose; who turns back, reloads or
 * closes the page is asked first.
 */
export abstract class FormScreen<Result> extends ModalScreen<Result> {
  protected readonly alerts = inject(AlertsService);

  protected abstract readonly hasChanges: () => boolean;

  constructor() {
    super();
    // Over others the modal asks.
    if (!this.inOverlay) {
      guardUnsavedChanges(() => this.hasChanges(), this);
    }
  }

  protected override hasUnsaved(): boolean {
    return this.hasChanges();
  }

  protected override async canLeave(): Promise<boolean> {
    return !this.hasChanges() || this.confirmDiscard();
  }

  /** For the route of a form that is a page of its own. */
  canDeactivate(): Promise<boolean> {
    return this.canLeave();
  }

  /** Asks in the form's own words, if it has some. */
  protected confirmDiscard(): Promise<boolean> {
    return this.alerts.confirmDiscard();
  }
}
