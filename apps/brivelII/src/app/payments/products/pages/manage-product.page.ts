import { Component, computed, effect, inject, input, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { firstKnown } from '@common/first-known';
import { planTotal } from '@common/invoices';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import type {
  ClubSeason,
  Concession,
  ConcessionType,
  Product,
  ProductDisplayOptions,
  ProductTypeRecord,
} from '@common/wire/payments/products';
import type { ReorderEndCustomEvent } from '@ionic/angular';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonInput } from '@ionic/angular/ion-input';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { IonNav } from '@ionic/angular/ion-nav';
import { IonReorder } from '@ionic/angular/ion-reorder';
import { IonReorderGroup } from '@ionic/angular/ion-reorder-group';
import { IonSkeletonText } from '@ionic/angular/ion-skeleton-text';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { eyeOutline, trashOutline } from 'ionicons/icons';
import { ExplainComponent } from '../components/explain.component';
import { StepHeaderComponent } from '../components/step-header.component';
import { ClubProductsService } from '../data/club-products.service';
import { isAskedFor } from '../data/concession-rows';
import { inLine, setupNewProduct } from '../data/new-product';
import { isConcession, optionName, orderedOptions } from '../data/ordered-options';
import { PaymentsRightsService } from '../data/payments-rights.service';
import { inOrder, ProductFormService } from '../data/product-form.service';
import { askedFor, iconOf, kindIcons, type ProductKey } from '../data/product-kinds';
import { ProductPreviewService } from '../data/product-preview.service';
import { ProductTeamsService } from '../data/product-teams.service';
import { chooseConcession, type ProductInput } from '../products.screens';
import { ConcessionsComponent } from './concessions.page';
import { ProductDetailsComponent } from './product-details.page';
import { ProductPaymentDetailsComponent } from './product-payment-details.page';
import { ProductTeamsComponent } from './product-teams.page';
import { PromoteProductComponent } from './promote-product.page';

type Step = 'clubProducts' | 'clubPayments' | 'setTeams' | 'editConcession' | 'promote';

interface Setup {
  currentSeason?: ClubSeason;
  productTypes: ProductTypeRecord[];
  allContactLabels: ContactLabel[];
  stripeConcessions: ConcessionType[];
}

/** All about one product of the club. Each part opens a page of its own; only here it is saved. */
@Component({
  selector: 'app-manage-product',
  imports: [
    DateTimePipe,
    ExplainComponent,
    IonButton,
    IonContent,
    IonFooter,
    IonIcon,
    IonInput,
    IonItem,
    IonLabel,
    IonList,
    IonReorder,
    IonReorderGroup,
    IonSkeletonText,
    IonToolbar,
    MoneyPipe,
    StepHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './manage-product.page.html',
  styleUrls: ['./product-steps.css', './manage-product.page.css'],
})
export class ManageProductPage extends ModalScreen<Product> {
  private readonly alerts = inject(AlertsService);
  private readonly cps = inject(ClubProductsService);
  private readonly forms = inject(ProductFormService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly media = inject(ClubMediaService);
  private readonly modals = inject(ModalService);
  private readonly mpus = inject(ProductTeamsService);
  private readonly navigation = inject(NavController);
  private readonly previews = inject(ProductPreviewService);
  private readonly resolution = inject(ResolutionService);
  private readonly rights = inject(PaymentsRightsService);
  private readonly router = inject(Router);
  private readonly stack = inject(IonNav);
  private readonly toasts = inject(ToastService);
  private readonly inModal = !!inject(IonModalToken, { optional: true });

  readonly productInput = input<string | ProductInput>();
  readonly event = input<Partial<EventFixture>>();
  readonly fromFixture = input(false);

  protected readonly iconOf = iconOf;
  protected readonly optionName = optionName;
  protected readonly isConcession = isConcession;
  protected readonly planTotal = planTotal;
  protected readonly promoted = ['paymentPage', 'checkout', 'newsfeed', 'membershipOptions'] as const;

  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly product = signal<Product | undefined>(undefined);
  /** As the server has it. */
  private stored?: Product;
  /** The price was looked at since the editor is open. */
  protected readonly paymentsTouched = signal(false);
  protected readonly reordering = signal(false);

  private readonly setup = resource({
    params: () => ({ asked: this.productInput() }),
    loader: ({ params: { asked } }) => this.setupPage(asked),
  });
  protected readonly isLost = computed(() => !!this.setup.error());
  private readonly around = signal<Setup>({ productTypes: [], allContactLabels: [], stripeConcessions: [] });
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
    addIcons({ ...kindIcons, eyeOutline, trashOutline });
    this.forms.reset();
    effect(() => {
      const id = this.product()?.clubSeasonId ?? -1;
      if (id > 0 && id !== this.around().currentSeason?.clubSeasonId) void this.nameSeason(id);
    });
  }

  /** A page of the editor handed the product back. */
  ionViewWillEnter(): void {
    const changed = this.forms.fullProduct.value;
    const product = this.product();
    if (!product || !changed || changed === product) return;
    // Another editor has taken over.
    if (changed.stripeProductId > 0 && changed.stripeProductId !== product.stripeProductId) {
      return void this.back();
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
    if (step === 'clubPayments') await this.stack.push(ProductPaymentDetailsComponent, {}, look);
    if (step === 'setTeams') await this.stack.push(ProductTeamsComponent, { allContactLabels, productType });
    if (step === 'editConcession') await this.openConcessions(stripeConcessions, allContactLabels);
    if (step === 'promote') {
      await this.stack.push(PromoteProductComponent, { isInPass: productType === 'pass' });
    }
  }

  /** For whom it is to cost less comes first, and then how much. */
  protected async selectConcession(): Promise<void> {
    const product = this.product();
    if (!product) return;
    const { stripeConcessions, allContactLabels } = this.around();
    const selected = await this.modals.open(chooseConcession, { allConcessions: stripeConcessions });
    if (!selected) return;
    this.forms.fullProduct.next(product);
    await this.openConcessions(stripeConcessions, allContactLabels, selected);
  }

  protected doReorder({ detail }: ReorderEndCustomEvent): void {
    const ids = this.options().map(({ stripeProductId }) => stripeProductId);
    const [moved] = ids.splice(detail.from, 1);
    if (moved !== undefined) ids.splice(detail.to, 0, moved);
    // The list is drawn anew from the order.
    detail.complete(false);
    this.changeOptions({ displayOrder: ids });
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

  protected concessionTotal({ cost, instalmentCost = 0 }: Concession): number {
    return planTotal({ cost, instalmentCost, instalmentCount: this.product()?.instalmentCount ?? 1 });
  }

  protected teamNames(ids: number[] | undefined): string {
    return this.mpus.getTeamNames(ids, this.around().allContactLabels).join(', ');
  }

  protected async previewProduct(): Promise<void> {
    const product = this.product();
    if (product) await this.previews.show(product);
  }

  protected canPreview(): boolean {
    return this.previews.canShow(this.key());
  }

  protected async deleteProduct(): Promise<void> {
    const { stripeProductId = -1, title = '' } = this.product() ?? {};
    const name = { name: title };
    const isSure = await this.alerts.confirm(
      'manageClub.editProduct.areYouSure',
      this.language.text('manageClub.editProduct.deleteProductConfirm', name),
      'Ok',
    );
    if (!isSure) return;
    const isGone = await this.loader.withLoader(() => this.cps.markProductDeleted([stripeProductId], true));
    if (!isGone) return;
    void this.toasts.presentToast(this.language.text('manageClub.editProduct.productDeleted', name));
    await this.back();
  }

  protected async back(saved?: Product): Promise<void> {
    if (await this.stack.canGoBack()) {
      await this.stack.pop();
      return;
    }
    this.forms.reset();
    if (this.inModal) return this.close(saved);
    const before = this.router.url;
    await this.navigation.pop().catch(() => undefined);
    if (this.router.url !== before) return;
    await this.navigation.navigateRoot(
      `/app/manage/${this.resolution.isMobileResolution ? '' : 'md/'}products`,
    );
  }

  private async setupPage(asked = 'newProduct'): Promise<true> {
    const isNew = !/^\d+$/.test(asked);
    const [mayEdit, currentSeason, productTypes, stripeConcessions, allContactLabels, [known]] =
      await Promise.all([
        this.rights.mayEditProducts(),
        this.cps.getCurrentClubSeason(),
        this.cps.getProductTypes(true),
        this.cps.getStripeConcessions(),
        firstKnown(this.labels.currentContactLabels),
        isNew ? [undefined] : this.cps.getStripeProduct([Number(asked)]),
      ]);
    if (!mayEdit) {
      void this.toasts.presentToast('manageClub.editProduct.sorryNotAdminstrator');
      await this.back();
    }
    if (!productTypes || (!isNew && !known)) throw new Error('The product is not there');
    const ofType = productTypes.find((type) => type.stripeProductTypeId === known?.stripeProductTypeId);
    this.stored = known;
    const seasonId = (currentSeason && currentSeason.clubSeasonId) || -1;
    const product = known
      ? { ...known, productType: ofType }
      : setupNewProduct(this.currentClub(), seasonId, this.inModal);
    this.product.set(product);
    this.around.set({
      ...{ productTypes, allContactLabels: allContactLabels ?? [] },
      stripeConcessions: (stripeConcessions || []).filter(({ deleted = -1 }) => !(deleted > 0)),
      ...(currentSeason && { currentSeason }),
    });
    // What it is comes first anyway.
    if (isNew && mayEdit) await this.handleNav('clubProducts', true);
    return true;
  }

  private openConcessions(
    allConcessions: ConcessionType[],
    allContactLabels: ContactLabel[],
    selectedConcession?: string,
  ) {
    return this.stack.push(ConcessionsComponent, {
      ...{ allConcessions, allContactLabels, selectedConcession },
      ...{ currentClub: this.currentClub(), productType: this.key() ?? '' },
    });
  }

  private async saveProduct(): Promise<void> {
    const product = this.product();
    if (!product) return;
    const concessions = this.concessions();
    const medias = this.pictures().map(({ clubMediaId }) => clubMediaId);
    const answer = await this.cps.saveProduct(product, concessions, medias);
    if (!answer) return;
    const kept = new Set(concessions.map(({ stripeProductId }) => stripeProductId));
    const dropped = (this.stored?.concessionaryProducts ?? [])
      .filter((row) => isAskedFor(row) && !kept.has(row.stripeProductId))
      .map(({ stripeProductId }) => stripeProductId);
    if (dropped.length) await this.cps.markProductDeleted(dropped, true);
    const gone = (this.forms.deleteProductIds.value ?? []).filter((id) => !medias.includes(id));
    // A picture that stays in the storage does no harm.
    if (gone.length) await this.media.rmClubMedias(gone).catch(() => undefined);
    void this.toasts.presentToast('productEditor.saved');
    await this.back(answer.stripeProduct);
  }

  private async nameSeason(id: number): Promise<void> {
    const seasons = (await this.cps.getAllClubSeasons({ remembered: true })) || [];
    this.otherSeason.set(seasons.find(({ clubSeasonId }) => clubSeasonId === id)?.title ?? '');
  }
}
