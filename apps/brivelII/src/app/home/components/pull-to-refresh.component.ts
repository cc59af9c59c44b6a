import { Component, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { RefresherCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';

/** Lets people refresh home by pulling it down. A component of its own, so that home can appear before it has loaded. */
@Component({
  selector: 'app-pull-to-refresh',
  imports: [ionic, TranslatePipe],
  template: `
    <!-- Ionic demands the slot on this element, too. -->
    <ion-refresher slot="fixed" (ionRefresh)="pulled.emit($event)">
      <ion-refresher-content
        [pullingText]="'home.sync.pull' | translate"
        [refreshingText]="'home.sync.running' | translate"
      />
    </ion-refresher>
  `,
  // The refresher has to lie behind the whole page, and not within this element.
  styles: ':host { display: contents; }',
})
export class PullToRefreshComponent {
  readonly pulled = output<RefresherCustomEvent>();
}
