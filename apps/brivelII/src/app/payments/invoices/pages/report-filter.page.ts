import { Component, computed, input, linkedSignal, signal } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { Product, ProductTypeRecord } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import type { ReportChoice } from '../invoices.screens';

/** Filters a report by products or by types of products. Each change is applied at once. */
@Component({
  selector: 'app-report-filter',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <ion-segment [value]="list()" (ionChange)="list.set($any($event.detail.value))">
        <ion-segment-button value="products">{{ 'paymentCentre.products' | translate }}</ion-segment-button>
        <ion-segment-button value="types">{{ 'paymentCentre.kind' | translate }}</ion-segment-button>
      </ion-segment>
      <ion-list>
        <ion-item button [detail]="false" [attr.aria-pressed]="!chosenIds().length" (click)="clear()">
          <ion-label>{{ 'paymentCentre.allInvoices' | translate }}</ion-label>
          @if (!chosenIds().length) {
            <ion-icon slot="end" name="checkmark" aria-hidden="true" />
          }
        </ion-item>
        @for (entry of entries(); track entry.id) {
          @let isChosen = chosenIds().includes(entry.id);
          <ion-item button [detail]="false" [attr.aria-pressed]="isChosen" (click)="toggle(entry.id)">
            <ion-label>{{ entry.name | translate }}</ion-label>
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
  readonly types = input.required<ProductTypeRecord[]>();
  readonly products = input.required<Product[]>();
  readonly chosen = input.required<ReportChoice>();
  readonly choose = input.required<(choice: ReportChoice) => void>();

  protected readonly list = signal<keyof ReportChoice>('types');
  private readonly choice = linkedSignal(() => this.chosen());
  protected readonly chosenIds = computed(() => this.choice()[this.list()]);
  protected readonly entries = computed(() =>
    this.list() === 'types'
      ? this.types().map(({ stripeProductTypeId: id, key }) => ({ id, name: `paymentCentre.kinds.${key}` }))
      : this.products().map(({ stripeProductId: id, title: name }) => ({ id, name })),
  );

  protected clear(): void {
    this.set({ types: [], products: [] });
  }

  /** Selects an entry. Products and types can't be combined, so the selection in the other list is reset. */
  protected toggle(id: number): void {
    const before = this.chosenIds();
    const ids = before.includes(id) ? before.filter((one) => one !== id) : [...before, id];
    this.set({ types: [], products: [], [this.list()]: ids });
  }

  private set(choice: ReportChoice): void {
    this.choice.set(choice);
    this.choose()(choice);
  }
}
