import { Component, inject, input } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';

/** What there is to do about notifications. Closes with "settings" or "waitingRoom". */
@Component({
  selector: 'app-club-page-options',
  imports: [IonItem, IonLabel, IonList, TranslatePipe],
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
