import type { ModalLoader } from '@app/shared/modal.service';
import type { EventFixture } from '@common/wire/events';
import type { ClubSeason, ConcessionType, Product, ProductGroup } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';

// The modals and components that other areas can open.

/** The type of a new product. Without it, the user chooses the type. */
export type ProductInput =
  'membership' | 'matchFee' | 'ticket' | 'merchandise' | 'donation' | 'pass' | 'fine';

/** Edits the product with the given id, or creates one, for example for an event. Closes with the saved product. */
export const productEditor: ModalLoader<
  { productInput?: ProductInput | string; event?: Partial<EventFixture>; fromFixture?: boolean },
  Product
> = () => import('./pages/product-base.page').then((m) => m.ProductBaseComponent);

/** Creates or edits a season. Open it with `SeasonSettingsService`. */
export const seasonEditor: ModalLoader<{ clubSeason?: ClubSeason }, ClubSeason> = () =>
  import('./pages/create-edit-season.page').then((m) => m.CreateEditSeasonModalComponent);

/**
 * Sets for which season members are asked whether they will stay. Open it with `SeasonSettingsService.editSeasonOptIn`.
 * Closes with true when saved.
 */
export const seasonOptIn: ModalLoader<
  { currentClub: ClubRecord; clubSeason: ClubSeason; seasons: ClubSeason[] },
  boolean
> = () => import('./pages/season-opt-in-settings.page').then((m) => m.SeasonOptInSettingsComponent);

/** Chooses the reason for a lower price. Closes with its name. */
export const chooseConcession: ModalLoader<
  { allConcessions: ConcessionType[]; productType: string },
  string
> = () => import('./pages/choose-concession.page').then((m) => m.ChooseConcessionPage);

/** An item in the basket: the id of the selected price, the quantity, and the amount for one. */
export interface BasketLine {
  productId: number;
  quantity: number;
  amount: number;
}

/** The selected item if the product goes into a basket, or else the page that shows the payment. */
export type PurchaseResult = BasketLine | { navTo: 'payments' | 'payments#history' };

/**
 * Sells a product. With `assignProduct` the user sells it to another member, and with `productPreview` it is only
 * shown.
 */
export const productPurchase: ModalLoader<
  { product: Product; forCheckout?: boolean; assignProduct?: boolean; productPreview?: boolean },
  PurchaseResult
> = () => import('./pages/product-purchase.page').then((m) => m.ProductPurchaseModalComponent);

/** Previews a membership with all its prices. It doesn't have to be saved yet. */
export const membershipPrices: ModalLoader<{ product: Product }, void> = () =>
  import('./pages/membership-prices.page').then((m) => m.MembershipPricesPage);

/** Shows a pass and its events. Open it with `PassService.openPass`. */
export const passView: ModalLoader<
  {
    pass: Product;
    previewFromProducts?: boolean;
    isFromNewsfeedPromo?: boolean;
    eventUsersNotPaid?: readonly number[];
  },
  void
> = () => import('./pages/pass-view.page').then((m) => m.PassViewComponent);

export type SeasonMenuChoice =
  | 'createNewSeason'
  | 'editSeason'
  | 'editConcessionList'
  | 'copyProducts'
  | 'download'
  | 'archiveSeason'
  | 'setDeferredLimits';

export const seasonMenu: ModalLoader<{ seasonCount: number; showDeferred: boolean }, SeasonMenuChoice> = () =>
  import('./pages/product-options.page').then((m) => m.ProductOptionsComponent);

export const copyProducts: ModalLoader<{ currentSeason: ClubSeason; seasons: ClubSeason[] }, 'reload'> = () =>
  import('./pages/copy-products.page').then((m) => m.CopyProductsModalComponent);

export const concessionList: ModalLoader<object, void> = () =>
  import('./pages/concession-list.page').then((m) => m.ConcessionListModalComponent);

/** Explains deferred payments. With `forceUserView`, administrators see the explanation for members. */
export const deferredExplainer: ModalLoader<{ forceUserView?: boolean }, void> = () =>
  import('./pages/deferred-explainer.page').then((m) => m.DeferredPaymentsExplainerComponent);

/** Sets the limits for deferred payments. Closes with true when they are saved. */
export const deferredLimits: ModalLoader<object, boolean> = () =>
  import('./pages/deferred-limits.page').then((m) => m.DeferredLimitsModalComponent);

/** Creates or edits a group of products. */
export const productGroupEditor: ModalLoader<
  { products: Product[]; currentSeasonId: number; productGroup?: ProductGroup },
  ProductGroup
> = () => import('./pages/product-group-edit.page').then((m) => m.ProductGroupEditModalComponent);

/** Lets a member choose one of the products in a group. Closes with the result of the purchase. */
export const productGroupView: ModalLoader<
  { productGroup: ProductGroup; products: Product[]; isPreview?: boolean },
  PurchaseResult
> = () => import('./pages/product-group-view.page').then((m) => m.ProductGroupViewComponent);

/**
 * The card of a pass on the page of an event. Its inputs are `pass` and `inEvent`. `PassProductUpdateService` emits
 * when a pass is bought.
 */
export const passCard = () => import('./components/pass-card.component').then((m) => m.PassCardComponent);

/**
 * The club's products as a row of cards. Show it with `[ngComponentOutlet]` and the inputs `promotionType`,
 * `gotProductsToShow`, `toSell` and `navToHistory`. The checkout also sets `basket`, `updateBasket` and `isBusy`.
 */
export const productCards = () =>
  import('./components/product-cards.component').then((m) => m.ProductCardsComponent);
