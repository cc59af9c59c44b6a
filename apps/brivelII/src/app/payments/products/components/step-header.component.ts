import { Component, inject, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { TranslatePipe } from '@ngx-translate/core';

/** The header of a page in the product editor, with a back button and a title. Further buttons can be placed inside. */
@Component({
  selector: 'app-step-header',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button
            fill="clear"
            [disabled]="busy()"
            [attr.aria-label]="(closesModal() ? 'Close' : 'Back') | translate"
            (click)="back.emit()"
          >
            <ion-icon slot="icon-only" [name]="closesModal() ? 'close' : 'chevron-back'" />
          </ion-button>
        </ion-buttons>
        <ion-title>
          <h1 class="clip">{{ title() | translate }}</h1>
        </ion-title>
        <ion-buttons slot="end"><ng-content /></ion-buttons>
      </ion-toolbar>
    </ion-header>
  `,
  host: { '[class.in-modal]': 'inModal' },
})
export class StepHeaderComponent {
  protected readonly inModal = !!inject(IonModalToken, { optional: true });

  readonly title = input.required<string>();
  readonly busy = input(false);
  /** Whether this is the editor's first page. In a modal, its back button closes the modal. */
  readonly first = input(false);
  readonly back = output();

  protected closesModal(): boolean {
    return this.inModal && this.first();
  }
}
