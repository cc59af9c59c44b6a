/*
 * Offers two rows that each lead to a person who can help, one to the administrators' contacts
 * page and the other to the support chat. Both handlers take the same path: they first clear away
 * the overlays above the page, and only then navigate or open the chat, so that the destination
 * isn't covered.
 */
import { Component, inject, input } from '@angular/core';
import { OpenChatService } from '@app/home/data/open-chat.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { CurrentUser } from '@common/wire/session';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';

/** Lets a member contact the club's administrators or Brivel's support. */
@Component({
  selector: 'app-contact-admins',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      @if (forAdmins()) {
        <ion-item button [detail]="false" (click)="openAdministrators()">
          <ion-icon slot="start" name="people-outline" />
          <ion-label>{{ 'fundraising.ask.admins' | translate }}</ion-label>
        </ion-item>
      }
      <ion-item button [detail]="false" (click)="openSupportChat()">
        <ion-icon slot="start" name="chatbubbles-outline" />
        <ion-label>{{ 'fundraising.ask.support' | translate }}</ion-label>
      </ion-item>
    </ion-list>
  `,
})
export class ContactAdminsComponent {
  private readonly chatOpener = inject(OpenChatService);
  private readonly modalController = inject(ModalController);
  private readonly navigation = inject(NavController);
  private readonly popovers = inject(PopoverController);

  readonly currentUser = input<CurrentUser>();
  /**
   * Off by default, so the administrators' row appears only where the parent asks for it. The
   * support row doesn't depend on this.
   */
  readonly forAdmins = input(false);

  protected async openAdministrators(): Promise<void> {
    await this.closePopoverAndModal();
    await this.navigation.navigateForward('/app/contacts/contactAdmins');
  }

  protected async openSupportChat(): Promise<void> {
    await this.closePopoverAndModal();
    await this.chatOpener.openSupportChat();
  }

  /** Closes this popover, and the modal from which it was opened. */
  private async closePopoverAndModal(): Promise<void> {
    // The popover goes first, because it lies on top of the modal.
    await this.popovers.dismiss();
    // Without an open modal, `getTop` gives undefined and the next line does nothing, so this also
    // works from a plain page.
    const modal = await this.modalController.getTop();
    await modal?.dismiss();
  }
}
