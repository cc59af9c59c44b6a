/*
 * Shows the overview of a product and coordinates the pages that edit its parts. The product
 * signal is the working copy: opening a part hands a copy to the form service, and returning to
 * the overview merges what the service then holds back into the signal. Reordering, renaming and
 * display options change the signal directly. The overview runs either in a modal or as a routed
 * page, which decides how it closes and whether the saved product is passed to an opener.
 */
import { NgComponentOutlet } from '@angular/common';
import { Component, computed, effect, inject, input, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { tryGoBack, wasOpenedFrom } from '@app/shared/data/go-back';
import { lazySignal } from '@app/shared/data/lazy-signal';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { planTotal } from '@common/invoices';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ConcessionType, Price, Product, ProductDisplayOptions } from '@common/wire/payments/products';
import type { ReorderEndCustomEvent } from '@ionic/angular';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { priceOptionsOf } from '../../invoices/data/membership-options';
import { teamsToJoin } from '../../invoices/invoices.screens';
import { ExplainComponent } from '../components/explain.component';
import { StepHeaderComponent } from '../components/step-header.component';
import { ClubProductsService } from '../data/club-products.service';
import { isActiveConcession } from '../data/concession-rows';
import { copyPaymentTermsToConcessions } from '../data/new-product';
import { getOptionName, getPriceOptions } from '../data/ordered-options';
import { isProductId, ProductEditingService, type ProductSetup } from '../data/product-editing.service';
import { ProductFormService } from '../data/product-form.service';
import { iconByType, kindIcons, typeByInput, type ProductKey } from '../data/product-kinds';
import { getThumbnailUrl, sortPictures } from '../data/product-picture';
import { ProductPreviewService } from '../data/product-preview.service';
import { ProductTeamsService } from '../data/product-teams.service';
import { chooseConcession, type ProductInput } from '../products.screens';
import { ConcessionsComponent } from './concessions.page';
import { ProductDetailsComponent } from './product-details.page';
import { ProductPaymentDetailsComponent } from './product-payment-details.page';
import { ProductTeamsComponent } from './product-teams.page';
import { PromoteProductComponent } from './promote-product.page';

type Step = 'clubProducts' | 'clubPayments' | 'setTeams' | 'editConcession' | 'promote';

/** The overview of a product in its editor. Each part opens a page of its own, but the product is only saved here. */
@Component({
  selector: 'app-manage-product',
  imports: [
    ionic,
    DateTimePipe,
    ExplainComponent,
    MoneyPipe,
    NgComponentOutlet,
    NotLoadedComponent,
    StepHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './manage-product.page.html',
  styleUrls: ['./product-steps.css', './manage-product.page.css'],
})
export class ManageProductPage extends ModalScreen<Product> {
  private readonly products = inject(ClubProductsService);
  private readonly editing = inject(ProductEditingService);
  private readonly forms = inject(ProductFormService);
  private readonly modals = inject(ModalService);
  private readonly productTeams = inject(ProductTeamsService);
  private readonly navigation = inject(NavController);
  private readonly previews = inject(ProductPreviewService);
  private readonly resolution = inject(ResolutionService);
  private readonly router = inject(Router);
  private readonly stack = inject(IonNav);
  /**
   * Without a surrounding modal the token is null, so this is false and leaving the editor means
   * navigating.
   */
  protected readonly inModal = !!inject(IonModalToken, { optional: true });

  /**
   * Holds either the id of a product or the kind of a new one. If it is missing, `setupPage` falls
   * back to 'newProduct'.
   */
  readonly productInput = input<string | ProductInput>();
  readonly event = input<Partial<EventFixture>>();
  readonly fromFixture = input(false);

  protected readonly iconByType = iconByType;
  protected readonly planTotal = planTotal;
  protected readonly promotionPlaces = ['paymentPage', 'checkout', 'newsfeed', 'membershipOptions'] as const;

  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  /**
   * Stays undefined until the setup has loaded. Most methods return early in that case.
   */
  protected readonly product = signal<Product | undefined>(undefined);
  /** Whether the user has confirmed changes on one of the editor's pages. */
  protected readonly paymentsTouched = signal(false);
  protected readonly reordering = signal(false);

  /**
   * Only a different input loads the product again. The product is stored in its own signal, and
   * the resource merely tells whether the setup has worked.
   */
  protected readonly setup = resource({
    params: shallowEqualComputed(() => ({ asked: this.productInput() })),
    loader: ({ params: { asked } }) => this.setupPage(asked),
  });
  /**
   * A rejected request ends up here, whereas a product that no longer exists is a normal result,
   * 'gone'.
   */
  protected readonly hasLoadingFailed = computed(() => !!this.setup.error());
  protected readonly isProductMissing = computed(
    () => this.setup.hasValue() && this.setup.value() === 'gone',
  );
  /**
   * Looks at what the editor was opened with, while `isSaved` looks at the product itself.
   */
  protected readonly hasProductId = computed(() => isProductId(this.productInput() ?? ''));
  /**
   * Starts with empty lists, so that the computed values and the template can read it before
   * anything has loaded.
   */
  private readonly editorData = signal<Omit<ProductSetup, 'product'>>({
    productTypes: [],
    allContactLabels: [],
    stripeConcessions: [],
  });
  /**
   * A missing product or id counts as -1, which means not saved.
   */
  protected readonly isSaved = computed(() => (this.product()?.stripeProductId ?? -1) > 0);
  protected readonly typeKey = computed<ProductKey | undefined>(() => this.product()?.productType?.key);
  protected readonly concessions = computed(
    () => this.product()?.concessionaryProducts.filter(isActiveConcession) ?? [],
  );
  /**
   * The title of the current season is at hand. For another season it is loaded by an effect, so
   * it can be empty for a moment.
   */
  protected readonly seasonTitle = computed(() => {
    const productSeasonId = this.product()?.clubSeasonId;
    const { currentSeason } = this.editorData();
    const isInCurrentSeason = currentSeason?.clubSeasonId === productSeasonId;
    return isInCurrentSeason ? currentSeason?.title : this.otherSeasonTitle();
  });
  private readonly otherSeasonTitle = signal('');
  protected readonly selectedTeams = computed(() => this.getTeamNames(this.product()?.contactLabelIds));
  protected readonly boughtTeams = computed(() => this.getTeamNames(this.product()?.boughtContactLabelIds));
  protected readonly isSpecial = computed(
    () => this.productTeams.isSpecial(this.currentClub()) && this.typeKey() === 'membership',
  );
  protected readonly options = computed(() => getPriceOptions(this.product()));
  /** The component that shows a membership as members will see it. */
  protected readonly buyersCard = lazySignal(teamsToJoin);
  /**
   * Follows the order of `options`, so the cards match the sorted list. An option without a
   * counterpart among the membership options returns an empty array, which `flatMap` drops.
   */
  protected readonly buyersCardInputs = computed(() => {
    const product = this.product();
    const membershipOptions = product ? priceOptionsOf(product, true) : [];
    const currentClub = this.currentClub();
    return this.options().flatMap(({ stripeProductId }) => {
      const option = membershipOptions.find((one) => one.stripeProductId === stripeProductId);
      return option ? { currentClub, previewFromProducts: true, product: option } : [];
    });
  });
  /**
   * The negated comparison also catches a concession whose id is missing, not just 0 or -1.
   */
  protected readonly unSavedConcessions = computed(() =>
    this.concessions().some(({ stripeProductId }) => !(stripeProductId > 0)),
  );
  protected readonly selectedPlaces = computed(() =>
    this.promotionPlaces.filter((place) => this.product()?.displayOptions?.[place]),
  );
  protected readonly pictures = computed(() => sortPictures(this.product()?.clubMedias));
  /**
   * A new product has to get a type and a title on the details page before it can be saved.
   */
  protected readonly canSave = computed(() => !!this.typeKey() && !!this.product()?.title);

  protected readonly save = new Task(() => this.saveProduct());

  constructor() {
    super();
    addIcons({ ...kindIcons });
    // Starts with an empty form service, so that nothing it may still hold is taken for a change
    // to this product.
    this.forms.reset();
    // Keeps the service informed of the working copy. `back` relies on this, since it calls
    // `confirmDiscard` without passing a product.
    effect(() => this.forms.editedProduct.set(this.product()));
    effect(() => {
      const productSeasonId = this.product()?.clubSeasonId ?? -1;
      const currentSeasonId = this.editorData().currentSeason?.clubSeasonId;
      // Products without a season have an id of 0 or less and need no request; neither does the
      // current season, whose title is already known.
      if (productSeasonId > 0 && productSeasonId !== currentSeasonId) {
        void this.loadSeasonTitle(productSeasonId);
      }
    });
  }

  /** Applies the changes when the user returns from one of the editor's pages. */
  ionViewWillEnter(): void {
    const changedProduct = this.forms.fullProduct.value;
    const product = this.product();
    // On the first entry no product has loaded yet. The comparison by identity skips the merge if
    // the service still holds the very object that is shown.
    if (!product || !changedProduct || changedProduct === product) return;

    const isChangedProductSaved = changedProduct.stripeProductId > 0;
    const isOtherProduct = changedProduct.stripeProductId !== product.stripeProductId;
    // Another product has been opened in the editor meanwhile.
    if (isChangedProductSaved && isOtherProduct) {
      void this.leaveEditor();
      return;
    }

    this.paymentsTouched.set(true);
    // A page may hand back a product without a season. In that case the season chosen earlier is
    // kept instead of being overwritten by an id such as -1.
    const hasSeason = changedProduct.clubSeasonId > 0;
    const clubSeasonId = hasSeason ? changedProduct.clubSeasonId : product.clubSeasonId;
    // The changed fields win over the present ones, with the season as the exception. Copying the
    // payment terms comes last, so that it works on the merged product.
    this.product.set(copyPaymentTermsToConcessions({ ...product, ...changedProduct, clubSeasonId }));
  }

  /** Opens one of the editor's pages. */
  protected async handleNav(step: Step, isAnimated = true): Promise<void> {
    const product = this.product();
    if (!product) return;

    // The pages get the product through the form service and not as an input, so it has to be
    // there before the push. Display options are filled in as an empty object for products that
    // have none.
    this.forms.fullProduct.next({ ...product, displayOptions: product.displayOptions ?? {} });
    const { stripeConcessions, allContactLabels } = this.editorData();
    const productType = this.typeKey() ?? '';
    switch (step) {
      case 'clubProducts':
        await this.openDetails(isAnimated);
        break;
      case 'clubPayments':
        await this.stack.push(ProductPaymentDetailsComponent, {});
        break;
      case 'setTeams':
        await this.stack.push(ProductTeamsComponent, { allContactLabels, productType });
        break;
      case 'editConcession':
        await this.openConcessions(stripeConcessions, allContactLabels);
        break;
      case 'promote':
        await this.stack.push(PromoteProductComponent, { isInPass: productType === 'pass' });
        break;
    }
  }

  private async openDetails(isAnimated: boolean): Promise<void> {
    const { currentSeason, productTypes } = this.editorData();
    // When the editor was opened for a type, `initialType` passes that type on to the details
    // page. The event and the fixture flag are also just handed through.
    const inputs = {
      currentSeason,
      productTypes,
      event: this.event(),
      fromFixture: this.fromFixture(),
      initialType: typeByInput[this.productInput() as ProductInput],
    };
    // A new product goes straight to its details, so the transition is left out and the empty
    // overview doesn't slide away first.
    await this.stack.push(ProductDetailsComponent, inputs, isAnimated ? undefined : { animated: false });
  }

  /** Lets the user choose the reason for a lower price, and then opens the page to enter the price. */
  protected async selectConcession(): Promise<void> {
    const product = this.product();
    if (!product) return;

    const { stripeConcessions, allContactLabels } = this.editorData();
    const selectedName = await this.modals.open(chooseConcession, {
      allConcessions: stripeConcessions,
      productType: this.typeKey() ?? '',
    });
    // Closing the choice without a selection leaves the overview as it was, with nothing handed to
    // the form service.
    if (!selectedName) return;

    // Passes the same object that is shown. If the service still holds it on return,
    // `ionViewWillEnter` sees that nothing has changed.
    this.forms.fullProduct.next(product);
    await this.openConcessions(stripeConcessions, allContactLabels, selectedName);
  }

  protected doReorder({ detail }: ReorderEndCustomEvent): void {
    const optionIds = this.options().map(({ stripeProductId }) => stripeProductId);
    // Moving the first of [11, 12, 13] to index 2 removes 11, which leaves [12, 13], and then
    // inserts it at the end: [12, 13, 11]. An index outside the list removes nothing, and the
    // order stays the same.
    const [movedId] = optionIds.splice(detail.from, 1);
    if (movedId !== undefined) {
      optionIds.splice(detail.to, 0, movedId);
    }
    // Angular draws the new order, so Ionic must not move the elements itself.
    detail.complete(false);
    this.changeDisplayOptions({ displayOrder: optionIds });
  }

  /** Sets the name that buyers see instead of the title. */
  protected renameOption({ stripeProductId }: Price, displayName: string): void {
    // The product is itself one of the options, next to its concessions. The same function
    // therefore runs over both, and changes whichever has the matching id.
    const renameIfSelected = <Option extends Price>(option: Option): Option =>
      option.stripeProductId === stripeProductId ? { ...option, displayName } : option;
    this.product.update((product) => {
      if (!product) return undefined;
      const concessionaryProducts = product.concessionaryProducts.map(renameIfSelected);
      return renameIfSelected({ ...product, concessionaryProducts });
    });
  }

  /**
   * Blanking the display name makes `getOptionName` return the name that applies without a custom
   * one.
   */
  protected getDefaultOptionName(option: Price): string {
    return getOptionName({ ...option, displayName: '' });
  }

  protected changeDisplayOptions(changes: ProductDisplayOptions): void {
    this.product.update((product) => {
      if (!product) return undefined;
      // Merges instead of replacing, so setting the order doesn't clear the chosen promotion
      // places. Spreading undefined is harmless if there were no options yet.
      const displayOptions = { ...product.displayOptions, ...changes };
      return { ...product, displayOptions };
    });
  }

  protected readonly getPictureUrl = getThumbnailUrl;

  /**
   * A product without a separate cash price for instalments uses the normal instalment price, but
   * the upfront part is the cash cost in either case.
   */
  protected getCashTotal(product: Product): number {
    const instalmentCost = product.instalmentCostCash ?? product.instalmentCost;
    return planTotal({
      cost: product.costCash,
      instalmentCost,
      instalmentCount: product.instalmentCount,
    });
  }

  /**
   * The number of instalments comes from the product, because the options share its plan. An
   * option without an instalment price adds 0 for them.
   */
  protected getOptionTotal({ cost, instalmentCost = 0 }: Price): number {
    const instalmentCount = this.product()?.instalmentCount ?? 1;
    return planTotal({ cost, instalmentCost, instalmentCount });
  }

  protected getTeamNames(teamIds: number[] | undefined): string {
    const { allContactLabels } = this.editorData();
    return this.productTeams.getTeamNames(teamIds, allContactLabels).join(', ');
  }

  protected async previewProduct(): Promise<void> {
    const product = this.product();
    if (product) {
      await this.previews.openPreview(product);
    }
  }

  protected canPreview(): boolean {
    return this.previews.canPreview(this.typeKey());
  }

  protected async deleteProduct(): Promise<void> {
    const product = this.product();
    if (!product) return;

    const isDeleted = await this.editing.delete(product);
    // After a declined or failed deletion, the editor stays open with its changes.
    if (isDeleted) {
      await this.leaveEditor();
    }
  }

  /**
   * Opens the editor that has everything on one page. If there are unsaved changes, the route's guard asks about them
   * first.
   */
  protected async editOnOnePage(): Promise<void> {
    // The form service isn't reset here, since the changes must still be known when the guard asks
    // about them.
    const productId = this.product()?.stripeProductId ?? '';
    await this.navigation.navigateForward(`${this.getProductsUrl()}/edit-product/${productId}`);
  }

  /** Leaves the editor, after a confirmation if there are unsaved changes. */
  protected async back(): Promise<void> {
    const canDiscardChanges = await this.forms.confirmDiscard();
    if (canDiscardChanges) {
      await this.leaveEditor();
    }
  }

  private getProductsUrl(): string {
    const isMobile = this.resolution.isMobileResolution;
    return isMobile ? '/app/manage/products' : '/app/manage/md/products';
  }

  private async leaveEditor(savedProduct?: Product): Promise<void> {
    // If a page can still be popped, just that page goes, and neither the form service nor the
    // modal is touched. The editor itself closes when the overview is the only page on the stack.
    const isPageOpenOnTop = await this.stack.canGoBack();
    if (isPageOpenOnTop) {
      await this.stack.pop();
      return;
    }

    // Cleared before the modal closes or the route changes, so that the finished edit no longer
    // counts as unsaved.
    this.forms.reset();
    if (this.inModal) {
      // Hands the saved product to whoever opened the modal. After a cancellation or a deletion it
      // is undefined.
      await this.close(savedProduct);
    } else {
      await this.returnToPreviousPage();
    }
  }

  private async returnToPreviousPage(): Promise<void> {
    const productsUrl = this.getProductsUrl();
    const isNewProduct = !this.hasProductId();
    // A new product that was started from the list returns there with a plain step back. In other
    // cases `tryGoBack` is asked, and if it can't go back, the list becomes the root page.
    if (isNewProduct && wasOpenedFrom(this.router, productsUrl)) {
      this.navigation.back();
      return;
    }

    const hasGoneBack = await tryGoBack(this.router, this.navigation);
    if (!hasGoneBack) {
      await this.navigation.navigateRoot(productsUrl);
    }
  }

  /**
   * Loads the product, or prepares a new one, and fills the signals. Errors aren't caught here, so
   * that the resource reports them through `hasLoadingFailed`.
   */
  private async setupPage(idOrType = 'newProduct'): Promise<true | 'gone'> {
    const setup = await this.editing.load(idOrType, this.inModal);
    // Has to be told apart from `false`: undefined shows the product as missing, whereas `false`
    // closes the editor because the user may not edit.
    if (setup === undefined) return 'gone';

    const mayNotEdit = setup === false;
    if (mayNotEdit) {
      await this.leaveEditor();
      return true;
    }

    this.editorData.set(setup);
    this.product.set(setup.product);
    // The original is remembered before the details page opens, so that whatever is entered there
    // counts as a change.
    this.forms.rememberOriginal(setup.product);
    // A setup without a stored version belongs to a new product, which begins on the details page.
    const isNewProduct = !setup.stored;
    if (isNewProduct) {
      await this.handleNav('clubProducts', false);
    }
    return true;
  }

  private openConcessions(
    allConcessions: ConcessionType[],
    allContactLabels: ContactLabel[],
    selectedConcession?: string,
  ) {
    // Without `selectedConcession` the page opens for the existing concessions, as from
    // `handleNav`. With it, the page continues from the reason that the user has just chosen.
    return this.stack.push(ConcessionsComponent, {
      allConcessions,
      allContactLabels,
      selectedConcession,
      currentClub: this.currentClub(),
      productType: this.typeKey() ?? '',
    });
  }

  private async saveProduct(): Promise<void> {
    const product = this.product();
    if (!product) return;

    // The stored version goes along with the edited one. Without a saved product in return, the
    // editor stays open and keeps the changes.
    const savedProduct = await this.editing.save(product, this.editorData().stored);
    if (savedProduct) {
      await this.leaveEditor(savedProduct);
    }
  }

  private async loadSeasonTitle(seasonId: number): Promise<void> {
    const seasons = await this.products.getAllClubSeasons({ remembered: true });
    // The list can be missing, and the season may not be in it. Both cases give an empty title,
    // which also replaces the title of a season shown before.
    const season = (seasons || []).find(({ clubSeasonId }) => clubSeasonId === seasonId);
    this.otherSeasonTitle.set(season?.title ?? '');
  }
}
