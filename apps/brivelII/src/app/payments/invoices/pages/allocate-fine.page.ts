/*
 * Shows two rows in a modal and sends the manager on to the next page of the same navigation
 * stack. The event row leaves the choice of page to the quick links service, while the general row
 * loads the member chooser itself and pushes it. Neither path closes the modal or creates a fine
 * here.
 */
import { Component, inject } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { QuickLinksService } from '../data/quick-links.service';

/** Lets a manager fine members, either for something at an event or for another reason. */
@Component({
  selector: 'app-allocate-fine',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'quickLinks.allocateFine.title' | translate" />
    <ion-content>
      <ion-list>
        <ion-item button (click)="fineAtEvent()">
          <ion-icon slot="start" name="football-outline" aria-hidden="true" />
          <ion-label>
            <h3>{{ 'quickLinks.allocateFine.matchDay' | translate }}</h3>
            <p>{{ 'quickLinks.allocateFine.matchDayText' | translate }}</p>
          </ion-label>
        </ion-item>
        <ion-item button (click)="fineMembers()">
          <ion-icon slot="start" name="person-outline" aria-hidden="true" />
          <ion-label>
            <h3>{{ 'quickLinks.allocateFine.general' | translate }}</h3>
            <p>{{ 'quickLinks.allocateFine.generalText' | translate }}</p>
          </ion-label>
        </ion-item>
      </ion-list>
    </ion-content>
  `,
})
export class AllocateFineComponent extends ModalScreen<void> {
  private readonly links = inject(QuickLinksService);
  /**
   * Injected without a fallback, so this page can only be created inside an `ion-nav`.
   */
  private readonly stack = inject(IonNav);

  protected fineAtEvent(): Promise<void> {
    // The service gets this page's own stack, as it can't inject the `IonNav` that surrounds the
    // modal's content by itself.
    return this.links.chooseEvent(this.stack, 'fine');
  }

  protected async fineMembers(): Promise<void> {
    const inputs = { productTypeId: ProductType.Fine, callBack: undefined };
    // Imported on the first tap, which keeps the chat screens out of this page's static imports.
    // If loading fails, the promise rejects before the push and the manager stays on this page.
    const { chooseProductMembers } = await import('@app/chats/chats.screens');
    await this.stack.push(await chooseProductMembers(), inputs);
  }
}
