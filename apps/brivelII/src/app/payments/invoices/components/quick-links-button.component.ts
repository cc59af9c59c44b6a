import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonIcon } from '@ionic/angular/ion-icon';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { cashOutline } from 'ionicons/icons';
import { QuickLinksService } from '../data/quick-links.service';

/** On the first page of who manages a team: the short ways to its money. */
@Component({
  selector: 'app-quick-links-button',
  imports: [IonFabButton, IonIcon, TranslatePipe],
  template: `
    @if (isShown()) {
      <ion-fab-button
        id="quickLinksBut"
        [attr.aria-label]="'quickLinks.title' | translate"
        (click)="links.open()"
      >
        <ion-icon name="cash-outline" />
      </ion-fab-button>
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
