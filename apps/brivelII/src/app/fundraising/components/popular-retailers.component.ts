import { Component, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { RetailerTilesComponent } from './retailer-tiles.component';

/** All shops that the rewards name, as a modal or in a pane beside others. */
@Component({
  selector: 'app-popular-retailers',
  imports: [ionic, RetailerTilesComponent, TranslatePipe],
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
  }

  protected async back(): Promise<void> {
    this.backEvent.emit();
    await this.close();
  }
}
