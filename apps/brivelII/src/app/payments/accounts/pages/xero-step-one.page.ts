import { Component } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Explains how to prepare the accounting system before it is linked. */
@Component({
  selector: 'app-xero-step-one',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'accounting.step.title' | translate" />
    <ion-content>
      <ol>
        <li>{{ 'accounting.step.menu' | translate }}</li>
        <li>
          {{ 'accounting.step.enable' | translate }}
          <p class="card" aria-hidden="true">
            <ion-icon name="checkbox-outline" />{{ 'accounting.step.option' | translate }}
          </p>
        </li>
        <li>{{ 'accounting.step.save' | translate }}</li>
      </ol>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(true)">{{
          'payments.goCardlessService.continue' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .card {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      margin-block-start: var(--space-3);
    }
    ion-icon {
      flex: none;
      font-size: 24px;
      color: var(--first-text);
    }
    ol {
      display: grid;
      gap: var(--space-4);
      padding-inline-start: var(--space-5);
      list-style: decimal;
    }
  `,
})
export class XeroStepOneComponent extends ModalScreen<boolean> {}
