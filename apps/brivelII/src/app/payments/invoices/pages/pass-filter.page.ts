/*
 * Keeps a working copy of the chosen pass ids and hands it back when the user confirms. The ids
 * start from the filter passed in, and both the checkbox for all passes and the one on each pass
 * write to the same signal. The state of the top checkbox is derived from that signal, so ticking
 * single passes also updates it. Nothing reaches the opener of the modal until filter() closes it
 * with the ids as an array.
 */
import { Component, computed, input, linkedSignal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { getProductPictureUrl } from '../../products/data/product-picture';

/** Lets the user choose which passes a list shows. */
@Component({
  selector: 'app-pass-filter-modal',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'teamPayments.passPage.select' | translate" />
    <div class="page">
      <p>{{ 'teamPayments.passPage.which' | translate }}</p>
      <ion-list>
        <ion-item>
          <ion-checkbox
            justify="space-between"
            [checked]="hasSelectedAll()"
            [indeterminate]="!hasSelectedAll() && selected().size > 0"
            (ionChange)="setAllSelected($event.detail.checked)"
            >{{ 'teamPayments.passPage.toggleAll' | translate }}</ion-checkbox
          >
        </ion-item>
        @for (pass of passProducts(); track pass.stripeProductId) {
          <ion-item>
            @if (picture(pass.clubMedias); as address) {
              <img slot="start" alt="" [src]="address" />
            } @else {
              <ion-icon slot="start" name="ticket-outline" aria-hidden="true" />
            }
            <ion-checkbox
              justify="space-between"
              [checked]="selected().has(pass.stripeProductId)"
              (ionChange)="setPassSelected(pass, $event.detail.checked)"
            >
              {{ pass.title }}
              <p class="soft">
                {{
                  'teamPayments.passPage.concessions'
                    | translate: { count: pass.concessionaryProducts.length }
                }}
              </p>
            </ion-checkbox>
          </ion-item>
        }
      </ion-list>
      <ion-button expand="block" (click)="filter()">{{
        'teamPayments.passPage.filter' | translate
      }}</ion-button>
    </div>
  `,
  styles: `
    .page {
      display: grid;
      gap: var(--space-4);
      max-block-size: 80vh;
      overflow: auto;
      padding: var(--space-4) var(--space-4) calc(var(--ion-safe-area-bottom, 0px) + var(--space-4));
    }
    img {
      inline-size: 48px;
      block-size: 48px;
      border-radius: var(--radius-control);
      object-fit: cover;
    }
  `,
})
export class PassFilterModalComponent extends ModalScreen<{ selected: number[] }> {
  readonly passProducts = input.required<Product[]>();
  readonly passProductFilterIds = input.required<number[]>();

  /**
   * A new Set is built from the input, so ticking passes leaves the caller's array unchanged. If
   * the input gets a new value, the selection starts again from it and earlier ticks are lost.
   */
  protected readonly selected = linkedSignal<ReadonlySet<number>>(() => new Set(this.passProductFilterIds()));
  /**
   * With passes 1 and 2 listed, a selection of 1 gives false and the top checkbox shows the
   * indeterminate state; 1 and 2 give true. An empty list of passes also gives true.
   */
  protected readonly hasSelectedAll = computed(() =>
    this.passProducts().every(({ stripeProductId }) => this.selected().has(stripeProductId)),
  );
  protected readonly picture = getProductPictureUrl;

  protected setAllSelected(isSelected: boolean): void {
    // The checkbox also reports a change when the app ticks it because all passes were selected one by one.
    if (isSelected === this.hasSelectedAll()) return;

    // The new set replaces the old one, so ids that were in the filter but are not among the
    // listed passes are dropped: a filter of 1 and 9 with passes 1 and 2 becomes 1 and 2.
    const passIds = this.passProducts().map(({ stripeProductId }) => stripeProductId);
    this.selected.set(new Set(isSelected ? passIds : []));
  }

  protected setPassSelected({ stripeProductId }: Product, isSelected: boolean): void {
    // Works on a copy because a signal compares by reference: changing the current Set and setting
    // it again would not update the checkboxes.
    const selectedIds = new Set(this.selected());
    if (isSelected) {
      selectedIds.add(stripeProductId);
    } else {
      selectedIds.delete(stripeProductId);
    }
    this.selected.set(selectedIds);
  }

  protected async filter(): Promise<void> {
    // An empty array is a valid result here and means that no pass is ticked.
    await this.close({ selected: [...this.selected()] });
  }
}
