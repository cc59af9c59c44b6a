import { Component } from '@angular/core';
import { NotificationsPage } from '../pages/notifications.page';

/** The list of notifications in a popover, which the bell opens on wide screens. */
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
