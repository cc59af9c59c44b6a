import { Component, output } from '@angular/core';
import { ModalScreen } from '@app/shared/modal.service';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { chevronBack } from 'ionicons/icons';
import { RetailerTilesComponent } from './retailer-tiles.component';

/** All shops that the rewards name, as a modal or in a pane beside others. */
@Component({
  selector: 'app-popular-retailers',
  imports: [
    IonButton,
    IonButtons,
    IonContent,
    IonHeader,
    IonIcon,
    IonTitle,
    IonToolbar,
    RetailerTilesComponent,
    TranslatePipe,
  ],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button [attr.aria-label]="'Back' | translate" (click)="back()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
        <ion-title>
          <h1>{{ 'rewards.popular' | translate }}</h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <p>{{ 'rewards.discounts' | translate }}</p>
      <app-retailer-tiles />
    </ion-content>
  `,
})
export class PopularRetailersComponent extends ModalScreen<void> {
  readonly backEvent = output();

  constructor() {
    super();
    addIcons({ chevronBack });
  }

  protected async back(): Promise<void> {
    this.backEvent.emit();
    await this.close();
  }
}
