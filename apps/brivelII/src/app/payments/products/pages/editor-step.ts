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
    const step = { back: () => this.back(), hasChanges: () => this.hasChanges() };
    this.forms.openStep = step;
    inject(DestroyRef).onDestroy(() => {
      if (this.forms.openStep === step) {
        this.forms.openStep = undefined;
      }
    });
  }

  /** Whether the page has changes that would be lost. */
  protected abstract hasChanges(): boolean;

  protected async back(): Promise<void> {
    if (!this.hasChanges() || (await this.alerts.confirmDiscard())) {
      await this.stack.pop();
    }
  }
}
