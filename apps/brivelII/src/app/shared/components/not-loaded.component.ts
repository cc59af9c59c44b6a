import { Component, output } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { TranslatePipe } from '@ngx-translate/core';

/** In the place of what could not be loaded: says so, and lets the person try again. */
@Component({
  selector: 'app-not-loaded',
  imports: [IonButton, TranslatePipe],
  template: `
    <div class="empty">
      <p>{{ 'shared.notLoaded' | translate }}</p>
      <ion-button fill="outline" (click)="again.emit()">{{ 'shared.tryAgain' | translate }}</ion-button>
    </div>
  `,
})
export class NotLoadedComponent {
  readonly again = output<void>();
}
