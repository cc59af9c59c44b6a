/*
 * Edits a product with all its forms on a single page. Loading fills the form service and
 * remembers the original; after that, the child components hold the edits for details, prices and
 * concessions, while the chosen teams stay in a signal here. `getEditedProduct` gathers these
 * parts into one product, on which saving, previews and the check for unsaved changes are based. A
 * filled form service means that the page is in use, so it has to be reset before leaving after a
 * save or a deletion.
 */
import { Component, computed, inject, input, resource, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubCurrencyService } from '@app/payments/accounts/data/club-currency.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { ClubService, noClub } from '@app/session/data/club.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import type { Product } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ConcessionRowsComponent } from '../components/concession-rows.component';
import { DetailFieldsComponent } from '../components/detail-fields.component';
import { ExplainComponent } from '../components/explain.component';
import { PaymentFieldsComponent } from '../components/payment-fields.component';
import { isProductId, ProductEditingService, type ProductSetup } from '../data/product-editing.service';
import { ProductFormService } from '../data/product-form.service';
import { typeByInput, type ProductKey } from '../data/product-kinds';
import { ProductPreviewService } from '../data/product-preview.service';
import { ProductTeamsService } from '../data/product-teams.service';
import type { ProductInput } from '../products.screens';

type ProductTeams = Pick<Product, 'contactLabelIds' | 'boughtContactLabelIds' | 'requiredByTeams'>;
type TeamsField = 'contactLabelIds' | 'boughtContactLabelIds';

/** The part of the recorded action's name that stands for the type, as in "viewedMembership". */
const actionNameByType: Partial<Record<ProductKey, string>> = {
  matchfee: 'MatchFee',
  membership: 'Membership',
};

/** Edits a whole product on one page. `ManageProductPage` does the same step by step. */
@Component({
  selector: 'app-edit-product',
  imports: [
    ionic,
    ConcessionRowsComponent,
    DetailFieldsComponent,
    ExplainComponent,
    PaymentFieldsComponent,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './edit-product.page.html',
  styleUrls: ['./product-steps.css', './manage-product.page.css'],
})
export class EditProductPage {
  private readonly userActions = inject(UserActionService);
  private readonly currencies = inject(ClubCurrencyService);
  private readonly editing = inject(ProductEditingService);
  private readonly forms = inject(ProductFormService);
  private readonly productTeams = inject(ProductTeamsService);
  private readonly navigation = inject(NavController);
  private readonly previews = inject(ProductPreviewService);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);

  /** The id of a product, or the type of a new one: "membership", "ticket" or "matchFee". */
  readonly productId = input.required<string>();

  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  /**
   * The params are a new object at each computation. The shallow comparison prevents another load
   * when the club's record changes but its id doesn't; such a load would reset the forms and lose
   * the user's edits.
   */
  protected readonly setup = resource({
    params: shallowEqualComputed(() => ({ idOrType: this.productId(), club: this.currentClub().club })),
    // Until a club is known, there is nothing to load. The loader runs again once the id of the
    // club arrives.
    loader: ({ params }) => (params.club ? this.loadSetup(params.idOrType) : Promise.resolve(undefined)),
  });
  protected readonly loadedSetup = computed(() => (this.setup.hasValue() ? this.setup.value() : undefined));
  protected readonly isSaved = computed(() => isProductId(this.productId()));
  /**
   * Kept apart from the loaded setup, because the user edits these fields directly on this page.
   */
  protected readonly selectedTeams = signal<ProductTeams | undefined>(undefined);

  /**
   * The three form components are undefined until they are rendered, so whatever reads them has to
   * cope with that.
   */
  protected readonly details = viewChild(DetailFieldsComponent);
  protected readonly payment = viewChild(PaymentFieldsComponent);
  protected readonly concessions = viewChild(ConcessionRowsComponent);
  protected readonly typeKey = computed(() => this.details()?.typeKey());
  /**
   * Has the prices as typed, but the details as loaded. `getEditedProduct` combines both.
   */
  protected readonly productWithNewPrice = computed(() => {
    const product = this.loadedSetup()?.product;
    return product && this.payment()?.applyPrices(product);
  });
  /**
   * The details and the payment form must exist and be valid. The concessions are optional: a
   * missing component gives undefined, which passes both comparisons, whereas a row that is still
   * being edited blocks saving.
   */
  protected readonly canSave = computed(
    () =>
      !!this.details()?.canSave() &&
      !!this.payment()?.isValid() &&
      this.concessions()?.isValid() !== false &&
      this.concessions()?.isEditing() !== true,
  );

  /**
   * After `forms.reset()` there is no full product, so the guard no longer reports changes. While
   * one is there, the current form values are compared with the original.
   */
  constructor() {
    guardUnsavedChanges(
      () => !!this.forms.fullProduct.value && this.forms.differsFromOriginal(this.getEditedProduct()),
      this,
    );
  }

  protected readonly save = new Task(async () => {
    // A declined plan stops the save. So does a missing payment form, which gives undefined.
    const isPlanConfirmed = await this.payment()?.confirmFreeInstalments();
    if (!isPlanConfirmed) return;

    const product = this.getEditedProduct();
    if (!product) return;

    const savedProduct = await this.editing.save(product, this.loadedSetup()?.stored);
    // If the product wasn't saved, the page stays open with the user's input untouched.
    if (!savedProduct) return;

    this.recordAction('created', this.typeKey());
    // The reset has to come before the navigation, otherwise `canDeactivate` would still find a
    // product and ask about discarding it.
    this.forms.reset();
    await this.onCancel();
  });

  private async loadSetup(idOrType: string): Promise<ProductSetup | undefined> {
    // The currency is settled before the product is requested. Without one, the page shows an
    // error and closes.
    const hasCurrency = await this.currencies.ensureCurrency();
    if (!hasCurrency) return this.closeWithError('currencyRequired');

    // If the request fails, there is nothing to edit.
    const setup = await this.editing.load(idOrType).catch(() => undefined);
    // `false` and undefined are different answers: `false` leaves the page without a message,
    // undefined shows an error first.
    if (setup === false) {
      void this.onCancel();
      return undefined;
    }
    if (!setup) return this.closeWithError('errorLoadingProduct');

    // For an input that names a type, this finds the key of that type. The stored type of a
    // product takes precedence, so the key matters just for products that have none yet.
    const newProductType = typeByInput[idOrType as ProductInput];
    const productType =
      setup.product.productType ?? setup.productTypes.find(({ key }) => key === newProductType);
    const stripeProductTypeId = productType?.stripeProductTypeId ?? 0;
    const product: Product = { ...setup.product, productType, stripeProductTypeId };
    // The form service gets the product with its type already filled in, both as the current and
    // as the original version. Otherwise the added type itself would look like an unsaved change.
    this.forms.reset(product);
    this.forms.rememberOriginal(product);
    this.selectedTeams.set(product);
    this.recordAction('viewed', productType?.key);
    // The setup's own product is replaced, so that `loadedSetup` and the form service start from
    // the same object.
    return { ...setup, product };
  }

  /** Records what the user has done with a match fee or a membership. Other products aren't recorded. */
  private recordAction(verb: 'viewed' | 'created', typeKey: ProductKey | undefined): void {
    // Builds names such as "viewedMatchFee". Types without an entry give undefined and are
    // skipped.
    const typeName = typeKey ? actionNameByType[typeKey] : undefined;
    if (typeName) {
      this.userActions.record(`${verb}${typeName}`);
    }
  }

  async canDeactivate(): Promise<boolean> {
    const isSavedOrDeleted = !this.forms.fullProduct.value;
    if (isSavedOrDeleted) return true;

    // `confirmDiscard` takes no product, so the current values of the forms are handed over
    // through the service first.
    this.forms.editedProduct.set(this.getEditedProduct());
    return this.forms.confirmDiscard();
  }

  protected getTeamNames(field: TeamsField): string {
    const teamIds = this.selectedTeams()?.[field];
    const labels = this.loadedSetup()?.allContactLabels ?? [];
    return this.productTeams.getTeamNames(teamIds, labels).join(', ');
  }

  protected async selectTeamsGroups(field: TeamsField): Promise<void> {
    const currentIds = this.selectedTeams()?.[field] ?? [];
    const labels = this.loadedSetup()?.allContactLabels ?? [];
    const selectedIds = await this.productTeams.showTeams(currentIds, labels);
    // An empty array is truthy, so deselecting all teams is applied. Without a result, the earlier
    // selection stays.
    if (selectedIds) {
      this.selectedTeams.update((teams) => (teams ? { ...teams, [field]: selectedIds } : undefined));
    }
  }

  protected toggleRequiredByTeams(requiredByTeams: boolean): void {
    this.selectedTeams.update((teams) => (teams ? { ...teams, requiredByTeams } : undefined));
  }

  protected canPreview(): boolean {
    return this.previews.canPreview(this.typeKey()) && !!this.details()?.hasTitle();
  }

  protected async previewProduct(): Promise<void> {
    const product = this.getEditedProduct();
    if (!product) return;
    // For a membership the prices are previewed, for other types the product.
    if (this.typeKey() === 'membership') {
      await this.previews.previewPrices(product);
    } else {
      await this.previews.openPreview(product);
    }
  }

  protected async deleteProduct(): Promise<void> {
    // Deletes the stored version, not the edited one. A product that hasn't been saved has no such
    // version, so nothing happens.
    const storedProduct = this.loadedSetup()?.stored;
    if (!storedProduct) return;

    const isDeleted = await this.editing.delete(storedProduct);
    if (!isDeleted) return;

    this.forms.reset();
    await this.onCancel();
  }

  /**
   * Returns undefined, so `loadSetup` can report the error and end in one statement.
   */
  private closeWithError(errorKey: string): undefined {
    void this.toasts.presentToast(`manageClub.editProduct.${errorKey}`);
    void this.onCancel();
  }

  protected async onCancel(): Promise<void> {
    const isMobile = this.resolution.isMobileResolution;
    await this.navigation.navigateBack(isMobile ? '/app/manage/products' : '/app/manage/md/products');
  }

  /** The product with the values of all forms on this page. */
  private getEditedProduct(): Product | undefined {
    const details = this.details();
    const payment = this.payment();
    const product = this.loadedSetup()?.product;
    // Before the forms are rendered, their values are unknown. Callers then stop, rather than work
    // with half a product.
    if (!details || !payment || !product) return undefined;

    const storedConcessions = this.forms.fullProduct.value?.concessionaryProducts ?? [];
    // Without rendered concession rows, the known concessions are kept. An empty list here would
    // remove them from the product.
    const concessionaryProducts = this.concessions()?.savedConcessions() ?? storedConcessions;
    const teams = pickTeams(this.selectedTeams() ?? product);
    // The nesting sets the order: teams and concessions first, then the prices, and the details
    // last.
    return details.applyDetails(payment.applyPrices({ ...product, ...teams, concessionaryProducts }));
  }
}

/**
 * At runtime `selectedTeams` holds a whole product, because `loadSetup` stores one there. Picking
 * the three fields keeps the others out of the merge.
 */
const pickTeams = ({
  contactLabelIds,
  boughtContactLabelIds,
  requiredByTeams,
}: ProductTeams): ProductTeams => ({ contactLabelIds, boughtContactLabelIds, requiredByTeams });
