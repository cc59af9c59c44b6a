import { Component, inject, input, linkedSignal } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonCheckbox } from '@ionic/angular/ion-checkbox';
import { IonItem } from '@ionic/angular/ion-item';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import type { RoleFilter } from '../data/recipients';

/** Which roles somebody has to have to be listed. */
@Component({
  selector: 'app-recipient-filter-popover',
  imports: [IonButton, IonCheckbox, IonItem, TranslatePipe],
  template: `
    @for (filter of filters(); track filter.name) {
      <ion-item lines="none">
        <ion-checkbox [checked]="filter.checked" (ionChange)="checkIt($index)">
          {{ 'recipients.roles.' + filter.name | translate }}
        </ion-checkbox>
      </ion-item>
    }
    <ion-button expand="block" size="small" (click)="apply()">
      {{ 'recipients.apply' | translate }}
    </ion-button>
  `,
  styles: `
    ion-button {
      margin: var(--space-2) var(--space-4) var(--space-3);
    }
  `,
})
export class RecipientFilterPopoverComponent {
  private readonly popovers = inject(PopoverController);

  readonly currentFilters = input.required<readonly RoleFilter[]>();

  protected readonly filters = linkedSignal(() => this.currentFilters());

  protected checkIt(index: number): void {
    this.filters.update((filters) =>
      filters.map((filter, at) => (at === index ? { ...filter, checked: !filter.checked } : filter)),
    );
  }

  protected apply(): void {
    const currentFilters = this.filters();
    const filterLength = currentFilters.filter(({ checked }) => checked).length;
    void this.popovers.dismiss({ currentFilters, filterLength });
  }
}
