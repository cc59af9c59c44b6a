import {
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  input,
  resource,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { RegistrationDeskService } from '@app/home/data/registration-desk.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { LinkTextPipe } from '@app/shared/pipes/link-text.pipe';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { amountDue, isOnSale } from '@common/invoices';
import { ageOf, isLive, relativeIds } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Product, ProductGroup } from '@common/wire/payments/products';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { removeMatchingProducts } from '../../products/data/folded-products';
import { isForChild, isForSale, liveLabelIds } from '../../products/data/offered-products';
import { ProductGroupService } from '../../products/data/product-group.service';
import { productPicture } from '../../products/data/product-picture';
import { productEditor } from '../../products/products.screens';
import { MembershipProductCardComponent } from '../components/membership-product-card.component';
import { MembershipProductComponent, type TeamChoice } from '../components/membership-product.component';
import { BuyProductService, type InvoicedMembership } from '../data/buy-product.service';
import { isOfferedToMember, type MembershipOption, priceOptionsOf } from '../data/membership-options';
import { PaymentUtilsService } from '../data/payment-utils.service';
import { SetMembershipService } from '../data/set-membership.service';
import { type MembershipInputs, type MembershipOutcome, membershipPurchase } from '../invoices.screens';

/** If more members than this are selected, the page shows only the first names and the number of the others. */
const MAX_SHOWN_NAMES = 5;

/**
 * Lets members buy products for themselves and their children, or lets treasurers assign them. Each step is a page:
 * first the products, then the prices, and then the teams that the buyer joins.
 */
@Component({
  selector: 'app-membership-product-list',
  imports: [
    ionic,
    DateTimePipe,
    LoadingStateComponent,
    LinkTextPipe,
    MembershipProductCardComponent,
    MembershipProductComponent,
    ModalHeadComponent,
    SafePipe,
    StandardHeaderComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './membership-purchase.page.html',
  styleUrl: './membership-purchase.page.css',
})
export class MembershipPurchasePage extends ModalScreen<MembershipOutcome> {
  private readonly rights = inject(RightsService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly buying = inject(BuyProductService);
  private readonly cps = inject(ClubProductsService);
  private readonly registration = inject(RegistrationDeskService);
  private readonly groups = inject(ProductGroupService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly navigation = inject(NavController);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly router = inject(Router);
  private readonly setting = inject(SetMembershipService);
  private readonly stack = inject(IonNav, { optional: true });

  // Ids from the URL arrive as texts.
  readonly targetUserAccountId = input<number | string>();
  readonly stripeProductId = input<number | string>();
  /** The id of the price that the user has selected, to choose its teams. */
  readonly detail = input<number | string>();
  readonly adminView = input<boolean>();
  /** The member's existing invoices. */
  readonly invoices = input<Invoice[]>();
  readonly onlyShowProductTypeId = input<ProductType>();
  readonly callBack = input<(outcome: MembershipOutcome) => void>();
  readonly clubSeason = input<ClubSeason>();
  /** Whether to assign the product to all members who are selected in the table. */
  readonly multiSelect = input<boolean>();
  readonly previewFromProducts = input<boolean>();
  readonly productGroup = input<ProductGroup>();

  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  protected readonly contactLabels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  protected readonly selectedUsers = toSignal(this.cps.getSelectedUsers(), { initialValue: [] });

  /** Only `true` counts. A link could contain the text "true", which must not give anybody this view. */
  protected readonly isAdminView = computed(() => this.adminView() === true);
  protected readonly maxShownNames = MAX_SHOWN_NAMES;
  private readonly productId = computed(() => Number(this.stripeProductId() ?? 0));
  private readonly selectedPriceId = computed(() => Number(this.detail() ?? 0));
  protected readonly isShowOptions = computed(() => this.productId() > 0);

  /**
   * The id of the member who gets the product. Members can only choose themselves or their children, so other ids in
   * the URL are ignored.
   */
  private readonly memberId = computed(() => {
    const id = Number(this.targetUserAccountId() ?? 0);
    const { userAccountId, dependants } = this.currentUser();
    const own = [userAccountId, ...relativeIds(dependants, this.currentClub().addressBookId)];
    return id > 0 && (own.includes(id) || this.rights.rights().canManagePayments || this.isAdminView())
      ? id
      : undefined;
  });
  /** Whether the URL has the id of a person for whom the user can't buy anything. */
  protected readonly isForStranger = computed(
    () =>
      this.rights.areRightsLoaded() && !this.isAdminView() && !this.previewFromProducts() && !this.memberId(),
  );
  protected readonly setMembershipFor = computed<Contact | undefined>(() => {
    this.members();
    const id = this.memberId();
    return id ? this.addressBook.getContactSync(id) : undefined;
  });
  /** Loads the member if the device doesn't know them yet, such as the user's child on a new device. */
  private readonly missingMember = resource({
    params: shallowEqualComputed(() => (this.setMembershipFor() ? undefined : this.memberId())),
    loader: async ({ params: id }) => (await this.addressBook.getMissingContact(id)).length > 0,
  });
  protected readonly hasDependants = computed(
    () => relativeIds(this.currentUser().dependants, this.currentClub().addressBookId).length > 0,
  );
  protected readonly showsMember = computed(() => {
    const member = this.setMembershipFor();
    const isOther = !!member && member.userAccountId !== this.currentUser().userAccountId;
    return (
      !this.multiSelect() && !this.previewFromProducts() && !!member && (isOther || this.hasDependants())
    );
  });

  protected readonly seasonProducts = resource({
    params: shallowEqualComputed(() => ({ club: this.currentClub().club, given: this.clubSeason() })),
    loader: async ({ params: { given } }) => {
      const season = given ?? (await this.cps.getCurrentClubSeason());
      if (!season) return season;
      const [products, groups] = await Promise.all([
        this.cps.getProducts(season.clubSeasonId, false, true),
        this.groups.getClubProductGroups(season.clubSeasonId),
      ]);
      return products && { season, products, groups: (groups && groups.productGroups) || [] };
    },
  });
  protected readonly loadedProducts = computed(() => this.seasonProducts.value() || undefined);

  /** Other products that the club offers together with memberships. Passes that the member already has are left out. */
  private readonly additionalProducts = resource({
    params: shallowEqualComputed(() => (this.isAdminView() ? undefined : this.setMembershipFor())),
    loader: ({ params }) => this.paymentUtils.getProductsToDisplay(params, 'membershipOptions'),
  });
  private readonly personNeedingProduct = this.cps.personNeedingProduct.value;
  /** The memberships that the member needs, if they have opened this page to buy one of these. */
  private readonly requiredProducts = computed(() => {
    const need = this.personNeedingProduct;
    if (!need || this.isAdminView() || need.id !== this.setMembershipFor()?.userAccountId) return undefined;
    return need.productsRequired;
  });
  /** The group of products that is open on this page. In a modal, groups open as another page. */
  private readonly openedGroup = signal<ProductGroup | undefined>(undefined);
  protected readonly group = computed(() => this.productGroup() ?? this.openedGroup() ?? this.onlyGroup());
  private readonly onlyGroup = computed(() => {
    const [groups, choices] = [this.loadedProducts()?.groups, this.requiredProducts()];
    if (!groups || !choices) return undefined;
    const { matchedGroups, newProductList } = removeMatchingProducts(groups, choices, { trim: true });
    return matchedGroups.length === 1 && !newProductList.length ? matchedGroups[0] : undefined;
  });
  private readonly offeredProducts = computed<Product[]>(() => {
    const { products = [] } = this.loadedProducts() ?? {};
    const group = this.group();
    if (group) {
      return group.linkedProducts.flatMap(
        ({ stripeProductId: id, product }) =>
          product ?? products.find(({ stripeProductId }) => stripeProductId === id) ?? [],
      );
    }

    const choices = this.requiredProducts();
    if (choices) return choices;

    const kind = this.onlyShowProductTypeId() ?? ProductType.Membership;
    const ofKind = products.filter((product) => isForSale(product) && product.stripeProductTypeId === kind);
    const member = this.setMembershipFor();
    if (this.isAdminView() || !member) return this.isAdminView() ? ofKind : [];

    const places = member.addressLabels?.filter((place) => !isForChild(place));
    const own = liveLabelIds(places, this.contactLabels());
    const memberships = ofKind.filter((product) => isOfferedToMember(product, own, ageOf(member.dob)));
    return [
      ...memberships,
      ...((this.additionalProducts.hasValue() && this.additionalProducts.value()) || []),
    ];
  });
  /** The member's memberships for this season, including unpaid ones. */
  private readonly membershipsOfMember = resource({
    params: shallowEqualComputed(() => {
      const [member, season] = [this.setMembershipFor(), this.loadedProducts()?.season];
      return this.isAdminView() || !member || !season
        ? undefined
        : { id: member.userAccountId, season: season.clubSeasonId };
    }),
    loader: ({ params: { id, season } }) => this.buying.getMemberships(id, season),
  });
  private readonly heldMemberships = computed(
    () => (this.membershipsOfMember.hasValue() && this.membershipsOfMember.value()) || [],
  );
  /**
   * The data that still has to load before the page shows any products. Without it, the page might offer a membership
   * that the member already has.
   */
  protected readonly pendingData = computed(() => {
    if (!this.loadedProducts() || !this.contactLabels()) return this.seasonProducts;
    if (this.memberId() && !this.hasLoadedMember()) return this.missingMember;
    const isAsked = this.membershipsOfMember.status() !== 'idle';
    return isAsked && !(this.membershipsOfMember.hasValue() && this.membershipsOfMember.value())
      ? this.membershipsOfMember
      : undefined;
  });
  private readonly groupedProducts = computed(() =>
    this.group() || this.isAdminView()
      ? { matchedGroups: [], newProductList: this.offeredProducts() }
      : removeMatchingProducts(this.loadedProducts()?.groups ?? [], this.offeredProducts(), { trim: true }),
  );
  protected readonly matchedProductGroups = computed(() => this.groupedProducts().matchedGroups);
  protected readonly memProducts = computed(() => this.groupedProducts().newProductList);

  protected readonly product = computed(() => {
    const isAsked = ({ stripeProductId, concessionaryProducts }: Product) =>
      stripeProductId === this.productId() ||
      concessionaryProducts.some((row) => row.stripeProductId === this.productId());
    // In a preview, the product may be unsaved. Then it is only in the group that is passed to this page.
    const given = this.productGroup()?.linkedProducts.flatMap(({ product }) => product ?? []) ?? [];
    return given.find(isAsked) ?? this.loadedProducts()?.products.find(isAsked);
  });
  /** Whether to show a link to all products, because this page may have opened with only one of them. */
  protected readonly hasOtherProducts = computed(
    () =>
      !this.isAdminView() &&
      !this.previewFromProducts() &&
      !this.contactLabelOptions() &&
      this.offeredProducts().length > 1,
  );
  /** The type of product that a treasurer can create here if there is nothing to assign yet. */
  protected readonly creatableProduct = computed<'membership' | 'pass' | undefined>(() => {
    if (!this.isAdminView() || this.previewFromProducts() || !this.rights.rights().canManagePayments)
      return undefined;
    return this.onlyShowProductTypeId() === ProductType.Pass ? 'pass' : 'membership';
  });
  protected readonly picture = computed(() => {
    const media = this.group()?.clubMedia;
    return productPicture(this.isShowOptions() ? this.product()?.clubMedias : media ? [media] : []);
  });
  protected readonly justRegistered = inject(UserAccountService).justRegistered;
  private readonly destroyRef = inject(DestroyRef);
  private readonly teamChoice = signal<TeamChoice | undefined>(undefined);
  protected readonly memOptionsProducts = computed<MembershipOption[]>(() => {
    const product = this.product();
    if (!product) return [];

    const teams = new Set(
      this.contactLabels()?.flatMap((label) => (isLive(label) ? label.contactLabelId : [])),
    );
    const given = priceOptionsOf(product, true).filter(
      (option) => this.isAdminView() || !option.treasurerProduct || this.membershipAtPrice(option),
    );
    const options = given.map((option) => ({
      ...option,
      boughtContactLabelIds: option.boughtContactLabelIds.filter((id) => teams.has(id)),
    }));
    // The sale may have ended while the page was open. Members can still see the prices at which they have bought
    // something.
    const isOver = !isOnSale({ ...product, availableFromTimestamp: -1 });
    const isShown = this.isAdminView() || !!this.previewFromProducts() || !isOver;
    const offered = isShown ? options : options.filter((option) => this.membershipAtPrice(option));
    const chosen = offered.filter(({ stripeProductId }) => stripeProductId === this.selectedPriceId());
    return chosen.length ? chosen : offered;
  });
  /** The teams that the buyer can choose from, if the selected price is for several teams. */
  protected readonly contactLabelOptions = computed(() => {
    const [option, another] = this.memOptionsProducts();
    if (!this.selectedPriceId() || !option || another || option.boughtContactLabelIds.length < 2)
      return undefined;
    return (this.contactLabels() ?? []).filter(({ contactLabelId }) =>
      option.boughtContactLabelIds.includes(contactLabelId),
    );
  });
  protected readonly canBuy = computed(() => {
    const choice = this.teamChoice();
    return !!choice?.selectedTeamIds.length && !choice.disableButtonInfo && !this.previewFromProducts();
  });

  /**
   * Whether the member has loaded. This is a signal of its own, so that the registration isn't checked again with each
   * change of the member.
   */
  private readonly hasLoadedMember = computed(() => !!this.setMembershipFor());

  /** The id of the price that is being bought or assigned, or 0. */
  protected readonly inProgress = signal(0);

  constructor() {
    super();
    // Reset the value, because it only concerns this visit of the page.
    this.cps.personNeedingProduct.next(undefined);
    effect(() => {
      if (this.hasLoadedMember() && !this.isAdminView()) {
        untracked(() => void this.checkRegistration());
      }
    });
  }

  protected readonly buyOrPay = new Task(async (option: MembershipOption) => {
    const [member, season] = [this.setMembershipFor(), this.loadedProducts()?.season];
    if (!member || !season || this.previewFromProducts()) return;

    // Load the memberships again, because the other parent may have bought one since the page was opened.
    const held = await this.buying.getMemberships(member.userAccountId, season.clubSeasonId);
    if (!held) return this.membershipsOfMember.set(false);

    this.membershipsOfMember.set(held);
    const due = this.membershipAtPrice(option)?.dueInvoice;
    const replaced = held.find(({ replaceableInvoice }) => replaceableInvoice);
    if (!due && !(await this.confirmAnotherMembership(option, member, replaced))) return;

    this.inProgress.set(option.stripeProductId);
    const payment = due
      ? this.buying.payInvoice(due)
      : this.buying.buyProduct(option, member.userAccountId, replaced?.replaceableInvoice);
    const result = await payment.finally(() => this.inProgress.set(0));
    this.membershipsOfMember.reload();
    if (result === undefined) return this.refreshProduct();
    if (this.isInModal) return this.close({});
    await this.navigation.navigateBack(`${this.urlPrefix()}/payments`);
  });

  protected async openOwnMemberships(): Promise<void> {
    const { userAccountId } = this.currentUser();
    await this.navigation.navigateForward(`${this.urlPrefix()}/payments/membership/${userAccountId}`);
  }

  /** The beginning of the URLs. During the registration, the pages for payments have URLs outside of the app's tabs. */
  private urlPrefix(): string {
    return this.router.url.startsWith('/app/') ? '/app' : '';
  }

  private async refreshProduct(): Promise<void> {
    const product = this.product();
    const now = product && (await this.cps.soldNow(product));
    if (!now) return;
    this.seasonProducts.update(
      (known) =>
        known && {
          ...known,
          products: known.products.map((one) => (one.stripeProductId === now.stripeProductId ? now : one)),
        },
    );
  }

  protected membershipAtPrice({ stripeProductId: id }: Pick<MembershipOption, 'stripeProductId'>) {
    return this.heldMemberships().find(({ stripeProductId }) => stripeProductId === id);
  }

  /** The membership that the member already has for a product, at any of its prices. */
  protected membershipForProduct(product: Product) {
    return [product, ...product.concessionaryProducts]
      .map((row) => this.membershipAtPrice(row))
      .find(Boolean);
  }

  /** Returns to the payments, from where new members can continue without paying. */
  protected async payLater(): Promise<void> {
    await this.navigation.navigateBack('/payments');
  }

  protected payForTeams(): void {
    const [option] = this.memOptionsProducts();
    if (option) {
      void this.buyOrPay.run({ ...option, selectedContactLabelIds: this.teamChoice()?.selectedTeamIds });
    }
  }

  protected setTeamChoice(choice: TeamChoice): void {
    this.teamChoice.set(choice);
  }

  protected showAllProducts(): Promise<void> {
    return this.openStep({});
  }

  protected async createProduct(kind: 'membership' | 'pass'): Promise<void> {
    if (await this.modals.open(productEditor, { productInput: kind }, sidePanel)) {
      this.seasonProducts.reload();
    }
  }

  /** Assigns the product to the member, or to all selected members. */
  protected async setMembership(option: MembershipOption): Promise<void> {
    const season = this.loadedProducts()?.season;
    const member = this.setMembershipFor();
    const people = this.multiSelect() ? this.selectedUsers() : member ? [member] : [];
    if (!season || !people.length || this.inProgress()) return;

    const wish = await this.setting.confirmAssignment(option, people);
    if (!wish) return;

    const { clubSeasonId } = season;
    this.inProgress.set(option.stripeProductId);
    try {
      if (this.multiSelect()) {
        const shown = this.cps.shownInvoices();
        const made = await this.setting.assignToMembers(option, people, clubSeasonId, wish.notify, shown);
        // If no member got the product, the user can try again.
        return await (made.size ? this.returnOutcome({ byMember: made }) : this.refreshProduct());
      }
      const invoices = await this.setting.assignToMember(option, people[0]!, {
        clubSeasonId,
        notify: wish.notify,
        invoices: this.invoices(),
      });
      await (invoices ? this.returnOutcome({ invoices }) : this.refreshProduct());
    } finally {
      this.inProgress.set(0);
    }
  }

  protected async showOptions({ stripeProductId, stripeProductTypeId }: Product): Promise<void> {
    const isOnCard: number[] = [ProductType.Pass, ProductType.Merchandise];
    if (!this.isAdminView() && isOnCard.includes(stripeProductTypeId)) {
      return void (await this.navigation.navigateForward(
        `${this.urlPrefix()}/payments/pass/${stripeProductId}`,
      ));
    }
    await this.openStep({ stripeProductId });
  }

  /** Closes a group that was opened on this page. */
  protected readonly closeGroup = computed(() =>
    this.openedGroup() ? () => this.openedGroup.set(undefined) : undefined,
  );

  protected async openProductGroup(group: ProductGroup): Promise<void> {
    if (this.stack) {
      await this.openStep({ productGroup: group });
    } else {
      this.openedGroup.set(group);
    }
  }

  protected async showGroupOptions({ stripeProductId: detail, boughtContactLabelIds }: MembershipOption) {
    if (this.isAdminView() || boughtContactLabelIds.length < 2 || this.contactLabelOptions()) return;
    await this.openStep({ stripeProductId: this.productId(), detail });
  }

  /** Opens the next step: in a modal as another page, and otherwise at its own URL. */
  private async openStep(next: Partial<MembershipInputs>): Promise<void> {
    const targetUserAccountId = Number(this.targetUserAccountId() ?? 0);
    if (this.stack) {
      const inputs: MembershipInputs = {
        targetUserAccountId,
        adminView: this.isAdminView(),
        invoices: this.invoices(),
        callBack: this.callBack(),
        clubSeason: this.loadedProducts()?.season,
        multiSelect: this.multiSelect(),
        previewFromProducts: this.previewFromProducts(),
        ...(this.previewFromProducts() && { productGroup: this.productGroup() }),
        ...next,
      };
      await this.stack.push(await membershipPurchase(), inputs);
      return;
    }
    const { stripeProductId, detail } = next;
    const path = [targetUserAccountId, stripeProductId, detail].filter(Boolean).join('/');
    await this.navigation.navigateForward(`${this.urlPrefix()}/payments/membership/${path}`);
  }

  private async returnOutcome(outcome: MembershipOutcome): Promise<void> {
    const callBack = this.callBack();
    if (callBack) {
      callBack(outcome);
    } else {
      await this.close(outcome);
    }
  }

  /** Asks whether the member really wants another membership, because most members need only one. */
  private async confirmAnotherMembership(
    option: MembershipOption,
    { firstName }: Contact,
    replaced?: InvoicedMembership,
  ): Promise<boolean> {
    if (option.stripeProductTypeId !== ProductType.Membership) return true;
    // The new membership would replace one that the member has arranged to pay later or monthly.
    if (replaced?.replaceableInvoice && (!replaced.dueInvoice || this.hasSpecialPrice(replaced))) {
      const format = (amount: number) => this.money.format(amount, this.currentClub().currency);
      return this.alerts.confirm(
        'payments.memberships.instead',
        this.language.text('payments.memberships.insteadText', {
          name: firstName,
          held: replaced.title,
          due: format(amountDue(replaced.replaceableInvoice)),
          title: option.title,
          price: format(option.cost),
        }),
        'payments.memberships.buyNow',
      );
    }
    const kept = this.heldMemberships().find(({ replaceableInvoice }) => !replaceableInvoice);
    if (!kept) return true;
    return this.alerts.confirm(
      'payments.memberships.another',
      this.language.text('payments.memberships.anotherText', {
        name: firstName,
        held: kept.title,
        title: option.title,
      }),
      'payments.memberships.buyNow',
    );
  }

  /**
   * Whether a treasurer has given the member a special price. The member would lose it with another membership, and
   * only a treasurer could restore it.
   */
  private hasSpecialPrice({ replaceableInvoice, stripeProductId: id }: InvoicedMembership): boolean {
    const prices = this.loadedProducts()?.products.flatMap((product) => priceOptionsOf(product, true)) ?? [];
    const isAssigned = prices.some((one) => one.treasurerProduct && one.stripeProductId === id);
    return isAssigned || (replaceableInvoice?.amendedAmountTimestamp ?? -1) > 0;
  }

  /** Closes this page and opens the registration form, if the club requires it before a payment. */
  private async checkRegistration(): Promise<void> {
    const [club, member] = [this.currentClub(), this.setMembershipFor()];
    if (!club.registrationSettings?.['registrationCompulsory'] || !member) return;

    const desk = await this.registration.desk();
    if (!(await desk?.checkRegistrationRequired(member.userAccountId, club))) return;
    // The user may have left the page meanwhile.
    if (this.destroyRef.destroyed) return;

    await this.navigation.pop();
    if (await this.alerts.confirm('Answers required', 'payments.memberships.answersRequired', 'Continue')) {
      await this.registration.openRegistrationForm();
    }
  }
}
