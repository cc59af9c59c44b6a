/*
 * Shows the club's products of a single type as cards to sell, with a button for creating another
 * product. The products of the whole season are loaded once for the club and then filtered by
 * productTypeId. The component for the cards is loaded separately, and the template waits for both
 * before it shows them. After the editor has been opened from here, the products are loaded again.
 */
import { NgComponentOutlet } from '@angular/common';
import { Component, computed, inject, input, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { lazySignal } from '@app/shared/data/lazy-signal';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { LinkedModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import type { Loadable } from '@common/loadable';
import { ProductType } from '@common/product-type';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { productCards, productEditor } from '../../products/products.screens';
import { QuickLinksService } from '../data/quick-links.service';

/** Lets a manager sell merchandise to members, or ask them for donations. */
@Component({
  selector: 'app-sell-merchandise',
  imports: [ionic, ModalHeadComponent, LoadingStateComponent, NgComponentOutlet, TranslatePipe],
  template: `
    <app-modal-head
      [title]="'quickLinks.sell.' + productInput() | translate"
      [showBackButton]="noBack() ? false : undefined"
    />
    <ion-content>
      <section>
        <app-loading-state
          [value]="products()"
          [emptyTitle]="'quickLinks.sell.none.' + productInput()"
          (retry)="seasonProducts.reload()"
        />
        @if (products() && productCardsComponent()) {
          <ng-container *ngComponentOutlet="productCardsComponent()!; inputs: productCardsInputs()" />
        }
      </section>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" fill="outline" (click)="createProduct()">{{
          'chooseProduct.create' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class SellMerchandiseComponent extends LinkedModalScreen {
  private readonly rights = inject(RightsService).rights;
  private readonly clubProducts = inject(ClubProductsService);
  private readonly links = inject(QuickLinksService);
  private readonly modals = inject(ModalService);

  readonly productTypeId = input.required<ProductType>();
  /** Whether this is the first page of the modal, so that it needs no back button. */
  readonly noBack = input<boolean>();

  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /**
   * This word completes the translation keys for the title and the empty state, and also tells the
   * editor what to create. Types other than donations count as merchandise.
   */
  protected readonly productInput = computed(() =>
    this.productTypeId() === ProductType.Donation ? 'donation' : 'merchandise',
  );
  protected readonly seasonProducts = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    // Nothing is loaded while there is no club. Besides a change of club, the retry button and
    // createProduct start this loader again.
    loader: () => this.clubProducts.getCurrentClubSeasonProducts(),
  });
  protected readonly products = computed<Loadable<Product[]>>(() => {
    // The check comes first because reading the value of a failed resource can throw an error.
    const seasonProducts = this.seasonProducts.hasValue() ? this.seasonProducts.value() : undefined;
    // Keeps a missing list apart from an empty one. An empty array means that the products are
    // there, but none has this type.
    if (!seasonProducts) return seasonProducts;
    // For example, with two donations and one piece of merchandise in the season, the page for
    // donations shows two cards.
    return seasonProducts.filter(({ stripeProductTypeId }) => stripeProductTypeId === this.productTypeId());
  });
  /**
   * Has no component until the code for the cards has arrived, which is why the template checks it
   * before using the outlet.
   */
  protected readonly productCardsComponent = lazySignal(productCards);
  /**
   * The outlet assigns these by name, so the keys must match the inputs of the cards component. A
   * change of club or products creates a new object and updates the cards.
   */
  protected readonly productCardsInputs = computed(() => ({
    toSell: true,
    currentClub: this.club(),
    gotProductsToShow: this.products() || [],
  }));

  protected async createProduct(): Promise<void> {
    // The button is there for everyone who sees this page, so the right is checked on the tap.
    // Without it, the user gets an explanation and the editor stays closed.
    if (!this.rights().canManagePayments) {
      await this.links.noAccess('manager-create');
      return;
    }
    await this.modals.open(productEditor, { productInput: this.productInput() }, sidePanel);
    // Runs whatever the editor returned, so a new product appears without reopening the page.
    this.seasonProducts.reload();
  }
}
