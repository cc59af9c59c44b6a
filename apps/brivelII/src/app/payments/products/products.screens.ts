import type { ModalLoader } from '@app/shared/modal.service';
import type { EventFixture } from '@common/wire/events';
import type { ClubSeason, ConcessionType, Product, ProductGroup } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';

// What other areas may open here.

/** A kind of product to begin with; without one the person chooses it. */
export type ProductInput =
  'membership' | 'matchFee' | 'ticket' | 'merchandise' | 'donation' | 'pass' | 'fine';

/** Makes a product, for an event if one is given, or changes the one with that id. Closes with it once it is saved. */
export const productEditor: ModalLoader<
  { productInput?: ProductInput | string; event?: Partial<EventFixture>; fromFixture?: boolean },
  Product
> = () => import('./pages/product-base.page').then((m) => m.ProductBaseComponent);

/** Makes the club's first season, or another, or changes one. `SeasonSettingsService` opens it. */
export const seasonEditor: ModalLoader<{ clubSeason?: ClubSeason }, ClubSeason> = () =>
  import('./pages/create-edit-season.page').then((m) => m.CreateEditSeasonModalComponent);

/** Open it with `SeasonSettingsService.editSeasonOptIn`. Closes with true once it is saved. */
export const seasonOptIn: ModalLoader<
  { currentClub: ClubRecord; clubSeason: ClubSeason; seasons: ClubSeason[] },
  boolean
> = () => import('./pages/season-opt-in-settings.page').then((m) => m.SeasonOptInSettingsComponent);

/** For whom something is to cost less. Closes with the name of the reason. */
export const chooseConcession: ModalLoader<
  { allConcessions: ConcessionType[]; productType: string },
  string
> = () => import('./pages/choose-concession.page').then((m) => m.ChooseConcessionPage);

/** What was chosen of a product: the price, by its id, how many, and what one of them costs. */
export interface BasketLine {
  productId: number;
  quantity: number;
  amount: number;
}

/** For a basket: what was chosen. Else where to look at the payment. */
export type PurchaseResult = BasketLine | { navTo: 'payments' | 'payments#history' };

/** One thing that the club sells. `assignProduct` sells it to a member, `productPreview` only shows it. */
export const productPurchase: ModalLoader<
  { product: Product; forCheckout?: boolean; assignProduct?: boolean; productPreview?: boolean },
  PurchaseResult
> = () => import('./pages/product-purchase.page').then((m) => m.ProductPurchaseModalComponent);

/** A membership at each of its prices, also before it is saved. */
export const membershipPrices: ModalLoader<{ product: Product }, void> = () =>
  import('./pages/membership-prices.page').then((m) => m.MembershipPricesPage);

/** A pass, and the events that it opens. Open it with `PassService.openPass`. */
export const passView: ModalLoader<
  {
    pass: Product;
    previewFromProducts?: boolean;
    isFromNewsfeedPromo?: boolean;
    eventUsersNotPaid?: readonly number[];
  },
  void
> = () => import('./pages/pass-view.page').then((m) => m.PassViewComponent);

export type ProductChoice =
  | 'createNewSeason'
  | 'editSeason'
  | 'editConcessionList'
  | 'copyProducts'
  | 'download'
  | 'archiveSeason'
  | 'setDeferredLimits';

export const productOptions: ModalLoader<
  { seasonCount: number; showDeferred: boolean },
  ProductChoice
> = () => import('./pages/product-options.page').then((m) => m.ProductOptionsComponent);

export const copyProducts: ModalLoader<{ currentSeason: ClubSeason; seasons: ClubSeason[] }, 'reload'> = () =>
  import('./pages/copy-products.page').then((m) => m.CopyProductsModalComponent);

export const concessionList: ModalLoader<object, void> = () =>
  import('./pages/concession-list.page').then((m) => m.ConcessionListModalComponent);

/** How payments are put off. With `forceUserView` also administrators read what members do. */
export const deferredExplainer: ModalLoader<{ forceUserView?: boolean }, void> = () =>
  import('./pages/deferred-explainer.page').then((m) => m.DeferredPaymentsExplainerComponent);

/** Closes with true once they are saved. */
export const deferredLimits: ModalLoader<object, boolean> = () =>
  import('./pages/deferred-limits.page').then((m) => m.DeferredLimitsModalComponent);

/** Makes a group of some of the products, or changes one. */
export const productGroupEditor: ModalLoader<
  { products: Product[]; currentSeasonId: number; productGroup?: ProductGroup },
  ProductGroup
> = () => import('./pages/product-group-edit.page').then((m) => m.ProductGroupEditModalComponent);

/** The products of a group, of which a member chooses one. Closes with what became of it. */
export const productGroupView: ModalLoader<
  { productGroup: ProductGroup; products: Product[]; isPreview?: boolean },
  PurchaseResult
> = () => import('./pages/product-group-view.page').then((m) => m.ProductGroupViewComponent);

/** A pass on the page of an event. Takes `pass` and `inEvent`; `PassProductUpdateService` tells when it was bought. */
export const passCard = () => import('./components/pass-card.component').then((m) => m.PassCardComponent);

/**
 * What the club sells, on cards side by side: `[ngComponentOutlet]` with the inputs `promotionType`, `gotProductsToShow`,
 * `toSell` and `navToHistory`; at the checkout also `basket`, `updateBasket` and `isBusy`.
 */
export const productCards = () =>
  import('./components/product-cards.component').then((m) => m.ProductCardsComponent);
