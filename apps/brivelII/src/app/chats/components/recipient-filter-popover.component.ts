import { Component, input, linkedSignal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { PAYMENT_FILTERS, type RecipientFilter } from '../data/recipients';

/**
 * Filters members by their roles. Treasurers can also filter them by the state of their payments. Closes with the new
 * filters.
 */
@Component({
  selector: 'app-recipient-filter-popover',
  imports: [ionic, TranslatePipe],
  template: `
    @for (filter of filters(); track filter.name) {
      @if (filter.name === firstPaymentFilter) {
        <h3 class="soft">{{ 'recipients.payments' | translate }}</h3>
      }
      <ion-item lines="none">
        <ion-checkbox [checked]="filter.checked" (ionChange)="checkIt($index)">
          {{ 'recipients.roles.' + filter.name | translate }}
        </ion-checkbox>
      </ion-item>
    }
    <ion-button expand="block" size="small" (click)="close(filters())">
      {{ 'recipients.apply' | translate }}
    </ion-button>
  `,
  styles: `
    h3 {
      margin: var(--space-2) var(--space-4) 0;
      font: var(--text-note);
    }
    ion-button {
      margin: var(--space-2) var(--space-4) var(--space-3);
    }
  `,
})
export class RecipientFilterPopoverComponent extends ModalScreen<readonly RecipientFilter[]> {
  readonly currentFilters = input.required<readonly RecipientFilter[]>();

  protected readonly firstPaymentFilter = PAYMENT_FILTERS[0];
  protected readonly filters = linkedSignal(() => this.currentFilters());

  /** Selects a filter, or removes it. */
  protected checkIt(clickedIndex: number): void {
    this.filters.update((filters) =>
      filters.map((filter, index) =>
        index === clickedIndex ? { ...filter, checked: !filter.checked } : filter,
      ),
    );
  }
}
