import { Component } from '@angular/core';
import { NotificationsPage } from '../pages/notifications.page';

/** What the bell of a wide window opens. */
@Component({
  selector: 'app-notifications-popover',
  imports: [NotificationsPage],
  template: `<app-notifications class="ion-page" [inPop]="true" />`,
  styles: `
    :host {
      position: relative;
      display: block;
      block-size: min(640px, 80vh);
    }
  `,
})
export class NotificationsPopoverComponent {}
