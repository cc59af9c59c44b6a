import { Component, inject, viewChild } from '@angular/core';
import { ManageService } from '@app/manage-club/data/manage.service';
import { ignoreUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { PushNotificationsComponent } from './push-notifications.page';

/** The composer as a tool of the club's administration. What stands in an address never fills it in. */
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
    const leaves = await composer.canDeactivate();
    if (leaves) {
      ignoreUnsavedChanges(composer);
    }
    return leaves;
  }
}
