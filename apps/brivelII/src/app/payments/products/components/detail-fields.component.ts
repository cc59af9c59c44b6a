/*
 * Builds the details form from a copy of the shared product, and merges what was entered into a
 * product when `applyDetails` is called. Signals hold the state that isn't in the form: the chosen
 * type, the edited season and a running upload. Form events feed the `values` signal, from which
 * `canSave` and other computed values follow. The constructor needs a product in
 * `ProductFormService` and selects its type; `ngOnInit` then falls back to the type from the input
 * and asks for a missing currency. `applyDetails` returns a new product and leaves storing it to
 * the caller.
 */
import { Component, computed, inject, input, type OnInit, output, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ReactiveFormsModule } from '@angular/forms';
import { ClubCurrencyService, hasCurrency } from '@app/payments/accounts/data/club-currency.service';
import { XeroApiService } from '@app/payments/accounts/data/xero-api.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { currencySymbol } from '@app/shared/data/texts';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { EventFixture } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import type {
  ClubSeason,
  Product,
  ProductDisplayOptions,
  ProductTypeRecord,
} from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { map } from 'rxjs';
import { parseTypedNumber } from '../data/plan-prices';
import { type DetailsForm, MAX_DESCRIPTION_LENGTH, ProductFormService } from '../data/product-form.service';
import {
  iconByType,
  isTemplate,
  kindIcons,
  type ProductKey,
  type ProductOption,
  productOptions,
  resetUnusedFields,
  type Template,
  templates,
} from '../data/product-kinds';
import { SeasonSettingsService } from '../data/season-settings.service';
import { ExplainComponent } from './explain.component';
import { ProductImagesComponent } from './product-images.component';

/** From this length on, the description shows how many characters are used. */
const COUNTER_MIN_LENGTH = 250;

/** The form for a product's type, name, pictures and season. At first, it shows the product in `ProductFormService`. */
@Component({
  selector: 'app-detail-fields',
  imports: [
    ionic,
    ExplainComponent,
    ProductImagesComponent,
    ReactiveFormsModule,
    SelectTextDirective,
    TranslatePipe,
  ],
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
  readonly initialType = input<ProductKey>();

  /** The id of the form, so that a button elsewhere on the page can submit it. */
  readonly formId = input('details');
  readonly submitted = output();

  protected readonly productOptions = productOptions;
  protected readonly templates = templates;
  protected readonly iconByType = iconByType;

  /**
   * `noClub` stands in until the service emits a club.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly localProduct: Product;
  protected readonly productDetailForm: DetailsForm;
  /**
   * Set in the constructor, because the form must exist first; its type is inferred from there.
   * The computed fields below may still refer to it, since they run only when they are read.
   */
  protected readonly values;
  readonly isNew: boolean;

  protected readonly selectedProduct = signal<ProductOption | undefined>(undefined);
  protected readonly template = signal<Template | undefined>(undefined);
  protected readonly productListOpen = signal(false);
  protected readonly showMoreMedia = signal(false);
  /**
   * While this is true, `canSave` is false, so the product can't be saved in the middle of an
   * upload.
   */
  readonly uploading = signal(false);
  private readonly editedSeason = signal<ClubSeason | undefined>(undefined);

  /** The club's Xero account, which can record the income from the product. */
  protected readonly xeroConnectedAccount = resource({
    loader: () => this.xeroApiService.getXeroConnectedAccount(true, false),
  });

  /**
   * A season saved in the dialog takes precedence over the one from the input.
   */
  protected readonly season = computed(() => this.editedSeason() ?? this.currentSeason());
  readonly typeKey = computed<ProductKey | undefined>(() => {
    const selectedProduct = this.selectedProduct();
    // 'other' is only a group of templates. Until one of them is chosen the key is undefined,
    // which also keeps `canSave` false.
    return selectedProduct === 'other' ? this.template() : selectedProduct;
  });
  protected readonly clubCurrency = computed(() => {
    const club = this.club();
    // The empty text means that there is no currency: `canSave` stays false and `ngOnInit` asks
    // for one.
    if (!hasCurrency(club)) return '';

    const code = club.currency.toUpperCase();
    const symbol = currencySymbol(club.currency);
    // Gives "£ GBP" for a currency with a symbol of its own. Where the symbol is just the code,
    // the code isn't shown twice.
    return symbol === code ? code : `${symbol} ${code}`;
  });
  readonly hasImages = computed(() => this.values().clubMedias.length > 0);
  /**
   * One of these conditions is enough to fix the type. A new product stays open to change only
   * with at most one instalment, no pictures, no fixture as its origin and none of the listed
   * event types.
   */
  protected readonly isTypeFixed = computed(
    () =>
      !this.isNew ||
      this.localProduct.instalmentCount > 1 ||
      this.hasImages() ||
      this.fromFixture() ||
      ['Fixture', 'Training', 'Social'].includes(this.event()?.eventType ?? ''),
  );
  /** Match fees and tickets have no pictures, and no period of sale of their own. */
  protected readonly isForEvents = computed(
    () => this.typeKey() === 'matchfee' || this.typeKey() === 'ticket',
  );
  /**
   * At 250 characters nothing is shown, and from 251 the counter appears. The test for the upper
   * limit comes first, because a text that is too long also passes the second one.
   */
  protected readonly descriptionCounter = computed(() => {
    const { length } = this.values().description;
    if (length > MAX_DESCRIPTION_LENGTH) return { key: 'productEditor.tooLong', length };
    if (length > COUNTER_MIN_LENGTH) return { key: 'productEditor.ofLongest', length };
    return undefined;
  });
  readonly canSave = computed(
    () => this.values().isValid && !!this.typeKey() && !this.uploading() && !!this.clubCurrency(),
  );

  /** Whether the name is long enough. */
  hasTitle(): boolean {
    const { title, isTitleShort } = this.values();
    // Both tests are needed: a name made of spaces can reach the minimum length but is empty once
    // trimmed.
    return !!title.trim() && !isTitleShort;
  }

  hasChanges(): boolean {
    // The season isn't a control of the form, so `dirty` doesn't cover it.
    return this.productDetailForm.dirty || !!this.editedSeason();
  }

  protected changeMedia(clubMedias: ClubMedia[]): void {
    this.productDetailForm.controls.clubMedias.setValue(clubMedias);
    // Setting a value in code doesn't mark the form as dirty, and without this `hasChanges` would
    // miss the new pictures.
    this.productDetailForm.markAsDirty();
  }

  constructor() {
    addIcons({ ...kindIcons });
    const product = this.forms.fullProduct.value;
    if (!product) throw new Error('There is no product to edit');

    this.localProduct = { ...product };
    // Written as a negated comparison so that a missing id also counts as new, since `undefined >
    // 0` is false.
    this.isNew = !(product.stripeProductId > 0);
    const form = this.forms.configureMembershipForm(product);
    this.productDetailForm = form;
    // Any form event leads to a fresh snapshot of the whole form. The initial value is needed
    // because the form emits nothing on subscription.
    this.values = toSignal(form.events.pipe(map(() => getFormState(form))), {
      initialValue: getFormState(form),
    });
    this.selectType(product.productType?.key);
  }

  ngOnInit(): void {
    // The product's own type, selected in the constructor, wins over the input, which can't be
    // read before this point.
    if (!this.selectedProduct()) {
      this.selectType(this.initialType());
    }
    if (!this.clubCurrency()) {
      void this.askForCurrency();
    }
  }

  protected openProductOptions(): void {
    if (!this.isTypeFixed()) {
      this.productListOpen.update((isOpen) => !isOpen);
    }
  }

  protected selectProduct(productOption: ProductOption): void {
    this.selectedProduct.set(productOption);
    this.template.set(undefined);
    this.productListOpen.set(false);
    // Must come after the signals are set, because it reads `typeKey`, which is derived from them.
    // For 'other' the key is undefined here, so the membership fields are reset.
    this.resetHiddenFields();
  }

  protected setTemplateType(template: Template): void {
    this.template.set(template);
    this.resetHiddenFields();
  }

  /** Suggests a period of one month from today, unless the product already has one. */
  protected setDateValues(isLimitedPeriod: boolean): void {
    const { availableFromTimestamp, availableUntilTimestamp } = this.productDetailForm.controls;
    // A stored start of -1 means that there is no period. A date already typed into the form also
    // counts, so the suggestion doesn't overwrite it.
    const hasPeriod = this.localProduct.availableFromTimestamp > -1 || !!availableFromTimestamp.value;
    if (!isLimitedPeriod || hasPeriod) return;

    const today = new Date();
    const nextMonth = new Date(today);
    // The month may run past the end of the year: in December, `setMonth(12)` moves on to January
    // of the next year.
    nextMonth.setMonth(today.getMonth() + 1);
    availableFromTimestamp.setValue(toIsoDate(today));
    availableUntilTimestamp.setValue(toIsoDate(nextMonth));
  }

  protected queuePictureDeletion(clubMediaId: number): void {
    const queuedIds = this.forms.deleteProductIds.value ?? [];
    // The id is only queued here; the picture isn't deleted yet. A new array is emitted instead of
    // changing the one the subject holds.
    this.forms.deleteProductIds.next([...queuedIds, clubMediaId]);
  }

  /** Asks for the club's currency, because nothing can be sold without one. */
  protected async askForCurrency(): Promise<void> {
    await this.currencies.ensureCurrency();
  }

  protected async editSeason(): Promise<void> {
    const season = this.season();
    // The dialog gets a copy, so edits that are given up don't show in the current season. Without
    // a season it gets undefined.
    const savedSeason = await this.seasonSettings.createEditClubSeason(season && { ...season });
    if (savedSeason) {
      this.editedSeason.set(savedSeason);
    }
  }

  /** Returns the given product with the values of this form. */
  applyDetails(product: Product): Product {
    const typeKey = this.typeKey();
    const productType = this.productTypes().find(({ key }) => key === typeKey);
    const formValues = this.productDetailForm.getRawValue();
    // These three controls only steer the conversion below, so they are kept out of the fields
    // spread into the product.
    const { isLimitedPeriod, minAgeToggled, minAge, ...productFields } = formValues;
    // Both days are included: 2027-01-01 to 2027-01-31 runs from the start of the 1st to the last
    // millisecond of the 31st. An empty date is invalid and becomes -1 below.
    const firstDay = this.dates.fromISO(productFields.availableFromTimestamp).startOf('day');
    const lastDay = this.dates.fromISO(productFields.availableUntilTimestamp).endOf('day');
    const minimumAge = minAgeToggled ? parseTypedNumber(minAge) : undefined;
    // The order matters: form values replace those of the product, and the entries after the
    // spreads replace the form's raw texts, such as dates that have to become timestamps.
    const changedProduct: Product = {
      ...product,
      ...productFields,
      title: productFields.title.trim(),
      displayName: productFields.displayName.trim() || null,
      availableFromTimestamp: isLimitedPeriod && firstDay.isValid ? firstDay.toMillis() : -1,
      availableUntilTimestamp: isLimitedPeriod && lastDay.isValid ? lastDay.toMillis() : -1,
      displayOptions: setMinimumAge(product.displayOptions, minimumAge),
      clubSeasonId: this.editedSeason()?.clubSeasonId ?? product.clubSeasonId,
      currency: (product.currency || this.club().currency || 'gbp').toLowerCase(),
    };
    // If the list has no record for the chosen key, the product keeps the type it had.
    if (productType) {
      changedProduct.productType = productType;
      changedProduct.stripeProductTypeId = productType.stripeProductTypeId;
    }
    // Runs last, so that it works on the merged values and the new type.
    return typeKey ? resetUnusedFields(changedProduct, typeKey) : changedProduct;
  }

  private selectType(typeKey: ProductKey | undefined): void {
    if (!typeKey) return;

    // The reverse of `typeKey`: a template is stored as 'other' plus the template itself.
    if (isTemplate(typeKey)) {
      this.selectedProduct.set('other');
      this.template.set(typeKey);
    } else {
      this.selectedProduct.set(typeKey);
    }
  }

  /** Resets the fields that are hidden for this type of product. */
  private resetHiddenFields(): void {
    // Hidden controls stay in the form, and `getRawValue` would still pass their values on to the
    // product.
    const { isLimitedPeriod, minAgeToggled, treasurerProduct } = this.productDetailForm.controls;
    if (this.isForEvents()) {
      isLimitedPeriod.setValue(false);
    }
    if (this.typeKey() !== 'membership') {
      minAgeToggled.setValue(false);
      treasurerProduct.setValue(false);
    }
  }
}

/**
 * Reads the state afresh on each call. The errors 'period' and 'age' are set on the form as a
 * whole, so they are looked up there and not on a control.
 */
const getFormState = (form: DetailsForm) => ({
  ...form.getRawValue(),
  isValid: form.valid,
  isTitleShort: form.controls.title.hasError('minlength'),
  isPeriodWrong: form.hasError('period'),
  isAgeWrong: form.hasError('age'),
});

function setMinimumAge(
  displayOptions: Product['displayOptions'],
  minimumAge: number | undefined,
): ProductDisplayOptions {
  // The copy leaves the options of the given product untouched. Spreading missing options gives an
  // empty object.
  const changedOptions = { ...displayOptions };
  // Compares with undefined, so that an age of 0 is stored and not taken for "no minimum".
  if (minimumAge === undefined) {
    delete changedOptions.minimumAge;
  } else {
    changedOptions.minimumAge = minimumAge;
  }
  return changedOptions;
}

/** Formats a date as "2027-01-31", in the time zone of the device. */
function toIsoDate(date: Date): string {
  // `getMonth` counts from 0, so January becomes "01". `toISOString` would use UTC and could give
  // the neighbouring day around midnight.
  const month = String(date.getMonth() + 1).padStart(2, '0');
  const day = String(date.getDate()).padStart(2, '0');
  return `${date.getFullYear()}-${month}-${day}`;
}
