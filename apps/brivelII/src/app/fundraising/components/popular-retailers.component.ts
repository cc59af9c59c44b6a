/*
 * Frames the full grid of shops with a title and a way back. In a modal, the head component gets
 * no instruction about its back button. In a pane, the button is forced on, and its click is
 * passed to the parent.
 */
import { Component, output } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { RetailerTilesComponent } from './retailer-tiles.component';

/** Lists the shops that take part in the rewards, in a modal or in a pane. */
@Component({
  selector: 'app-popular-retailers',
  imports: [ionic, ModalHeadComponent, RetailerTilesComponent, TranslatePipe],
  template: `
    <app-modal-head
      [title]="'rewards.popular' | translate"
      [showBackButton]="isInModal ? undefined : true"
      (backClicked)="backEvent.emit()"
    />
    <ion-content>
      <p>{{ 'rewards.discounts' | translate }}</p>
      <app-retailer-tiles />
    </ion-content>
  `,
})
export class PopularRetailersComponent extends ModalScreen<void> {
  /**
   * The parent of a pane must listen to this, because nothing here closes the pane.
   */
  readonly backEvent = output();
}
