import { Component, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { newspaperOutline, shareOutline } from 'ionicons/icons';
import type { ShareChoice } from '../data/open-event-options';

/** Of a match that was played, the result or the match itself can be shared. */
@Component({
  selector: 'app-share-options',
  imports: [IonIcon, IonItem, IonLabel, IonList, TranslatePipe],
  template: `
    <ion-list>
      <ion-item button [detail]="false" (click)="choose('shareResult')">
        <ion-icon slot="start" name="newspaper-outline" />
        <ion-label>{{ 'event.share.result' | translate }}</ion-label>
      </ion-item>
      <ion-item button [detail]="false" (click)="choose('shareFixture')">
        <ion-icon slot="start" name="share-outline" />
        <ion-label>{{ 'event.share.fixture' | translate }}</ion-label>
      </ion-item>
    </ion-list>
  `,
})
export class ShareOptionsComponent {
  private readonly popovers = inject(PopoverController);

  constructor() {
    addIcons({ newspaperOutline, shareOutline });
  }

  protected async choose(choice: ShareChoice): Promise<void> {
    await this.popovers.dismiss(choice);
  }
}
