/*
 * Loads a club's products into a row of cards and starts the action that fits the chosen product.
 * A resource fills the cards, either from products handed in or from what the club offers in the
 * given place, and loads again when its parameters change or a product change is announced. From a
 * card, addToBasket branches into selling, donating, opening a pass or opening the purchase panel.
 * What the panel returns goes either to the parent's basket callback or to openPageAfterPurchase.
 * The place in promotionType runs through all of this: it affects the loading, the texts and where
 * the user ends up after paying.
 */
import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  resource,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { fromMinorUnits, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Product, ProductGroup, ProductPlace } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { DonationsService } from '../../invoices/data/donations.service';
import { PaymentUtilsService } from '../../invoices/data/payment-utils.service';
import { ClubProductsService } from '../data/club-products.service';
import { PassService } from '../data/pass.service';
import { ProductGroupService } from '../data/product-group.service';
import { kindIcons } from '../data/product-kinds';
import { getProductPictureUrl } from '../data/product-picture';
import { createNewsfeedCards, createPlainCards, type ProductCards } from '../data/shown-cards';
import { type BasketLine, productGroupView, productPurchase, type PurchaseResult } from '../products.screens';

/**
 * Product types without an entry here are shown as merchandise by getCardKind. The icon type ties
 * each name to kindIcons, the set that the constructor registers, so an icon that is not in that
 * set does not compile.
 */
const cardKinds: Record<number, { tag: string; icon: keyof typeof kindIcons }> = {
  [ProductType.Donation]: { tag: 'donation', icon: 'heart-outline' },
  [ProductType.Pass]: { tag: 'pass', icon: 'albums-outline' },
};
const merchandiseKind = { tag: 'merchandise', icon: 'shirt-outline' } as const;

/** The club's products as a row of cards, for example in the newsfeed and on the page of payments. */
@Component({
  selector: 'app-product-cards',
  imports: [ionic, MoneyPipe, NgTemplateOutlet, TranslatePipe],
  templateUrl: './product-cards.component.html',
  styleUrl: './product-cards.component.css',
})
export class ProductCardsComponent {
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly products = inject(ClubProductsService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly donations = inject(DonationsService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly passes = inject(PassService);
  private readonly productGroups = inject(ProductGroupService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly resolution = inject(ResolutionService);
  /**
   * The initial values let the computed signals below read a club and a user before the services
   * have emitted the first real ones.
   */
  private readonly fallbackClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  private readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });

  /** The club whose products are shown. Without it, these are the products of the current club. */
  readonly currentClub = input<ClubRecord>();
  private readonly club = computed(() => this.currentClub() ?? this.fallbackClub());
  /** The place in which the cards are shown. Clubs choose the places for each product. */
  readonly promotionType = input<ProductPlace>('newsfeed');
  /** Shows these products instead of those that the club offers in this place. */
  readonly gotProductsToShow = input<Product[]>();
  /** Called after a purchase, to show the payment history. */
  readonly navToHistory = input<() => void>();
  /** Whether the user sells the products to other members. */
  readonly toSell = input(false);
  /** At the checkout, the items in the basket, by the id of their product. */
  readonly basket = input<ReadonlyMap<number, BasketLine>>();
  /** Called when a product is put into the basket, changed or removed. */
  readonly updateBasket = input<(product: Product, line?: BasketLine) => void>();
  /** Disables the cards while the basket is being paid. */
  readonly isBusy = input(false);

  /**
   * The loader does not take the club from the parameters, but the club has to be among them: a
   * change of club must start a new load. The function builds a new object on each run, so its
   * values are compared instead of the object, or an unrelated update of the user or club would
   * load the cards again.
   */
  private readonly cardsResource = resource({
    params: shallowEqualComputed(() => ({
      club: this.club().club,
      userAccountId: this.user().userAccountId,
      place: this.promotionType(),
      givenProducts: this.gotProductsToShow(),
    })),
    loader: ({ params }) => this.loadCards(params.userAccountId, params.place, params.givenProducts),
  });
  /**
   * Reading the value of a failed resource throws, so hasValue() is asked first. The row is empty
   * during the first load and after a failure. A reload() keeps the old cards until the new ones
   * arrive, so the row does not flicker when products change.
   */
  protected readonly cards = computed<ProductCards>(() =>
    this.cardsResource.hasValue() ? this.cardsResource.value() : { groups: [], products: [] },
  );

  /**
   * Selling takes precedence over the place: with toSell the key is productCards.selling, even in
   * the newsfeed, and otherwise it is for example productCards.newsfeed.
   */
  protected readonly headingKey = computed(
    () => `productCards.${this.toSell() ? 'selling' : this.promotionType()}`,
  );
  protected readonly getPictureUrl = getProductPictureUrl;
  private readonly strip = viewChild<ElementRef<HTMLElement>>('strip');
  /**
   * Both stay false until updateScrollButtons has measured the row for the first time.
   */
  protected readonly canScrollBack = signal(false);
  protected readonly canScrollForward = signal(false);

  /**
   * The subscription and the effect are set up here because takeUntilDestroyed() without an
   * argument and effect() both need an injection context.
   */
  constructor() {
    addIcons(kindIcons);
    // The newsfeed can stay open for days, and the products may change meanwhile.
    this.products.productChanges.pipe(takeUntilDestroyed()).subscribe(() => this.cardsResource.reload());
    // The strip is a signal query, so this runs again when the element appears or is replaced, and
    // the cleanup disconnects the observer of the previous one. A ResizeObserver also reports once
    // right after observe(), which gives the buttons their first state without any scrolling.
    effect((onCleanup) => {
      const strip = this.strip()?.nativeElement;
      if (!strip) return;
      const observer = new ResizeObserver(() => this.updateScrollButtons());
      observer.observe(strip);
      onCleanup(() => observer.disconnect());
    });
  }

  /** Checks whether the row can be scrolled back or on. */
  protected updateScrollButtons(): void {
    const strip = this.strip()?.nativeElement;
    if (!strip) return;

    const { scrollLeft, clientWidth, scrollWidth } = strip;
    // One pixel of tolerance is left at both ends, because scrollLeft can be a fraction while the
    // two widths are rounded. With scrollLeft 599.5, clientWidth 400 and scrollWidth 1000, the
    // visible end is 999.5, which is not below 999, so the row counts as fully scrolled.
    const visibleEnd = scrollLeft + clientWidth;
    this.canScrollBack.set(scrollLeft > 1);
    this.canScrollForward.set(visibleEnd < scrollWidth - 1);
  }

  /** Scrolls back or forward by as many cards as fit on the screen. */
  protected slide(direction: 1 | -1): void {
    const strip = this.strip()?.nativeElement;
    const cardWidth = strip?.querySelector<HTMLElement>('.product')?.offsetWidth;
    // Without a card, or while the cards are hidden and have no width, there is nothing to scroll
    // by. This also keeps the division below from dividing by zero.
    if (!strip || !cardWidth) return;

    // A strip of 1000 pixels with cards of 300 shows three whole cards and moves by 900. If the
    // strip is narrower than one card, the quotient rounds down to 0 and is raised to 1, so the
    // button still moves the row.
    const visibleCardCount = Math.max(Math.floor(strip.clientWidth / cardWidth), 1);
    strip.scrollBy({ left: direction * visibleCardCount * cardWidth, behavior: 'smooth' });
  }

  protected getCardKind({ stripeProductTypeId }: Product) {
    return cardKinds[stripeProductTypeId] ?? merchandiseKind;
  }

  /**
   * Selling is checked first, so a donation that is being sold gets 'share' as well. A donation
   * otherwise gives 'addDonation' at the checkout and 'donate' elsewhere. Passes are not told
   * apart from merchandise here.
   */
  protected getActionKey(product: Product): string {
    if (this.toSell()) return 'share';

    const isDonation = product.stripeProductTypeId === ProductType.Donation;
    const isAtCheckout = this.promotionType() === 'checkout';
    if (isAtCheckout) return isDonation ? 'addDonation' : 'toBasket';
    return isDonation ? 'donate' : 'purchase';
  }

  /**
   * Multiplies in whole minor units, because decimal amounts pick up rounding errors: 1.1 * 3
   * gives 3.3000000000000003. With 100 minor units to the major one, 1.10 becomes 110, then 330,
   * then 3.3.
   */
  protected getLineTotal({ amount, quantity }: BasketLine): number {
    return fromMinorUnits(toMinorUnits(amount) * quantity);
  }

  /**
   * The order of the checks matters: a seller gets the dialog of sell() whatever the type of the
   * product. Types other than donation and pass end up in the purchase panel.
   */
  protected async addToBasket(product: Product): Promise<void> {
    if (this.toSell()) {
      await this.sell(product);
    } else if (product.stripeProductTypeId === ProductType.Donation) {
      await this.donate(product);
    } else if (product.stripeProductTypeId === ProductType.Pass) {
      const isFromNewsfeedPromo = this.promotionType() === 'newsfeed';
      await this.passes.openPass(product, { isFromNewsfeedPromo });
    } else {
      await this.openProduct(product);
    }
  }

  private async openProduct(product: Product): Promise<void> {
    // Whether the panel works for the checkout depends on products having been handed in, not on
    // promotionType. An empty list counts as handed in too.
    const forCheckout = !!this.gotProductsToShow();
    const result = await this.modals.open(productPurchase, { product, forCheckout }, sidePanel);
    // The panel can return a basket line, recognised by its productId, or a page to go to. The
    // result is tested before the 'in' check, which would throw on undefined. Without a result,
    // openPageAfterPurchase does nothing.
    if (result && 'productId' in result) {
      // The input holds a function, so the first call reads the signal and the second one runs the
      // function if the parent has bound one. The navToHistory input is used in the same way.
      this.updateBasket()?.(product, result);
    } else {
      await this.openPageAfterPurchase(result);
    }
  }

  protected async clearTempInvoice(product: Product): Promise<void> {
    const isConfirmed = await this.alerts.confirm(
      'productCards.clearInvoice',
      'productCards.takeOutAsk',
      'productPurchase.yes',
    );
    if (isConfirmed) {
      // Leaving out the basket line tells the parent to remove the product.
      this.updateBasket()?.(product);
    }
  }

  protected async openProductGroup(productGroup: ProductGroup): Promise<void> {
    // Links without a product are dropped, since flatMap flattens the empty array to nothing:
    // links with A, undefined and B give A and B.
    const products = productGroup.linkedProducts.flatMap(({ product }) => product ?? []);
    const result = await this.modals.open(productGroupView, { productGroup, products }, sidePanel);
    await this.openPageAfterPurchase(result);
  }

  /**
   * Offers to assign the product to somebody or, for club administrators, to configure it. Other
   * users get no label for configuring and a different message. Any answer besides these two, such
   * as cancelling, has no effect.
   */
  private async sell(product: Product): Promise<void> {
    const isAdministrator = this.rights().clubAdmin;
    const message = isAdministrator ? 'productCards.assignOrEdit' : 'productCards.assignOnly';
    const choice = await this.alerts.ask('productCards.assignOrConfigure', message, {
      cancel: 'Cancel',
      configure: isAdministrator ? 'productCards.configure' : undefined,
      assign: 'productCards.assign',
    });
    if (choice === 'assign') {
      await this.modals.open(productPurchase, { product, assignProduct: true }, sidePanel);
    }
    if (choice === 'configure') {
      const isMobile = this.resolution.isMobileResolution;
      const productsUrl = isMobile ? '/app/manage/products' : '/app/manage/md/products';
      await this.navigation.navigateForward(`${productsUrl}/manage-product/${product.stripeProductId}`);
    }
  }

  private async loadCards(
    userAccountId: number,
    place: ProductPlace,
    givenProducts: Product[] | undefined,
  ): Promise<ProductCards> {
    // Products that were handed in skip the lookups below, and an empty list gives an empty row.
    if (givenProducts) return createPlainCards(givenProducts);

    // The offer is looked up for the user's contact. Without a contact there are no single
    // products, but in the newsfeed the groups are still loaded.
    const [contact] = await this.addressBook.getMissingContact(userAccountId);
    const products = contact ? await this.paymentUtils.getProductsToDisplay(contact, place) : [];
    if (place !== 'newsfeed') return createPlainCards(products);

    // Groups are requested by club season, so without a season the request is left out and the
    // list of groups stays empty.
    const season = await this.products.getLatestClubSeason();
    const answer = season ? await this.productGroups.getClubProductGroups(season.clubSeasonId) : undefined;
    // If the groups can't be loaded, the products are shown without them.
    const groups = answer ? answer.productGroups : [];
    return createNewsfeedCards(products, groups);
  }

  /**
   * Waits for the donation to finish. If it was not paid, the user stays where they are.
   */
  private async donate(selectedProduct: Product): Promise<void> {
    const isFromNewsfeed = this.promotionType() === 'newsfeed';
    const isPaid = await this.donations.donate({
      productChoice: { selectedProduct, fromNewsfeed: true },
      currentUser: this.user(),
      currentClub: this.club(),
      fromNewsfeed: isFromNewsfeed,
    });
    // In the newsfeed, the checkout already opens the payment history.
    if (isPaid && !isFromNewsfeed) {
      this.navToHistory()?.();
    }
  }

  /**
   * In the newsfeed the page is opened by its path, so 'payments#history' becomes
   * '/app/payments#history', provided that the page can be opened. Elsewhere the history is shown
   * through the parent's callback, and other targets are ignored. A result without navTo, such as
   * a basket line, is ignored everywhere.
   */
  private async openPageAfterPurchase(result: PurchaseResult | undefined): Promise<void> {
    if (!result || !('navTo' in result)) return;

    const isInNewsfeed = this.promotionType() === 'newsfeed';
    if (isInNewsfeed) {
      const link = { appPath: `/app/${result.navTo}` };
      if (this.pageOpener.canOpen(link)) {
        await this.pageOpener.open(link);
      }
    } else if (result.navTo === 'payments#history') {
      this.navToHistory()?.();
    }
  }
}
