/*
 * Shows a list item that opens the quick links through QuickLinksService, which also decides by
 * its buttonPermission stream whether the item is rendered.
 */
import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { QuickLinksService } from '../data/quick-links.service';

/** A button on the home page that shows team managers shortcuts to their team's payments. */
@Component({
  selector: 'app-quick-links-button',
  imports: [ionic, TranslatePipe],
  template: `
    @if (isShown()) {
      <ion-list>
        <ion-item button id="quickLinksBut" (click)="links.openQuickLinks()">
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
  /**
   * Holds undefined until buttonPermission emits its first value, so the template renders nothing
   * until then. It reads `links`, so it has to be declared after that field.
   */
  protected readonly isShown = toSignal(this.links.buttonPermission);
}
