import { DestroyRef, inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { IonNav } from '@ionic/angular/ion-nav';
import { ProductFormService } from '../data/product-form.service';

/** A page on top of the product editor's overview. Its changes only apply when the user confirms them. */
export abstract class EditorStep {
  private readonly alerts = inject(AlertsService);
  protected readonly forms = inject(ProductFormService);
  protected readonly stack = inject(IonNav);

  constructor() {
    const openStep = { back: () => this.back(), hasChanges: () => this.hasChanges() };
    this.forms.openStep = openStep;
    inject(DestroyRef).onDestroy(() => {
      const isStillOpenStep = this.forms.openStep === openStep;
      if (isStillOpenStep) {
        this.forms.openStep = undefined;
      }
    });
  }

  /** Whether the page has changes that would be lost. */
  protected abstract hasChanges(): boolean;

  protected async back(): Promise<void> {
    const canClose = !this.hasChanges() || (await this.alerts.confirmDiscard());
    if (canClose) {
      await this.stack.pop();
    }
  }
}
