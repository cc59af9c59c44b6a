import { inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ModalScreen } from '@app/shared/modal.service';

/** A modal screen whose changes count once the person confirms them. Who turns back is asked first. */
export abstract class FormScreen<Result> extends ModalScreen<Result> {
  protected readonly alerts = inject(AlertsService);

  protected abstract readonly hasChanges: () => boolean;

  protected override hasUnsaved(): boolean {
    return this.hasChanges();
  }

  protected override async mayLeave(): Promise<boolean> {
    return !this.hasChanges() || this.alerts.confirmLoss();
  }
}
