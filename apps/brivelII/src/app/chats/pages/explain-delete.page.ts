/*
 * Explains what deleting a message means and lets the person confirm or cancel; the answer is the
 * result with which the modal closes.
 */
import { Component } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

@Component({
  selector: 'app-explain-delete',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'chatView.explainDelete.title' | translate" />
    <div class="inner">
      <p>{{ 'chatView.explainDelete.text' | translate }}</p>
      <p>{{ 'chatView.explainDelete.parents' | translate }}</p>
      <ion-button expand="block" color="danger" (click)="delete()">
        {{ 'chatView.explainDelete.hide' | translate }}
      </ion-button>
      <ion-button expand="block" fill="clear" (click)="cancel()">{{ 'Cancel' | translate }}</ion-button>
    </div>
  `,
  styles: `
    .inner {
      display: grid;
      gap: var(--space-2);
      padding: 0 var(--space-4) calc(var(--ion-safe-area-bottom, 0px) + var(--space-4));
    }
    p {
      margin-block-end: var(--space-2);
    }
  `,
})
export class ExplainDeleteComponent extends ModalScreen<'delete'> {
  /**
   * Closes without a result, which the opener can tell apart from 'delete'.
   */
  protected cancel(): Promise<void> {
    return this.close();
  }

  /**
   * Deletes nothing itself. It only reports the decision, so the opener has to carry out the
   * deletion.
   */
  protected delete(): Promise<void> {
    return this.close('delete');
  }
}
