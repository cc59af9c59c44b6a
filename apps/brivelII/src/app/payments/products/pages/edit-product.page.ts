import { Component, computed, inject, input, resource, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubCurrencyService } from '@app/payments/accounts/data/club-currency.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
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
import { ClubProductsService } from '../data/club-products.service';
import { isStored, ProductEditingService } from '../data/product-editing.service';
import { ProductFormService } from '../data/product-form.service';
import { askedFor, type ProductKey } from '../data/product-kinds';
import { ProductPreviewService } from '../data/product-preview.service';
import { ProductTeamsService } from '../data/product-teams.service';
import type { ProductInput } from '../products.screens';

type Teams = 'contactLabelIds' | 'boughtContactLabelIds';
const actionOf: Partial<Record<ProductKey, string>> = { matchfee: 'MatchFee', membership: 'Membership' };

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
  private readonly alerts = inject(AlertsService);
  private readonly cps = inject(ClubProductsService);
  private readonly currencies = inject(ClubCurrencyService);
  private readonly editing = inject(ProductEditingService);
  private readonly forms = inject(ProductFormService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly mpus = inject(ProductTeamsService);
  private readonly navigation = inject(NavController);
  private readonly previews = inject(ProductPreviewService);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);

  /** The id of a product, or the type of a new one: "membership", "ticket" or "matchFee". */
  readonly productId = input.required<string>();

  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly setup = resource({
    params: shallowEqualComputed(() => ({ asked: this.productId(), club: this.currentClub().club })),
    loader: async ({ params: { asked, club } }) => {
      if (!club) return undefined;
      if (!(await this.currencies.ensure())) return this.giveUp('currencyRequired');

      // If the request fails, there is nothing to edit.
      const setup = await this.editing.load(asked).catch(() => undefined);
      if (!setup) return setup === false ? void this.onCancel() : this.giveUp('errorLoadingProduct');

      const wanted = askedFor[asked as ProductInput];
      const productType = setup.product.productType ?? setup.productTypes.find(({ key }) => key === wanted);
      const stripeProductTypeId = productType?.stripeProductTypeId ?? 0;
      const product: Product = { ...setup.product, productType, stripeProductTypeId };
      this.forms.reset(product);
      this.forms.begin(product);
      this.teams.set(product);
      const action = actionOf[productType?.key ?? 'fine'];
      if (action) {
        this.userActions.record(`viewed${action}`);
      }
      return { ...setup, product };
    },
  });
  protected readonly loaded = computed(() => (this.setup.hasValue() ? this.setup.value() : undefined));
  protected readonly isSaved = computed(() => isStored(this.productId()));
  protected readonly teams = signal<
    Pick<Product, 'contactLabelIds' | 'boughtContactLabelIds' | 'requiredByTeams'> | undefined
  >(undefined);

  protected readonly details = viewChild(DetailFieldsComponent);
  protected readonly payment = viewChild(PaymentFieldsComponent);
  protected readonly concessions = viewChild(ConcessionRowsComponent);
  protected readonly key = computed(() => this.details()?.key());
  protected readonly priced = computed(() => {
    const product = this.loaded()?.product;
    return product && this.payment()?.priced(product);
  });
  protected readonly canSave = computed(
    () =>
      !!this.details()?.canSave() &&
      !!this.payment()?.isValid() &&
      this.concessions()?.isValid() !== false &&
      this.concessions()?.isOpen() !== true,
  );

  constructor() {
    guardUnsavedChanges(() => !!this.forms.fullProduct.value && this.forms.isChanged(this.merged()), this);
  }

  protected readonly save = new Task(async () => {
    if (!(await this.payment()?.agreesToFreeRest())) return;

    const product = this.merged();
    const saved = product && (await this.editing.save(product, this.loaded()?.stored));
    if (!saved) return;

    const action = actionOf[this.key() ?? 'fine'];
    if (action) {
      this.userActions.record(`created${action}`);
    }
    this.forms.reset();
    await this.onCancel();
  });

  async canDeactivate(): Promise<boolean> {
    // The product has been saved or deleted, so there are no changes to lose.
    if (!this.forms.fullProduct.value) return true;
    this.forms.current.set(this.merged());
    return this.forms.mayDiscard();
  }

  protected sentence(which: Teams): string {
    const labels = this.loaded()?.allContactLabels ?? [];
    return this.mpus.getTeamNames(this.teams()?.[which], labels).join(', ');
  }

  protected async selectTeamsGroups(which: Teams): Promise<void> {
    const chosen = await this.mpus.showTeams(
      this.teams()?.[which] ?? [],
      this.loaded()?.allContactLabels ?? [],
    );
    if (chosen) {
      this.teams.update((teams) => teams && { ...teams, [which]: chosen });
    }
  }

  protected toggleRequiredByTeams(requiredByTeams: boolean): void {
    this.teams.update((teams) => teams && { ...teams, requiredByTeams });
  }

  protected canPreview(): boolean {
    return this.previews.canShow(this.key()) && !!this.details()?.hasTitle();
  }

  protected async previewProduct(): Promise<void> {
    const product = this.merged();
    if (!product) return;
    if (this.key() === 'membership') {
      await this.previews.showPrices(product);
    } else {
      await this.previews.show(product);
    }
  }

  protected async deleteProduct(): Promise<void> {
    const stored = this.loaded()?.stored;
    if (!stored || !(await this.editing.delete(stored))) return;
    this.forms.reset();
    await this.onCancel();
  }

  private giveUp(why: string): undefined {
    void this.toasts.presentToast(`manageClub.editProduct.${why}`);
    void this.onCancel();
  }

  protected async onCancel(): Promise<void> {
    const pane = this.resolution.isMobileResolution ? '' : 'md/';
    await this.navigation.navigateBack(`/app/manage/${pane}products`);
  }

  /** The product with the values of all forms on this page. */
  private merged(): Product | undefined {
    const [details, payment, before] = [this.details(), this.payment(), this.loaded()?.product];
    if (!details || !payment || !before) return undefined;
    const concessionaryProducts =
      this.concessions()?.entries() ?? this.forms.fullProduct.value?.concessionaryProducts ?? [];
    return details.described(
      payment.priced({ ...before, ...pickTeams(this.teams() ?? before), concessionaryProducts }),
    );
  }
}

const pickTeams = ({
  contactLabelIds,
  boughtContactLabelIds,
  requiredByTeams,
}: Pick<Product, 'contactLabelIds' | 'boughtContactLabelIds' | 'requiredByTeams'>) => ({
  contactLabelIds,
  boughtContactLabelIds,
  requiredByTeams,
});
