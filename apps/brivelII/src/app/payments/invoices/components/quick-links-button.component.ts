import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { cashOutline } from 'ionicons/icons';
import { QuickLinksService } from '../data/quick-links.service';

/** On the first page of who manages a team: the short ways to its money. */
@Component({
  selector: 'app-quick-links-button',
  imports: [IonIcon, IonItem, IonLabel, IonList, TranslatePipe],
  template: `
    @if (isShown()) {
      <ion-list>
        <ion-item button id="quickLinksBut" (click)="links.open()">
          <ion-icon slot="start" name="cash-outline" />
          <ion-label>
            <h3>{{ 'quickLinks.title' | translate }}</h3>
            <p>{{ 'quickLinks.explained' | translate }}</p>
          </ion-label>
        </ion-item>
      </ion-list>
    }
  `,
})
export class QuickLinksButtonComponent {
  protected readonly links = inject(QuickLinksService);
  protected readonly isShown = toSignal(this.links.buttonPermission);

  constructor() {
    addIcons({ cashOutline });
  }
}
