/*
 * Splits the club's products into those that can be paid monthly and those that can't, and saves
 * which of the first group are. The split follows from the loaded products and from the limit and
 * account that the page gets as inputs, so both lists change with them. The ticked ids start from
 * the products already marked for monthly payment, and the checkboxes then change them. Saving
 * passes the available products with their new state to the set-up service, and the modal closes
 * with `true` only if that succeeds.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, linkedSignal, resource } from '@angular/core';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { PaymentStringPipe } from '@app/shared/pipes/payment-string.pipe';
import { Task } from '@app/shared/task';
import { type AutoPayAccount, canPayProductMonthly } from '@common/auto-pay';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { type AutoPaySettings, AutoPaySetUpService } from '../data/auto-pay-set-up.service';

/** The last step to set up monthly payments: the products that are paid monthly. */
@Component({
  selector: 'app-autopay-products',
  imports: [
    ionic,
    ModalHeadComponent,
    LoadingStateComponent,
    MoneyPipe,
    NgTemplateOutlet,
    PaymentStringPipe,
    TranslatePipe,
  ],
  template: `
    <app-modal-head [title]="'autoPay.setUp.title' | translate" />
    <ion-content>
      <p>{{ 'autoPay.setUp.productsText' | translate }}</p>
      @if (!products.value()) {
        <app-loading-state [value]="products" (retry)="products.reload()" />
      } @else {
        <h2 class="head">{{ 'autoPay.setUp.products' | translate }}</h2>
        @if (availableProducts().length) {
          <ion-list>
            @for (product of availableProducts(); track product.stripeProductId) {
              <ion-item>
                <ion-checkbox
                  justify="space-between"
                  [checked]="selectedProductIds().has(product.stripeProductId)"
                  (ionChange)="setProductSelected(product.stripeProductId, $event.detail.checked)"
                >
                  <ng-container [ngTemplateOutlet]="name" [ngTemplateOutletContext]="{ product }" />
                </ion-checkbox>
              </ion-item>
            }
          </ion-list>
        } @else {
          <p class="card">{{ 'autoPay.setUp.noProducts' | translate }}</p>
        }
        @if (unavailableProducts().length) {
          <section>
            <h2 class="head">{{ 'autoPay.setUp.unavailable' | translate }}</h2>
            <p>{{ 'autoPay.setUp.unavailableText' | translate }}</p>
            <ion-list>
              @for (product of unavailableProducts(); track product.stripeProductId) {
                <ion-item disabled>
                  <ion-checkbox disabled justify="space-between">
                    <ng-container [ngTemplateOutlet]="name" [ngTemplateOutletContext]="{ product }" />
                  </ion-checkbox>
                </ion-item>
              }
            </ion-list>
          </section>
        }
      }
    </ion-content>
    <ng-template #name let-product="product">
      <ion-label>
        {{ product.title }}
        <p>
          {{
            'productEditor.kinds.' + (productTypeKeys().get(product.stripeProductTypeId) ?? 'other')
              | translate
          }}
          · {{ product.cost | money: currentClub().currency : true
          }}{{ product | paymentString: currentClub().currency }}
        </p>
      </ion-label>
    </ng-template>
    <ion-footer>
      <ion-toolbar>
        <ion-button
          expand="block"
          [disabled]="!atLeastOneSelected() || productsNeedSaving.running()"
          (click)="productsNeedSaving.run()"
          >{{
            (productsNeedSaving.running() ? 'autoPay.saving' : 'autoPay.setUp.save') | translate
          }}</ion-button
        >
      </ion-toolbar>
    </ion-footer>
  `,
})
export class AutoPayProductsComponent extends ModalScreen<boolean> {
  private readonly clubProducts = inject(ClubProductsService);
  private readonly autoPaySettings = inject(AutoPaySetUpService);

  readonly currentClub = input.required<ClubRecord>();
  readonly settings = input.required<AutoPaySettings>();
  readonly selectedPaymentAccount = input.required<AutoPayAccount>();

  /**
   * The loader reads no params, so it runs once for the page. After that, only `reload()` in the
   * template fetches the products again.
   */
  protected readonly products = resource({ loader: () => this.clubProducts.getCurrentClubSeasonProducts() });
  private readonly productTypes = resource({ loader: () => this.clubProducts.getProductTypes(true) });
  /**
   * Maps the id of a product type to the key that is used in its translation. The map is empty
   * until the types have loaded, and the template then shows the kind `other`.
   */
  protected readonly productTypeKeys = computed(() => {
    const productTypes = this.productTypes.value() || [];
    return new Map(productTypes.map((type) => [type.stripeProductTypeId, type.key] as const));
  });
  protected readonly availableProducts = computed(() => this.filterProducts(true));
  protected readonly unavailableProducts = computed(() => this.filterProducts(false));
  /**
   * Starts with the available products that have `autoPay` set: if product 4 has it and product 7
   * doesn't, the set is {4}. It is computed again whenever the available products change, for
   * example after a reload, and that drops the user's own ticks.
   */
  protected readonly selectedProductIds = linkedSignal<ReadonlySet<number>>(() => {
    const monthlyProducts = this.availableProducts().filter(({ autoPay }) => autoPay);
    return new Set(monthlyProducts.map(({ stripeProductId }) => stripeProductId));
  });
  /**
   * Keeps the save button disabled while nothing is ticked, so this page can't be used to turn off
   * monthly payment for all products.
   */
  protected readonly atLeastOneSelected = computed(() => this.selectedProductIds().size > 0);

  protected readonly productsNeedSaving = new Task(async () => {
    // Deselected products are passed too, with `autoPay` false, so that the service learns about
    // both states. Unavailable products aren't in the list at all, even if their `autoPay` is
    // still set.
    const products = this.availableProducts().map((product) => ({
      product,
      autoPay: this.selectedProductIds().has(product.stripeProductId),
    }));
    const isSaved = await this.autoPaySettings.saveSettings(
      this.settings(),
      this.selectedPaymentAccount(),
      products,
    );
    // If the settings aren't saved, the page stays open with the same ticks, and the user can
    // press the button again.
    if (isSaved) {
      await this.close(true);
    }
  });

  protected setProductSelected(productId: number, isSelected: boolean): void {
    // A signal compares sets by reference, so a change to the existing set would go unnoticed. The
    // copy makes the checkboxes and `atLeastOneSelected` update.
    const productIds = new Set(this.selectedProductIds());
    if (isSelected) {
      productIds.add(productId);
    } else {
      productIds.delete(productId);
    }
    this.selectedProductIds.set(productIds);
  }

  /** Returns the products that can be paid monthly, or all others. */
  private filterProducts(isAvailable: boolean): Product[] {
    // The signals read in this method become dependencies of `availableProducts` and
    // `unavailableProducts`, which call it. A new limit, account or product list therefore updates
    // both.
    const { autoPayLimit } = this.settings();
    // Both lists are empty until the products have loaded.
    const products = this.products.value() || [];
    // A timestamp of -1 marks a product that isn't deleted. Deleted products are removed before
    // the split, so they appear in neither list.
    const currentProducts = products.filter(({ deletedTimestamp }) => deletedTimestamp === -1);
    return currentProducts.filter((product) => {
      const canPayMonthly = canPayProductMonthly(product, this.selectedPaymentAccount(), autoPayLimit);
      // Comparing with the flag makes the two calls exact opposites: a product for which the check
      // gives false is left out for `true` and kept for `false`. So each current product is in
      // exactly one list.
      return canPayMonthly === isAvailable;
    });
  }
}
