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
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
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
import { productPicture } from '../data/product-picture';
import { newsfeedCards, plainCards, type ShownCards } from '../data/shown-cards';
import { type BasketLine, productGroupView, productPurchase, type PurchaseResult } from '../products.screens';

const kinds: Record<number, { tag: string; icon: keyof typeof kindIcons }> = {
  [ProductType.Donation]: { tag: 'donation', icon: 'heart-outline' },
  [ProductType.Pass]: { tag: 'pass', icon: 'albums-outline' },
};
const goods = { tag: 'merchandise', icon: 'shirt-outline' } as const;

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
  private readonly cps = inject(ClubProductsService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly donations = inject(DonationsService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly passes = inject(PassService);
  private readonly pgs = inject(ProductGroupService);
  private readonly pus = inject(PaymentUtilsService);
  private readonly resolution = inject(ResolutionService);
  private readonly openClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  private readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });

  /** The newsfeed passes its club. Elsewhere, it is the current club. */
  readonly currentClub = input<ClubRecord>();
  private readonly club = computed(() => this.currentClub() ?? this.openClub());
  /** The place in which the cards are shown. Clubs choose the places for each product. */
  readonly promotionType = input<ProductPlace>('newsfeed');
  /** Shows these products instead of those that the club offers in this place. */
  readonly gotProductsToShow = input<Product[]>();
  /** Called after a purchase, to show the payment history. */
  readonly navToHistory = input<() => void>();
  /** Whether the user sells the products to other members. */
  readonly toSell = input(false);
  /** At the checkout: what is in the basket, by the id of the product. */
  readonly basket = input<ReadonlyMap<number, BasketLine>>();
  /** Called when a product is put into the basket, changed or removed. */
  readonly updateBasket = input<(product: Product, line?: BasketLine) => void>();
  /** Disables the cards while the basket is being paid. */
  readonly isBusy = input(false);

  private readonly list = resource({
    params: shallowEqualComputed(() => ({
      club: this.club().club,
      id: this.user().userAccountId,
      place: this.promotionType(),
      given: this.gotProductsToShow(),
    })),
    loader: ({ params: { id, place, given } }) => this.load(id, place, given),
  });
  protected readonly cards = computed<ShownCards>(() =>
    this.list.hasValue() ? this.list.value() : { groups: [], products: [] },
  );

  protected readonly heading = computed(
    () => `productCards.${this.toSell() ? 'selling' : this.promotionType()}`,
  );
  protected readonly picture = productPicture;
  private readonly strip = viewChild<ElementRef<HTMLElement>>('strip');
  protected readonly canGoBack = signal(false);
  protected readonly canGoOn = signal(false);

  constructor() {
    addIcons(kindIcons);
    // The newsfeed can stay open for days, and the products may change meanwhile.
    this.cps.changed.pipe(takeUntilDestroyed()).subscribe(() => this.list.reload());
    effect((onCleanup) => {
      const strip = this.strip()?.nativeElement;
      if (!strip) return;
      const observer = new ResizeObserver(() => this.measure());
      observer.observe(strip);
      onCleanup(() => observer.disconnect());
    });
  }

  /** Checks whether the row can be scrolled back or on. */
  protected measure(): void {
    const strip = this.strip()?.nativeElement;
    if (!strip) return;
    const { scrollLeft, clientWidth, scrollWidth } = strip;
    this.canGoBack.set(scrollLeft > 1);
    this.canGoOn.set(scrollLeft + clientWidth < scrollWidth - 1);
  }

  /** Scrolls by as many cards as fit on the screen. */
  protected slide(way: 1 | -1): void {
    const strip = this.strip()?.nativeElement;
    const card = strip?.querySelector<HTMLElement>('.product')?.offsetWidth;
    if (!strip || !card) return;
    const step = Math.max(Math.floor(strip.clientWidth / card), 1) * card;
    strip.scrollBy({ left: way * step, behavior: 'smooth' });
  }

  protected kind({ stripeProductTypeId }: Product) {
    return kinds[stripeProductTypeId] ?? goods;
  }

  protected actionOf(product: Product): string {
    if (this.toSell()) return 'share';
    const isAtCheckout = this.promotionType() === 'checkout';
    if (product.stripeProductTypeId === ProductType.Donation) return isAtCheckout ? 'addDonation' : 'donate';
    return isAtCheckout ? 'toBasket' : 'purchase';
  }

  protected sumOf({ amount, quantity }: BasketLine): number {
    return fromMinorUnits(toMinorUnits(amount) * quantity);
  }

  protected async addToBasket(product: Product): Promise<void> {
    if (this.toSell()) return this.sell(product);
    if (product.stripeProductTypeId === ProductType.Donation) return this.donate(product);
    if (product.stripeProductTypeId === ProductType.Pass) {
      const isFromNewsfeedPromo = this.promotionType() === 'newsfeed';
      return this.passes.openPass(product, { isFromNewsfeedPromo });
    }

    const forCheckout = !!this.gotProductsToShow();
    const result = await this.modals.open(productPurchase, { product, forCheckout }, sidePanel);
    if (result && 'productId' in result) return this.updateBasket()?.(product, result);
    await this.goOn(result);
  }

  protected async clearTempInvoice(product: Product): Promise<void> {
    const question = 'productCards.takeOutAsk';
    if (await this.alerts.confirm('productCards.clearInvoice', question, 'productPurchase.yes')) {
      this.updateBasket()?.(product);
    }
  }

  protected async openProductGroup(productGroup: ProductGroup): Promise<void> {
    const products = productGroup.linkedProducts.flatMap(({ product }) => product ?? []);
    await this.goOn(await this.modals.open(productGroupView, { productGroup, products }, sidePanel));
  }

  private async sell(product: Product): Promise<void> {
    const isAdministrator = this.rights().clubAdmin;
    const message = isAdministrator ? 'productCards.assignOrEdit' : 'productCards.assignOnly';
    const way = await this.alerts.ask('productCards.assignOrConfigure', message, {
      cancel: 'Cancel',
      configure: isAdministrator ? 'productCards.configure' : undefined,
      assign: 'productCards.assign',
    });
    if (way === 'assign') {
      await this.modals.open(productPurchase, { product, assignProduct: true }, sidePanel);
    }
    if (way !== 'configure') return;

    const pane = this.resolution.isMobileResolution ? '' : 'md/';
    await this.navigation.navigateForward(
      `/app/manage/${pane}products/manage-product/${product.stripeProductId}`,
    );
  }

  private async load(id: number, place: ProductPlace, given: Product[] | undefined): Promise<ShownCards> {
    if (given) return plainCards(given);

    const [contact] = await this.addressBook.getMissingContact(id);
    const products = contact ? await this.pus.getProductsToDisplay(contact, place) : [];
    if (place !== 'newsfeed') return plainCards(products);

    const season = await this.cps.getLatestClubSeason();
    // If the groups can't be loaded, the products are shown without them.
    const answer = season && (await this.pgs.getClubProductGroups(season.clubSeasonId));
    return newsfeedCards(products, answer ? answer.productGroups : []);
  }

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

  private async goOn(result: PurchaseResult | undefined): Promise<void> {
    if (!result || !('navTo' in result)) return;
    const link = { appPath: `/app/${result.navTo}` };
    if (this.promotionType() !== 'newsfeed') {
      if (result.navTo === 'payments#history') {
        this.navToHistory()?.();
      }
    } else if (this.pageOpener.leads(link)) {
      await this.pageOpener.open(link);
    }
  }
}
