import { Component, inject } from '@angular/core';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** A button that closes the pane of tools on screens where the pane covers the table. */
@Component({
  selector: 'app-close-pane',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-buttons>
      <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="pane.isOpen.set(false)">
        <ion-icon slot="icon-only" name="close" />
      </ion-button>
    </ion-buttons>
  `,
  host: { class: 'back', slot: 'end' },
})
export class ClosePaneComponent {
  protected readonly pane = inject(RightPaneService);
}
