import { Component, inject, viewChild } from '@angular/core';
import { ManageService } from '@app/manage-club/data/manage.service';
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

  canDeactivate(): Promise<boolean> {
    return this.composer().canDeactivate();
  }
}
