import { Component, inject, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';

/** A menu with the tabs that don't fit in a narrow window. */
@Component({
  selector: 'app-more-tabs-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list lines="full">
      @for (entry of entries(); track entry.name) {
        <ion-item button [detail]="false" (click)="selectTab(entry.name)">
          <ion-label>{{ entry.label | translate }}</ion-label>
          @if (entry.count) {
            <ion-badge slot="end">{{ entry.count }}</ion-badge>
          }
        </ion-item>
      }
    </ion-list>
  `,
})
export class MoreTabsMenuComponent {
  private readonly popovers = inject(PopoverController);

  readonly entries = input.required<{ name: string; label: string; count?: number }[]>();

  protected async selectTab(name: string): Promise<void> {
    await this.popovers.dismiss(name, 'done');
  }
}
