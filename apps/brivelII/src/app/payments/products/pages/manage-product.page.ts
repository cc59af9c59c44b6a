import { NgComponentOutlet } from '@angular/common';
import { Component, computed, effect, inject, input, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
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
import { Environment } from '@common/environment';
import { planTotal } from '@common/invoices';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import type {
  Concession,
  ConcessionType,
  Price,
  Product,
  ProductDisplayOptions,
} from '@common/wire/payments/products';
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
import { isAskedFor } from '../data/concession-rows';
import { inLine } from '../data/new-product';
import { optionName, orderedOptions } from '../data/ordered-options';
import { isStored, ProductEditingService, type ProductSetup } from '../data/product-editing.service';
import { ProductFormService } from '../data/product-form.service';
import { askedFor, iconOf, kindIcons, type ProductKey } from '../data/product-kinds';
import { inOrder } from '../data/product-picture';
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
  private readonly alerts = inject(AlertsService);
  private readonly cps = inject(ClubProductsService);
  private readonly editing = inject(ProductEditingService);
  private readonly forms = inject(ProductFormService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly mpus = inject(ProductTeamsService);
  private readonly navigation = inject(NavController);
  private readonly previews = inject(ProductPreviewService);
  private readonly resolution = inject(ResolutionService);
  private readonly router = inject(Router);
  private readonly stack = inject(IonNav);
  private readonly toasts = inject(ToastService);
  protected readonly inModal = !!inject(IonModalToken, { optional: true });

  readonly productInput = input<string | ProductInput>();
  readonly event = input<Partial<EventFixture>>();
  readonly fromFixture = input(false);

  protected readonly iconOf = iconOf;
  protected readonly planTotal = planTotal;
  protected readonly promoted = ['paymentPage', 'checkout', 'newsfeed', 'membershipOptions'] as const;

  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly product = signal<Product | undefined>(undefined);
  /** Whether the user has opened the page with the price. */
  protected readonly paymentsTouched = signal(false);
  protected readonly reordering = signal(false);

  protected readonly setup = resource({
    params: shallowEqualComputed(() => ({ asked: this.productInput() })),
    loader: ({ params: { asked } }) => this.setupPage(asked),
  });
  protected readonly isLost = computed(() => !!this.setup.error());
  protected readonly isGone = computed(() => this.setup.hasValue() && this.setup.value() === 'gone');
  protected readonly isStored = computed(() => isStored(this.productInput() ?? ''));
  private readonly around = signal<Omit<ProductSetup, 'product'>>({
    productTypes: [],
    allContactLabels: [],
    stripeConcessions: [],
  });
  protected readonly isSaved = computed(() => (this.product()?.stripeProductId ?? -1) > 0);
  protected readonly key = computed<ProductKey | undefined>(() => this.product()?.productType?.key);
  protected readonly concessions = computed(
    () => this.product()?.concessionaryProducts.filter(isAskedFor) ?? [],
  );
  protected readonly season = computed(() => {
    const id = this.product()?.clubSeasonId;
    const { currentSeason } = this.around();
    return currentSeason?.clubSeasonId === id ? currentSeason?.title : this.otherSeason();
  });
  private readonly otherSeason = signal('');
  protected readonly selectedTeams = computed(() => this.teamNames(this.product()?.contactLabelIds));
  protected readonly boughtTeams = computed(() => this.teamNames(this.product()?.boughtContactLabelIds));
  protected readonly isSpecial = computed(
    () => this.mpus.isSpecial(this.currentClub()) && this.key() === 'membership',
  );
  protected readonly options = computed(() => orderedOptions(this.product()));
  /** Shows a preview of memberships as members will see them. */
  protected readonly buyersCard = lazySignal(teamsToJoin);
  protected readonly cards = computed(() => {
    const product = this.product();
    const offered = product ? priceOptionsOf(product, true) : [];
    const shared = { currentClub: this.currentClub(), previewFromProducts: true };
    return this.options().flatMap(({ stripeProductId }) => {
      const option = offered.find((one) => one.stripeProductId === stripeProductId);
      return option ? { ...shared, product: option } : [];
    });
  });
  protected readonly unSavedConcessions = computed(() =>
    this.concessions().some(({ stripeProductId }) => !(stripeProductId > 0)),
  );
  protected readonly places = computed(() =>
    this.promoted.filter((place) => this.product()?.displayOptions?.[place]),
  );
  protected readonly pictures = computed(() => inOrder(this.product()?.clubMedias));
  protected readonly canSave = computed(() => !!this.key() && !!this.product()?.title);

  protected readonly save = new Task(() => this.saveProduct());

  constructor() {
    super();
    addIcons({ ...kindIcons });
    this.forms.reset();
    effect(() => this.forms.current.set(this.product()));
    effect(() => {
      const id = this.product()?.clubSeasonId ?? -1;
      if (id > 0 && id !== this.around().currentSeason?.clubSeasonId) {
        void this.nameSeason(id);
      }
    });
  }

  /** Takes over the changes when the user returns from one of the editor's pages. */
  ionViewWillEnter(): void {
    const changed = this.forms.fullProduct.value;
    const product = this.product();
    if (!product || !changed || changed === product) return;
    // Another product has been opened in the editor meanwhile.
    if (changed.stripeProductId > 0 && changed.stripeProductId !== product.stripeProductId) {
      return void this.leave();
    }

    this.paymentsTouched.set(true);
    const clubSeasonId = changed.clubSeasonId > 0 ? changed.clubSeasonId : product.clubSeasonId;
    this.product.set(inLine({ ...product, ...changed, clubSeasonId }));
  }

  protected async handleNav(step: Step, isQuiet = false): Promise<void> {
    const product = this.product();
    if (!product) return;

    this.forms.fullProduct.next({ ...product, displayOptions: product.displayOptions ?? {} });
    const { currentSeason, productTypes, allContactLabels, stripeConcessions } = this.around();
    const productType = this.key() ?? '';
    const look = isQuiet ? { animated: false } : undefined;
    if (step === 'clubProducts') {
      const inputs = { currentSeason, productTypes, event: this.event(), fromFixture: this.fromFixture() };
      const wanted = askedFor[this.productInput() as ProductInput];
      await this.stack.push(ProductDetailsComponent, { ...inputs, wanted }, look);
    }
    if (step === 'clubPayments') {
      await this.stack.push(ProductPaymentDetailsComponent, {}, look);
    }
    if (step === 'setTeams') {
      await this.stack.push(ProductTeamsComponent, { allContactLabels, productType });
    }
    if (step === 'editConcession') {
      await this.openConcessions(stripeConcessions, allContactLabels);
    }
    if (step === 'promote') {
      await this.stack.push(PromoteProductComponent, { isInPass: productType === 'pass' });
    }
  }

  /** The user first chooses the reason for the lower price, and then enters the price. */
  protected async selectConcession(): Promise<void> {
    const product = this.product();
    if (!product) return;

    const { stripeConcessions, allContactLabels } = this.around();
    const selected = await this.modals.open(chooseConcession, {
      allConcessions: stripeConcessions,
      productType: this.key() ?? '',
    });
    if (!selected) return;

    this.forms.fullProduct.next(product);
    await this.openConcessions(stripeConcessions, allContactLabels, selected);
  }

  protected doReorder({ detail }: ReorderEndCustomEvent): void {
    const ids = this.options().map(({ stripeProductId }) => stripeProductId);
    const [moved] = ids.splice(detail.from, 1);
    if (moved !== undefined) {
      ids.splice(detail.to, 0, moved);
    }
    // Angular draws the new order, so Ionic must not move the elements itself.
    detail.complete(false);
    this.changeOptions({ displayOrder: ids });
  }

  /** Sets the name that buyers see instead of the title. */
  protected nameOption({ stripeProductId }: Price, displayName: string): void {
    this.product.update((product) => {
      if (product?.stripeProductId === stripeProductId) return { ...product, displayName };
      const renamed = (row: Concession) =>
        row.stripeProductId === stripeProductId ? { ...row, displayName } : row;
      return product && { ...product, concessionaryProducts: product.concessionaryProducts.map(renamed) };
    });
  }

  protected plainName(option: Price): string {
    return optionName({ ...option, displayName: '' });
  }

  protected changeOptions(changes: ProductDisplayOptions): void {
    this.product.update(
      (product) => product && { ...product, displayOptions: { ...product.displayOptions, ...changes } },
    );
  }

  protected picture({ thumbsDirectory, mimeType, originalFileLocation }: ClubMedia): string {
    const path = mimeType.includes('svg') ? originalFileLocation : `${thumbsDirectory}/b.png`;
    return `${Environment.mediaStorage}/${path}`;
  }

  protected cashTotal({ costCash, instalmentCost, instalmentCostCash, instalmentCount }: Product): number {
    const later = instalmentCostCash ?? instalmentCost;
    return planTotal({ cost: costCash, instalmentCost: later, instalmentCount });
  }

  protected optionTotal({ cost, instalmentCost = 0 }: Price): number {
    return planTotal({ cost, instalmentCost, instalmentCount: this.product()?.instalmentCount ?? 1 });
  }

  protected teamNames(ids: number[] | undefined): string {
    return this.mpus.getTeamNames(ids, this.around().allContactLabels).join(', ');
  }

  protected async previewProduct(): Promise<void> {
    const product = this.product();
    if (product) {
      await this.previews.show(product);
    }
  }

  protected canPreview(): boolean {
    return this.previews.canShow(this.key());
  }

  protected async deleteProduct(): Promise<void> {
    const product = this.product();
    if (product && (await this.editing.delete(product))) {
      await this.leave();
    }
  }

  /** Opens the editor with everything on one page. Its route asks about unsaved changes. */
  protected async editOnOnePage(): Promise<void> {
    const pane = this.resolution.isMobileResolution ? '' : 'md/';
    const id = this.product()?.stripeProductId ?? '';
    await this.navigation.navigateForward(`/app/manage/${pane}products/edit-product/${id}`);
  }

  /** Leaves the editor, after a confirmation if there are unsaved changes. */
  protected async back(): Promise<void> {
    if (await this.forms.mayDiscard()) {
      await this.leave();
    }
  }

  private async leave(saved?: Product): Promise<void> {
    if (await this.stack.canGoBack()) {
      await this.stack.pop();
      return;
    }

    this.forms.reset();
    if (this.inModal) return this.close(saved);

    const list = `/app/manage/${this.resolution.isMobileResolution ? '' : 'md/'}products`;
    if (!this.isStored() && wasOpenedFrom(this.router, list)) return this.navigation.back();
    if (!(await tryGoBack(this.router, this.navigation))) {
      await this.navigation.navigateRoot(list);
    }
  }

  private async setupPage(asked = 'newProduct'): Promise<true | 'gone'> {
    const setup = await this.editing.load(asked, this.inModal);
    if (setup === undefined) return 'gone';
    if (!setup) {
      await this.leave();
      return true;
    }

    this.around.set(setup);
    this.product.set(setup.product);
    this.forms.begin(setup.product);
    // A new product begins with its details.
    if (!setup.stored) {
      await this.handleNav('clubProducts', true);
    }
    return true;
  }

  private openConcessions(
    allConcessions: ConcessionType[],
    allContactLabels: ContactLabel[],
    selectedConcession?: string,
  ) {
    return this.stack.push(ConcessionsComponent, {
      allConcessions,
      allContactLabels,
      selectedConcession,
      currentClub: this.currentClub(),
      productType: this.key() ?? '',
    });
  }

  private async saveProduct(): Promise<void> {
    const product = this.product();
    const saved = product && (await this.editing.save(product, this.around().stored));
    if (saved) {
      await this.leave(saved);
    }
  }

  private async nameSeason(id: number): Promise<void> {
    const seasons = (await this.cps.getAllClubSeasons({ remembered: true })) || [];
    this.otherSeason.set(seasons.find(({ clubSeasonId }) => clubSeasonId === id)?.title ?? '');
  }
}
