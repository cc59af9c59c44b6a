import { Component, inject, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';

/** A menu that leads to the settings and to the waiting room. Returns which of them the person has chosen. */
@Component({
  selector: 'app-club-page-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list lines="full">
      <ion-item button [detail]="false" (click)="closeInfoBox('settings')">
        <ion-label>{{ 'clubPageOptions.settings' | translate }}</ion-label>
      </ion-item>
      @if (showAdmin()) {
        <ion-item button [detail]="false" (click)="closeInfoBox('waitingRoom')">
          <ion-label>{{ 'clubPageOptions.waitingRoom' | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class ClubPageOptionsComponent {
  private readonly popovers = inject(PopoverController);

  readonly showAdmin = input(false);

  protected async closeInfoBox(answer?: 'settings' | 'waitingRoom'): Promise<void> {
    await this.popovers.dismiss(answer);
  }
}
