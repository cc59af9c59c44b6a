import { Component, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** An error message with a button to try again, shown in place of data that couldn't be loaded. */
@Component({
  selector: 'app-not-loaded',
  imports: [ionic, TranslatePipe],
  template: `
    <div class="empty">
      <p>{{ messageKey() | translate }}</p>
      <ion-button fill="outline" (click)="retry.emit()">{{ 'shared.tryAgain' | translate }}</ion-button>
    </div>
  `,
})
export class NotLoadedComponent {
  readonly messageKey = input('shared.notLoaded');
  readonly retry = output<void>();
}
