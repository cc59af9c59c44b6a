import { Component } from '@angular/core';
import { PushNotificationsComponent } from './push-notifications.page';

/** The composer as a tool of the club's administration. What stands in an address never fills it in. */
@Component({
  selector: 'app-send-notifications',
  imports: [PushNotificationsComponent],
  template: `<app-push-notifications class="ion-page" />`,
})
export class SendNotificationsPage {}
