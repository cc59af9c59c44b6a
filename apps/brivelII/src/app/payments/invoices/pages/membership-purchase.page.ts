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
import { getTeamIds, isActiveProduct, isInTeamAsParent } from '../../products/data/offered-products';
import { getSellableIds } from '../../products/data/ordered-options';
import { ProductGroupService } from '../../products/data/product-group.service';
import { getProductPictureUrl } from '../../products/data/product-picture';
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
  private readonly products = inject(ClubProductsService);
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
  protected readonly selectedUsers = toSignal(this.products.getSelectedUsers(), { initialValue: [] });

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
    const requestedId = Number(this.targetUserAccountId() ?? 0);
    const { userAccountId, dependants } = this.currentUser();
    const familyIds = [userAccountId, ...relativeIds(dependants, this.currentClub().addressBookId)];
    const isForFamily = familyIds.includes(requestedId);
    const isAllowed = isForFamily || this.rights.rights().canManagePayments || this.isAdminView();
    return requestedId > 0 && isAllowed ? requestedId : undefined;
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
    loader: async ({ params: memberId }) => {
      const contacts = await this.addressBook.getMissingContact(memberId);
      return contacts.length > 0;
    },
  });
  protected readonly hasDependants = computed(
    () => relativeIds(this.currentUser().dependants, this.currentClub().addressBookId).length > 0,
  );
  /** Whether to show for whom the product is. If the user has no children, it can only be for the user. */
  protected readonly showsMember = computed(() => {
    const member = this.setMembershipFor();
    if (!member || this.multiSelect() || this.previewFromProducts()) return false;

    const isSomebodyElse = member.userAccountId !== this.currentUser().userAccountId;
    return isSomebodyElse || this.hasDependants();
  });

  protected readonly seasonProducts = resource({
    params: shallowEqualComputed(() => ({ club: this.currentClub().club, clubSeason: this.clubSeason() })),
    loader: async ({ params: { clubSeason } }) => {
      const season = clubSeason ?? (await this.products.getCurrentClubSeason());
      if (!season) return season;

      const [products, groups] = await Promise.all([
        this.products.getCachedProducts(season.clubSeasonId),
        this.groups.getClubProductGroups(season.clubSeasonId),
      ]);
      if (!products) return products;
      return { season, products, groups: (groups && groups.productGroups) || [] };
    },
  });
  protected readonly loadedProducts = computed(() => this.seasonProducts.value() || undefined);

  /** Other products that the club offers together with memberships. Passes that the member already has are left out. */
  private readonly additionalProducts = resource({
    params: shallowEqualComputed(() => (this.isAdminView() ? undefined : this.setMembershipFor())),
    loader: ({ params }) => this.paymentUtils.getProductsToDisplay(params, 'membershipOptions'),
  });
  private readonly personNeedingProduct = this.products.personNeedingProduct.value;
  /** The memberships that the member needs, if they have opened this page to buy one of these. */
  private readonly requiredProducts = computed(() => {
    const person = this.personNeedingProduct;
    if (!person || this.isAdminView()) return undefined;

    const isThisMember = person.id === this.setMembershipFor()?.userAccountId;
    return isThisMember ? person.productsRequired : undefined;
  });
  /** The group of products that is open on this page. In a modal, groups open as another page. */
  private readonly openedGroup = signal<ProductGroup | undefined>(undefined);
  protected readonly group = computed(() => this.productGroup() ?? this.openedGroup() ?? this.onlyGroup());
  /** The group of all memberships that the member needs, if they are in a single one. */
  private readonly onlyGroup = computed(() => {
    const groups = this.loadedProducts()?.groups;
    const requiredProducts = this.requiredProducts();
    if (!groups || !requiredProducts) return undefined;

    const { matchedGroups, newProductList } = removeMatchingProducts(groups, requiredProducts, {
      trim: true,
    });
    const isInOneGroup = matchedGroups.length === 1 && !newProductList.length;
    return isInOneGroup ? matchedGroups[0] : undefined;
  });
  private readonly offeredProducts = computed<Product[]>(() => {
    const group = this.group();
    if (group) return this.productsInGroup(group);

    const requiredProducts = this.requiredProducts();
    if (requiredProducts) return requiredProducts;

    const member = this.setMembershipFor();
    if (this.isAdminView()) return this.productsForSale();
    return member ? this.productsForMember(member) : [];
  });

  private productsInGroup(group: ProductGroup): Product[] {
    const products = this.loadedProducts()?.products ?? [];
    return group.linkedProducts.flatMap((linkedProduct) => {
      const isLinked = ({ stripeProductId }: Product) => stripeProductId === linkedProduct.stripeProductId;
      return linkedProduct.product ?? products.find(isLinked) ?? [];
    });
  }

  /** The products of the requested type that the club sells now. */
  private productsForSale(): Product[] {
    const products = this.loadedProducts()?.products ?? [];
    const typeId = this.onlyShowProductTypeId() ?? ProductType.Membership;
    return products.filter((product) => isActiveProduct(product) && product.stripeProductTypeId === typeId);
  }

  private productsForMember(member: Contact): Product[] {
    // What the club offers to a team isn't for the parents of its players.
    const ownLabels = member.addressLabels?.filter((label) => !isInTeamAsParent(label));
    const labelIds = getTeamIds(ownLabels, this.contactLabels());
    const memberships = this.productsForSale().filter((product) =>
      isOfferedToMember(product, labelIds, ageOf(member.dob)),
    );
    const additionalProducts = (this.additionalProducts.hasValue() && this.additionalProducts.value()) || [];
    return [...memberships, ...additionalProducts];
  }
  /** The member's memberships for this season, including unpaid ones. */
  private readonly membershipsOfMember = resource({
    params: shallowEqualComputed(() => {
      const member = this.setMembershipFor();
      const season = this.loadedProducts()?.season;
      if (!member || !season || this.isAdminView()) return undefined;
      return { memberId: member.userAccountId, clubSeasonId: season.clubSeasonId };
    }),
    loader: ({ params: { memberId, clubSeasonId } }) => this.buying.getMemberships(memberId, clubSeasonId),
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

    const isRequested = this.membershipsOfMember.status() !== 'idle';
    const hasMemberships = this.membershipsOfMember.hasValue() && !!this.membershipsOfMember.value();
    return isRequested && !hasMemberships ? this.membershipsOfMember : undefined;
  });
  private readonly groupedProducts = computed(() => {
    const products = this.offeredProducts();
    if (this.group() || this.isAdminView()) return { matchedGroups: [], newProductList: products };

    const groups = this.loadedProducts()?.groups ?? [];
    return removeMatchingProducts(groups, products, { trim: true });
  });
  protected readonly matchedProductGroups = computed(() => this.groupedProducts().matchedGroups);
  protected readonly memProducts = computed(() => this.groupedProducts().newProductList);

  protected readonly product = computed(() => {
    const productId = this.productId();
    const isRequested = (product: Product) => getSellableIds(product).includes(productId);
    // In a preview, the product may be unsaved. Then it is only in the group that is passed to this page.
    const linkedProducts = this.productGroup()?.linkedProducts ?? [];
    const previewedProducts = linkedProducts.flatMap(({ product }) => product ?? []);
    return previewedProducts.find(isRequested) ?? this.loadedProducts()?.products.find(isRequested);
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
    const canCreate = this.isAdminView() && this.rights.rights().canManagePayments;
    if (!canCreate || this.previewFromProducts()) return undefined;
    return this.onlyShowProductTypeId() === ProductType.Pass ? 'pass' : 'membership';
  });
  protected readonly picture = computed(() => {
    if (this.isShowOptions()) return getProductPictureUrl(this.product()?.clubMedias);

    const groupMedia = this.group()?.clubMedia;
    return getProductPictureUrl(groupMedia ? [groupMedia] : []);
  });
  protected readonly justRegistered = inject(UserAccountService).justRegistered;
  private readonly destroyRef = inject(DestroyRef);
  private readonly teamChoice = signal<TeamChoice | undefined>(undefined);
  protected readonly memOptionsProducts = computed<MembershipOption[]>(() => {
    const product = this.product();
    if (!product) return [];

    const options = this.visibleOptions(product);
    const selectedOptions = options.filter(
      ({ stripeProductId }) => stripeProductId === this.selectedPriceId(),
    );
    return selectedOptions.length ? selectedOptions : options;
  });

  /** The prices at which this user can buy or assign a product, and those at which the member has bought it. */
  private visibleOptions(product: Product): MembershipOption[] {
    // The sale may have ended while the page was open.
    const isSaleOver = !isOnSale({ ...product, availableFromTimestamp: -1 });
    const isAvailable = this.isAdminView() || !!this.previewFromProducts() || !isSaleOver;
    const canChoose = (option: MembershipOption) =>
      isAvailable && (this.isAdminView() || !option.treasurerProduct);
    return priceOptionsOf(product, true)
      .filter((option) => canChoose(option) || this.membershipAtPrice(option))
      .map((option) => this.withExistingTeams(option));
  }

  /** Leaves out the teams that no longer exist, because nobody can join them. */
  private withExistingTeams(option: MembershipOption): MembershipOption {
    const existingLabels = (this.contactLabels() ?? []).filter((label) => isLive(label));
    const existingIds = new Set(existingLabels.map(({ contactLabelId }) => contactLabelId));
    const boughtContactLabelIds = option.boughtContactLabelIds.filter((id) => existingIds.has(id));
    return { ...option, boughtContactLabelIds };
  }
  /** The teams that the buyer can choose from, if the selected price is for several teams. */
  protected readonly contactLabelOptions = computed(() => {
    const options = this.memOptionsProducts();
    const selectedOption = this.selectedPriceId() && options.length === 1 ? options[0] : undefined;
    const teamIds = selectedOption?.boughtContactLabelIds ?? [];
    if (teamIds.length < 2) return undefined;
    return (this.contactLabels() ?? []).filter(({ contactLabelId }) => teamIds.includes(contactLabelId));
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
    // The page that opened this one has stored the person in the service. Remove them there, so that a later visit
    // doesn't use them.
    this.products.personNeedingProduct.next(undefined);
    effect(() => {
      if (this.hasLoadedMember() && !this.isAdminView()) {
        untracked(() => void this.checkRegistration());
      }
    });
  }

  protected readonly buyOrPay = new Task(async (option: MembershipOption) => {
    const member = this.setMembershipFor();
    const season = this.loadedProducts()?.season;
    if (!member || !season || this.previewFromProducts()) return;

    // Load the memberships again, because the other parent may have bought one since the page was opened.
    const memberships = await this.buying.getMemberships(member.userAccountId, season.clubSeasonId);
    this.membershipsOfMember.set(memberships);
    if (!memberships) return;

    const dueInvoice = this.membershipAtPrice(option)?.dueInvoice;
    const replaced = memberships.find(({ replaceableInvoice }) => replaceableInvoice);
    const isConfirmed = !!dueInvoice || (await this.confirmAnotherMembership(option, member, replaced));
    if (!isConfirmed) return;

    this.inProgress.set(option.stripeProductId);
    const payment = dueInvoice
      ? this.buying.payInvoice(dueInvoice)
      : this.buying.buyProduct(option, member.userAccountId, replaced?.replaceableInvoice);
    const result = await payment.finally(() => this.inProgress.set(0));
    this.membershipsOfMember.reload();
    if (result === undefined) {
      await this.refreshProduct();
    } else if (this.isInModal) {
      await this.close({});
    } else {
      await this.navigation.navigateBack(`${this.urlPrefix()}/payments`);
    }
  });

  protected async openOwnMemberships(): Promise<void> {
    const { userAccountId } = this.currentUser();
    await this.navigation.navigateForward(`${this.urlPrefix()}/payments/membership/${userAccountId}`);
  }

  /** The beginning of the URLs. During the registration, the pages for payments have URLs outside of the app's tabs. */
  private urlPrefix(): string {
    return this.router.url.startsWith('/app/') ? '/app' : '';
  }

  /** Loads the product again, because its price may have changed. */
  private async refreshProduct(): Promise<void> {
    const product = this.product();
    if (!product) return;

    const currentProduct = await this.products.reloadProduct(product);
    if (!currentProduct) return;

    this.seasonProducts.update((loaded) => {
      if (!loaded) return loaded;

      const products = loaded.products.map((other) =>
        other.stripeProductId === currentProduct.stripeProductId ? currentProduct : other,
      );
      return { ...loaded, products };
    });
  }

  /** The membership that the member already has at this price. */
  protected membershipAtPrice(price: Pick<MembershipOption, 'stripeProductId'>) {
    return this.heldMemberships().find(({ stripeProductId }) => stripeProductId === price.stripeProductId);
  }

  /** The membership that the member already has for a product, at any of its prices. */
  protected membershipForProduct(product: Product) {
    const prices = [product, ...product.concessionaryProducts];
    const memberships = prices.map((price) => this.membershipAtPrice(price));
    return memberships.find((membership) => !!membership);
  }

  /** Returns to the payments, from where new members can continue without paying. */
  protected async payLater(): Promise<void> {
    await this.navigation.navigateBack('/payments');
  }

  protected payForTeams(): void {
    const [option] = this.memOptionsProducts();
    if (option) {
      const selectedContactLabelIds = this.teamChoice()?.selectedTeamIds;
      void this.buyOrPay.run({ ...option, selectedContactLabelIds });
    }
  }

  protected setTeamChoice(choice: TeamChoice): void {
    this.teamChoice.set(choice);
  }

  protected showAllProducts(): Promise<void> {
    return this.openStep({});
  }

  protected async createProduct(productInput: 'membership' | 'pass'): Promise<void> {
    const product = await this.modals.open(productEditor, { productInput }, sidePanel);
    if (product) {
      this.seasonProducts.reload();
    }
  }

  /** Assigns the product to the member, or to all selected members. */
  protected async setMembership(option: MembershipOption): Promise<void> {
    const season = this.loadedProducts()?.season;
    const members = this.membersToAssign();
    if (!season || !members.length || this.inProgress()) return;

    const answer = await this.setting.confirmAssignment(option, members);
    if (!answer) return;

    this.inProgress.set(option.stripeProductId);
    try {
      const outcome = await this.assignProduct(option, members, season.clubSeasonId, answer.notify);
      // If no member got the product, the user can try again.
      await (outcome ? this.returnOutcome(outcome) : this.refreshProduct());
    } finally {
      this.inProgress.set(0);
    }
  }

  private membersToAssign(): Contact[] {
    if (this.multiSelect()) return this.selectedUsers();

    const member = this.setMembershipFor();
    return member ? [member] : [];
  }

  /** Returns the new invoices, or undefined if no member got the product. */
  private async assignProduct(
    option: MembershipOption,
    members: Contact[],
    clubSeasonId: number,
    notify: boolean,
  ): Promise<MembershipOutcome | undefined> {
    if (this.multiSelect()) {
      const listedIds = this.products.selectedInvoiceIds();
      const byMember = await this.setting.assignToMembers(option, members, clubSeasonId, notify, listedIds);
      return byMember.size ? { byMember } : undefined;
    }
    const settings = { clubSeasonId, notify, invoices: this.invoices() };
    const invoices = await this.setting.assignToMember(option, members[0]!, settings);
    return invoices ? { invoices } : undefined;
  }

  protected async showOptions({ stripeProductId, stripeProductTypeId }: Product): Promise<void> {
    const typesWithOwnPage: number[] = [ProductType.Pass, ProductType.Merchandise];
    const hasOwnPage = !this.isAdminView() && typesWithOwnPage.includes(stripeProductTypeId);
    if (hasOwnPage) {
      await this.navigation.navigateForward(`${this.urlPrefix()}/payments/pass/${stripeProductId}`);
    } else {
      await this.openStep({ stripeProductId });
    }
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

  /** Opens the step in which the buyer chooses teams, if the price is for several ones. */
  protected async showGroupOptions(option: MembershipOption): Promise<void> {
    const isTeamStepOpen = !!this.contactLabelOptions();
    const hasSeveralTeams = option.boughtContactLabelIds.length > 1;
    if (hasSeveralTeams && !isTeamStepOpen && !this.isAdminView()) {
      await this.openStep({ stripeProductId: this.productId(), detail: option.stripeProductId });
    }
  }

  /** Opens the next step: in a modal as another page, and otherwise at its own URL. */
  private async openStep(nextInputs: Partial<MembershipInputs>): Promise<void> {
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
        ...nextInputs,
      };
      const page = await membershipPurchase();
      await this.stack.push(page, inputs);
    } else {
      const ids = [targetUserAccountId, nextInputs.stripeProductId, nextInputs.detail].filter(Boolean);
      await this.navigation.navigateForward(`${this.urlPrefix()}/payments/membership/${ids.join('/')}`);
    }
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
    member: Contact,
    replaced?: InvoicedMembership,
  ): Promise<boolean> {
    if (option.stripeProductTypeId !== ProductType.Membership) return true;

    const replacedInvoice = replaced?.replaceableInvoice;
    // The member has already arranged to pay this membership later or monthly.
    const hasArrangement = !!replaced && (!replaced.dueInvoice || this.hasSpecialPrice(replaced));
    if (replacedInvoice && hasArrangement) {
      return this.confirmReplacement(option, member, replaced.title, replacedInvoice);
    }
    const otherMembership = this.heldMemberships().find(({ replaceableInvoice }) => !replaceableInvoice);
    return otherMembership ? this.confirmSecondMembership(option, member, otherMembership.title) : true;
  }

  private confirmReplacement(
    option: MembershipOption,
    member: Contact,
    replacedTitle: string,
    replacedInvoice: Invoice,
  ): Promise<boolean> {
    const formatAmount = (amount: number) => this.money.format(amount, this.currentClub().currency);
    const text = this.language.text('payments.memberships.insteadText', {
      name: member.firstName,
      held: replacedTitle,
      due: formatAmount(amountDue(replacedInvoice)),
      title: option.title,
      price: formatAmount(option.cost),
    });
    return this.alerts.confirm('payments.memberships.instead', text, 'payments.memberships.buyNow');
  }

  private confirmSecondMembership(
    option: MembershipOption,
    member: Contact,
    currentTitle: string,
  ): Promise<boolean> {
    const text = this.language.text('payments.memberships.anotherText', {
      name: member.firstName,
      held: currentTitle,
      title: option.title,
    });
    return this.alerts.confirm('payments.memberships.another', text, 'payments.memberships.buyNow');
  }

  /**
   * Whether a treasurer has given the member a special price. The member would lose it with another membership, and
   * only a treasurer could restore it.
   */
  private hasSpecialPrice({ replaceableInvoice, stripeProductId }: InvoicedMembership): boolean {
    const products = this.loadedProducts()?.products ?? [];
    const prices = products.flatMap((product) => priceOptionsOf(product, true));
    const isTreasurerPrice = prices.some(
      (price) => price.treasurerProduct && price.stripeProductId === stripeProductId,
    );
    const isAmountChanged = (replaceableInvoice?.amendedAmountTimestamp ?? -1) > 0;
    return isTreasurerPrice || isAmountChanged;
  }

  /** Closes this page and opens the registration form, if the club requires it before a payment. */
  private async checkRegistration(): Promise<void> {
    const club = this.currentClub();
    const member = this.setMembershipFor();
    const isRegistrationRequired = !!club.registrationSettings?.['registrationCompulsory'];
    if (!isRegistrationRequired || !member) return;

    const registrationDesk = await this.registration.loadDesk();
    const hasMissingAnswers = await registrationDesk?.checkRegistrationRequired(member.userAccountId, club);
    // The user may have left the page meanwhile.
    if (!hasMissingAnswers || this.destroyRef.destroyed) return;

    await this.navigation.pop();
    const isConfirmed = await this.alerts.confirm(
      'Answers required',
      'payments.memberships.answersRequired',
      'Continue',
    );
    if (isConfirmed) {
      await this.registration.openRegistrationForm();
    }
  }
}
