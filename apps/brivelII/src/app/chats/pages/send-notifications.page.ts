import { Component, inject, viewChild } from '@angular/core';
import { ManageService } from '@app/home/data/manage.service';
import { ignoreUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { PushNotificationsComponent } from './push-notifications.page';

/**
 * The page for messages to many people in the club's administration. It has no inputs of its own, so that a link can't
 * fill in the message.
 */
@Component({
  selector: 'app-send-notifications',
  imports: [PushNotificationsComponent],
  template: `<app-push-notifications class="ion-page" />`,
})
export class SendNotificationsPage {
  private readonly composer = viewChild.required(PushNotificationsComponent);

  constructor() {
    inject(ManageService).setChildOpen('notifications');
  }

  async canDeactivate(): Promise<boolean> {
    const composer = this.composer();
    const canLeave = await composer.canDeactivate();
    if (canLeave) {
      ignoreUnsavedChanges(composer);
    }
    return canLeave;
  }
}
