import { Component, inject, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { TranslatePipe } from '@ngx-translate/core';

/** The top of a modal: its title, the buttons that stand inside, and the way out, which asks `mayLeave()` first. */
@Component({
  selector: 'app-modal-head',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-header class="ion-no-border">
      <ion-toolbar>
        <ng-content />
        <ion-title>
          <h1 class="clip">{{ title() }}</h1>
        </ion-title>
        <ion-buttons slot="end">
          <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="turnBack()">
            <ion-icon slot="icon-only" name="close" />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
      <ng-content select="ion-toolbar" />
    </ion-header>
  `,
})
export class ModalHeadComponent {
  private readonly overlay = inject(IonModalToken, { optional: true });

  readonly title = input.required<string>();

  // As a tap beside it: then the screen is asked.
  protected turnBack(): void {
    void this.overlay?.dismiss(undefined, 'backdrop');
  }
}
