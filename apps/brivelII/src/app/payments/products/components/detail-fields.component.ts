import { Component, computed, inject, input, type OnInit, output, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ReactiveFormsModule } from '@angular/forms';
import { ClubCurrencyService, hasCurrency } from '@app/payments/accounts/data/club-currency.service';
import { XeroApiService } from '@app/payments/accounts/data/xero-api.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { currencySymbol } from '@app/shared/data/texts';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { EventFixture } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import type { ClubSeason, Product, ProductTypeRecord } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { map } from 'rxjs';
import { typedNumber } from '../data/plan-prices';
import { type DetailsForm, LONGEST_DESCRIPTION, ProductFormService } from '../data/product-form.service';
import {
  iconOf,
  isTemplate,
  kindIcons,
  type ProductKey,
  type ProductOption,
  productOptions,
  type Template,
  templates,
  withoutUnwanted,
} from '../data/product-kinds';
import { SeasonSettingsService } from '../data/season-settings.service';
import { ExplainComponent } from './explain.component';
import { ProductImagesComponent } from './product-images.component';

/** From this length on, the description shows how many characters are used. */
const NEARLY_FULL = 250;

/** The form for a product's type, name, pictures and season. It begins with the product in `ProductFormService`. */
@Component({
  selector: 'app-detail-fields',
  imports: [ionic, ExplainComponent, ProductImagesComponent, ReactiveFormsModule, TranslatePipe],
  templateUrl: './detail-fields.component.html',
  styleUrls: ['../pages/product-steps.css', './fields.css'],
})
export class DetailFieldsComponent implements OnInit {
  private readonly currencies = inject(ClubCurrencyService);
  private readonly dates = inject(DateTimeService);
  private readonly forms = inject(ProductFormService);
  private readonly seasonSettings = inject(SeasonSettingsService);
  private readonly xeroApiService = inject(XeroApiService);

  readonly currentSeason = input<ClubSeason>();
  readonly productTypes = input.required<ProductTypeRecord[]>();
  /** The event for which the product is created, if there is one. */
  readonly event = input<Partial<EventFixture>>();
  readonly fromFixture = input(false);
  /** The type that is selected at first. The person can still choose another one. */
  readonly wanted = input<ProductKey>();

  /** The id of the form, so that a button elsewhere on the page can submit it. */
  readonly formId = input('details');
  readonly submitted = output();

  protected readonly productOptions = productOptions;
  protected readonly templates = templates;
  protected readonly iconOf = iconOf;
  protected readonly longest = LONGEST_DESCRIPTION;

  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly localProduct: Product;
  protected readonly productDetailForm: DetailsForm;
  protected readonly values;
  readonly isNew: boolean;

  protected readonly selectedProduct = signal<ProductOption | undefined>(undefined);
  protected readonly template = signal<Template | undefined>(undefined);
  protected readonly productListOpen = signal(false);
  protected readonly showMoreMedia = signal(false);
  readonly uploading = signal(false);
  private readonly editedSeason = signal<ClubSeason | undefined>(undefined);

  /** The club's Xero account, which can record the income from the product. */
  protected readonly xeroConnectedAccount = resource({
    loader: () => this.xeroApiService.getXeroConnectedAccount(true, false),
  });

  protected readonly season = computed(() => this.editedSeason() ?? this.currentSeason());
  readonly key = computed<ProductKey | undefined>(() => {
    const kind = this.selectedProduct();
    return kind === 'other' ? this.template() : kind;
  });
  protected readonly clubCurrency = computed(() => {
    const { currency } = this.club();
    if (!hasCurrency(this.club())) return '';
    return [...new Set([currencySymbol(currency), currency.toUpperCase()])].join(' ');
  });
  readonly hasImages = computed(() => this.values().clubMedias.length > 0);
  protected readonly isLocked = computed(
    () =>
      !this.isNew ||
      this.localProduct.instalmentCount > 1 ||
      this.hasImages() ||
      this.fromFixture() ||
      ['Fixture', 'Training', 'Social'].includes(this.event()?.eventType ?? ''),
  );
  /** Match fees and tickets have no pictures, and no period of sale of their own. */
  protected readonly isForEvents = computed(() => this.key() === 'matchfee' || this.key() === 'ticket');
  protected readonly counter = computed(() => {
    const { length } = this.values().description;
    if (length > LONGEST_DESCRIPTION) return { key: 'productEditor.tooLong', length };
    return length > NEARLY_FULL ? { key: 'productEditor.ofLongest', length } : undefined;
  });
  readonly canSave = computed(
    () => this.values().isValid && !!this.key() && !this.uploading() && !!this.clubCurrency(),
  );

  /** Whether the name is long enough. */
  hasTitle(): boolean {
    const { title, isTitleShort } = this.values();
    return !!title.trim() && !isTitleShort;
  }

  hasChanges(): boolean {
    return this.productDetailForm.dirty || !!this.editedSeason();
  }

  protected changeMedia(clubMedias: ClubMedia[]): void {
    this.productDetailForm.controls.clubMedias.setValue(clubMedias);
    this.productDetailForm.markAsDirty();
  }

  constructor() {
    addIcons({ ...kindIcons });
    const product = this.forms.fullProduct.value;
    if (!product) throw new Error('There is no product to edit');

    this.localProduct = { ...product };
    this.isNew = !(product.stripeProductId > 0);
    this.productDetailForm = this.forms.configureMembershipForm(product);
    const state = () => ({
      ...this.productDetailForm.getRawValue(),
      isValid: this.productDetailForm.valid,
      isTitleShort: this.productDetailForm.controls.title.hasError('minlength'),
      isPeriodWrong: this.productDetailForm.hasError('period'),
      isAgeWrong: this.productDetailForm.hasError('age'),
    });
    this.values = toSignal(this.productDetailForm.events.pipe(map(state)), { initialValue: state() });
    this.show(product.productType?.key);
  }

  ngOnInit(): void {
    if (!this.selectedProduct()) {
      this.show(this.wanted());
    }
    if (!this.clubCurrency()) {
      void this.noCurrency();
    }
  }

  protected openProductOptions(): void {
    if (!this.isLocked()) {
      this.productListOpen.update((isOpen) => !isOpen);
    }
  }

  protected selectProduct(kind: ProductOption): void {
    this.selectedProduct.set(kind);
    this.template.set(undefined);
    this.productListOpen.set(false);
    this.forgetHidden();
  }

  protected setTemplateType(template: Template): void {
    this.template.set(template);
    this.forgetHidden();
  }

  /** Suggests a period of one month from today, unless the product already has one. */
  protected setDateValues(isOn: boolean): void {
    const { availableFromTimestamp: from, availableUntilTimestamp: until } = this.productDetailForm.controls;
    if (!isOn || this.localProduct.availableFromTimestamp > -1 || from.value) return;

    const [today, later] = [new Date(), new Date()];
    later.setMonth(later.getMonth() + 1);
    from.setValue(isoDay(today));
    until.setValue(isoDay(later));
  }

  protected noteRemoved(clubMediaId: number): void {
    const queued = this.forms.deleteProductIds.value ?? [];
    this.forms.deleteProductIds.next([...queued, clubMediaId]);
  }

  /** Asks for the club's currency, because nothing can be sold without one. */
  protected async noCurrency(): Promise<void> {
    await this.currencies.ensure();
  }

  protected async editSeason(): Promise<void> {
    const season = this.season();
    const saved = await this.seasonSettings.createEditClubSeason(season && { ...season });
    if (saved) {
      this.editedSeason.set(saved);
    }
  }

  /** Returns the given product with the values of this form. */
  described(before: Product): Product {
    const key = this.key();
    const type = this.productTypes().find((record) => record.key === key);
    const values = this.productDetailForm.getRawValue();
    const { isLimitedPeriod, minAgeToggled, minAge, title, displayName, ...fields } = values;
    const from = this.dates.fromISO(fields.availableFromTimestamp).startOf('day');
    const until = this.dates.fromISO(fields.availableUntilTimestamp).endOf('day');
    const displayOptions = { ...before.displayOptions };
    if (minAgeToggled) {
      displayOptions.minimumAge = typedNumber(minAge);
    } else {
      delete displayOptions.minimumAge;
    }
    const product: Product = {
      ...before,
      ...fields,
      title: title.trim(),
      displayName: displayName.trim() || null,
      availableFromTimestamp: isLimitedPeriod && from.isValid ? from.toMillis() : -1,
      availableUntilTimestamp: isLimitedPeriod && until.isValid ? until.toMillis() : -1,
      displayOptions,
      clubSeasonId: this.editedSeason()?.clubSeasonId ?? before.clubSeasonId,
      currency: (before.currency || this.club().currency || 'gbp').toLowerCase(),
      ...(type && { productType: type, stripeProductTypeId: type.stripeProductTypeId }),
    };
    return key ? withoutUnwanted(product, key) : product;
  }

  private show(key: ProductKey | undefined): void {
    if (!key) return;
    this.selectedProduct.set(isTemplate(key) ? 'other' : key);
    if (isTemplate(key)) {
      this.template.set(key);
    }
  }

  /** Resets the fields that are hidden for this type of product. */
  private forgetHidden(): void {
    const { isLimitedPeriod, minAgeToggled, treasurerProduct } = this.productDetailForm.controls;
    if (this.isForEvents()) {
      isLimitedPeriod.setValue(false);
    }
    if (this.key() === 'membership') return;
    minAgeToggled.setValue(false);
    treasurerProduct.setValue(false);
  }
}

const isoDay = (date: Date) =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, '0'))
    .join('-');
