/*
 * Shows two lists, of product types and of products, in which the user marks what a report should
 * contain. The current choice lives in one signal, from which the open list takes its checkmarks.
 * Taps build a new choice and pass it to updateChoice, which stores it and hands it to the
 * opener's callback. The page therefore closes without a result.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { Product, ProductTypeRecord } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import type { ReportChoice } from '../invoices.screens';

/** Lets the user filter a report by products or by types of products. Each change is applied at once. */
@Component({
  selector: 'app-report-filter',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <ion-segment [value]="openList()" (ionChange)="openList.set($any($event.detail.value))">
        <ion-segment-button value="products">{{ 'paymentCentre.products' | translate }}</ion-segment-button>
        <ion-segment-button value="types">{{ 'paymentCentre.kind' | translate }}</ion-segment-button>
      </ion-segment>
      <ion-list>
        <ion-item button [detail]="false" [attr.aria-pressed]="!selectedIds().length" (click)="clearFilter()">
          <ion-label>{{ 'paymentCentre.allInvoices' | translate }}</ion-label>
          @if (!selectedIds().length) {
            <ion-icon slot="end" name="checkmark" aria-hidden="true" />
          }
        </ion-item>
        @for (entry of entries(); track entry.id) {
          @let isChosen = selectedIds().includes(entry.id);
          <ion-item button [detail]="false" [attr.aria-pressed]="isChosen" (click)="toggleEntry(entry.id)">
            <ion-label>{{ entry.name }}</ion-label>
            @if (isChosen) {
              <ion-icon slot="end" name="checkmark" aria-hidden="true" />
            }
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class ReportFilterPage extends ModalScreen<void> {
  private readonly language = inject(LanguageService);

  readonly types = input.required<ProductTypeRecord[]>();
  readonly products = input.required<Product[]>();
  readonly initialChoice = input.required<ReportChoice>();
  /**
   * The input holds a function, so a call needs two pairs of brackets: the first reads the input,
   * the second runs the function.
   */
  readonly applyChoice = input.required<(choice: ReportChoice) => void>();

  protected readonly openList = signal<keyof ReportChoice>('types');
  /**
   * Starts with the opener's choice and can be changed here. If the opener sets another
   * initialChoice, that replaces the local changes.
   */
  private readonly currentChoice = linkedSignal(() => this.initialChoice());
  /**
   * The values of the segment buttons are also the keys of ReportChoice, so the open list directly
   * picks its own ids.
   */
  protected readonly selectedIds = computed(() => this.currentChoice()[this.openList()]);
  protected readonly entries = computed(() => {
    if (this.openList() === 'products') {
      return this.products().map(({ stripeProductId, title }) => ({ id: stripeProductId, name: title }));
    }
    return this.types().map(({ stripeProductTypeId, key }) => ({
      id: stripeProductTypeId,
      name: this.language.text(`paymentCentre.kinds.${key}`),
    }));
  });

  protected clearFilter(): void {
    this.updateChoice({ types: [], products: [] });
  }

  /**
   * Selects or deselects an entry. A report can't be filtered by products and types at once, so this resets the other
   * list.
   */
  protected toggleEntry(id: number): void {
    const previousIds = this.selectedIds();
    const isSelected = previousIds.includes(id);
    // Builds a new array, so the opener's array isn't changed. With 3 and 5 selected, tapping 5
    // leaves 3, and tapping 8 gives 3, 5 and 8.
    const ids = isSelected ? previousIds.filter((otherId) => otherId !== id) : [...previousIds, id];
    // The computed key has to come last to replace one of the empty lists. With types open and
    // only id 3 selected, the result has 3 under types and nothing under products.
    this.updateChoice({ types: [], products: [], [this.openList()]: ids });
  }

  private updateChoice(choice: ReportChoice): void {
    this.currentChoice.set(choice);
    this.applyChoice()(choice);
  }
}
