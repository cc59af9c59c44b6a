/*
 * Holds the editable list of a product's concessions as a signal of rows, and writes saved rows
 * back to the product in `ProductFormService`. The rows start from the active concessions of a
 * copy of that product. Typing changes only a row; confirming the row converts it into its
 * `savedConcession` and publishes the product again. When the priced product changes, an effect
 * adapts the rows to it, starting from `originalConcessions` where a row still has an entry there.
 * Rows are replaced, not mutated, and are found by their `key`, because a caller may hold an older
 * copy of a row.
 */
import {
  Component,
  computed,
  effect,
  inject,
  input,
  type OnInit,
  output,
  signal,
  untracked,
} from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { currencySymbol } from '@app/shared/data/texts';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { Concession, ConcessionType, Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import {
  adaptConcessionsToPlan,
  addMatchingCashPrices,
  type ConcessionRow,
  concessionTextPrefix,
  createConcessionRow,
  hasCashPrices,
  hasChangedPrices,
  hasDuplicateTitles,
  isActiveConcession,
  isRowChanged,
  isRowValid,
  pickPrices,
  toConcession,
  toConcessionRow,
} from '../data/concession-rows';
import { balancePrices, isValidAmount, parseTypedNumber, reformatAmount } from '../data/plan-prices';
import { ProductFormService } from '../data/product-form.service';
import { ProductTeamsService } from '../data/product-teams.service';
import { chooseConcession } from '../products.screens';
import { ExplainComponent } from './explain.component';

/**
 * `updatePrice` uses these names as keys of a row change and `correctValues` reads the row by
 * them, so each must also be a field of `ConcessionRow`.
 */
type PriceField = 'cost' | 'costCash' | 'instalmentCost' | 'instalmentCostCash' | 'totalCost';

/** The list in which an administrator edits the concessions of a product, such as a lower price for students. */
@Component({
  selector: 'app-concession-rows',
  imports: [ionic, ExplainComponent, InvalidDirective, SelectTextDirective, TranslatePipe],
  templateUrl: './concession-rows.component.html',
  styleUrls: ['../pages/product-steps.css', './fields.css'],
})
export class ConcessionRowsComponent implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly forms = inject(ProductFormService);
  private readonly modals = inject(ModalService);
  private readonly productTeams = inject(ProductTeamsService);

  readonly allConcessions = input.required<ConcessionType[]>();
  readonly allContactLabels = input.required<ContactLabel[]>();
  readonly currentClub = input.required<ClubRecord>();
  readonly productType = input.required<string>();
  protected readonly textPrefix = computed(() => concessionTextPrefix(this.productType()));
  /** The product with the price that is being edited on the same page. Without it, the stored price is used. */
  readonly productWithNewPrice = input<Product>();
  /** Emitted when the last concession has been removed. */
  readonly lastRemoved = output();
  /** If given, the list opens with a new concession of this name. */
  readonly selectedConcession = input<string>();

  /**
   * A shallow copy made once, so products published later don't reach it. The service must hold a
   * product before this component is created, because the initial rows read
   * `concessionaryProducts` at once.
   */
  protected readonly localProduct = { ...this.forms.fullProduct.value } as Product;
  /** The product whose price the concessions are compared with. */
  private readonly pricedProduct = computed(() => this.productWithNewPrice() ?? this.localProduct);
  /**
   * A count of 0 or 1 means a single payment. The instalment fields appear from 2 upwards.
   */
  protected readonly hasInstalments = computed(() => this.pricedProduct().instalmentCount > 1);
  /**
   * One cash price on the product or on an active concession is enough to show the cash fields in
   * all rows. The concessions come from the starting copy, so typing in a row doesn't change the
   * set of fields.
   */
  private readonly hasCashPrices = computed(() => {
    const concessions = this.localProduct.concessionaryProducts.filter(isActiveConcession);
    return [this.pricedProduct(), ...concessions].some(hasCashPrices);
  });
  /**
   * The order here is the order of the list: with instalments and cash prices it is `totalCost`,
   * `cost`, `instalmentCost`, `costCash`, `instalmentCostCash`; with cash prices alone it is
   * `cost`, `costCash`.
   */
  protected readonly priceFields = computed(() => {
    const fields: PriceField[] = this.hasInstalments() ? ['totalCost', 'cost', 'instalmentCost'] : ['cost'];
    if (this.hasCashPrices()) {
      fields.push('costCash');
    }
    if (this.hasCashPrices() && this.hasInstalments()) {
      fields.push('instalmentCostCash');
    }
    return fields;
  });
  /**
   * `||` also replaces an empty currency, so the symbol is then the one for "gbp".
   */
  protected readonly symbol = computed(() => currencySymbol(this.currentClub().currency || 'gbp'));
  /**
   * Inputs aren't bound yet when fields are initialised, so the rows are first built with the
   * stored product. The effect in the constructor then adapts them to the price being edited.
   */
  protected readonly rows = signal<ConcessionRow[]>(
    this.localProduct.concessionaryProducts
      .filter(isActiveConcession)
      .map((concession) => toConcessionRow(concession, this.localProduct)),
  );
  /**
   * Follows the titles as they are typed and ignores case: a row called "student" removes the type
   * "Student" from the choice.
   */
  protected readonly filteredConcessions = computed(() => {
    const usedTitles = new Set(this.rows().map(({ title }) => title.toLowerCase()));
    return this.allConcessions().filter(
      ({ concessionType }) => !usedTitles.has(concessionType.toLowerCase()),
    );
  });
  protected readonly canChooseTeams = computed(
    () => this.productTeams.isSpecial(this.currentClub()) && this.productType() === 'membership',
  );
  /**
   * An empty list counts as valid, because `every` is true for no rows.
   */
  readonly isValid = computed(() => this.rows().every(isRowValid));
  /**
   * Templates can reach only members of the class, so the imported functions are exposed here.
   */
  protected readonly isRowValid = isRowValid;
  protected readonly isAmount = isValidAmount;

  /**
   * The original concessions, by the key of their row. Concessions are removed from here when somebody edits their
   * prices.
   */
  private readonly originalConcessions = new Map(
    this.rows().map(({ key, savedConcession }) => [key, savedConcession]),
  );

  constructor() {
    effect(() => {
      const product = this.pricedProduct();
      // Only the priced product may start this effect. `untracked` keeps signals that are read
      // while the rows are adapted from becoming dependencies too.
      untracked(() => this.rows.update((rows) => rows.map((row) => this.adaptToPlan(row, product))));
    });
  }

  ngOnInit(): void {
    // The input can be read here but not in the constructor, where it isn't bound yet.
    const name = this.selectedConcession();
    if (name) {
      this.addConcession(name);
    }
  }

  /**
   * Adapts a concession to a new number of instalments. It still costs the same in total, unless somebody has typed its
   * prices.
   */
  private adaptToPlan(row: ConcessionRow, product: Product): ConcessionRow {
    // The copy matters because `Object.assign` below would otherwise change the row that the
    // signal still holds.
    const adaptedRow = { ...row };
    // Finds nothing for a new row, or for one that was confirmed with changed prices. Such a row
    // skips the adaptation and is only balanced at the end.
    const originalConcession = this.originalConcessions.get(row.key);
    if (row.savedConcession && originalConcession) {
      // Each adaptation starts from the original concession and the stored product, not from the
      // previous result. Going from 3 instalments to 4 and back to 3 therefore doesn't pile up
      // rounding differences.
      const [adaptedConcession = originalConcession] = adaptConcessionsToPlan(
        [originalConcession],
        this.localProduct,
        product,
      );
      // Only the prices come from the adapted concession, so a title or teams confirmed since then
      // are kept.
      const concession: Concession = { ...row.savedConcession, ...pickPrices(adaptedConcession) };
      // Typed prices that aren't confirmed stay in the row. `savedConcession` is adapted all the
      // same, so cancelling brings back prices that fit the new plan.
      if (!hasChangedPrices(row, product)) {
        Object.assign(adaptedRow, pickPrices(toConcessionRow(concession, product)));
      }
      adaptedRow.savedConcession = concession;
    }
    const instalmentCount = Math.max(product.instalmentCount, 1);
    // 'count' stands where `updatePrice` passes the typed field, because here the plan has changed
    // and not a price.
    const newTotal = balancePrices(adaptedRow, instalmentCount, 'count', product.currency);
    return { ...adaptedRow, ...newTotal };
  }

  /**
   * In a plan, `cost` is only the first instalment and needs another label: `rowPrices.cost`
   * instead of `cost`.
   */
  protected getPriceLabelKey(field: PriceField): string {
    return this.hasInstalments() ? `rowPrices.${field}` : field;
  }

  protected async selectConcession(): Promise<void> {
    const selectedName = await this.modals.open(chooseConcession, {
      allConcessions: this.filteredConcessions(),
      productType: this.productType(),
    });
    if (selectedName) {
      this.addConcession(selectedName);
    }
  }

  /**
   * Merges the changes into the current row with the same key, not into the one passed in, so an
   * outdated argument can't undo other changes. If the row is gone, nothing happens.
   */
  protected updateRow(changedRow: ConcessionRow, changes: Partial<ConcessionRow>): void {
    this.rows.update((rows) =>
      rows.map((row) => (row.key === changedRow.key ? { ...row, ...changes } : row)),
    );
  }

  /** Whether the later instalments alone cost more than the total, so that the first one would be negative. */
  protected isFirstInstalmentNegative(row: ConcessionRow, field: PriceField): boolean {
    // With 3 instalments, a total of 100 and later instalments of 60, the first would be 100 − 2 ×
    // 60 = −20.
    return field === 'cost' && this.hasInstalments() && parseTypedNumber(row.cost) < 0;
  }

  protected updatePrice(row: ConcessionRow, field: PriceField, text: string | null | undefined): void {
    const changes = { [field]: text ?? '' };
    // Cash prices are stored as typed and don't take part in the balancing.
    if (field === 'costCash' || field === 'instalmentCostCash') {
      this.updateRow(row, changes);
      return;
    }

    if (this.hasInstalments()) {
      const { instalmentCount, currency } = this.pricedProduct();
      // The balancing sees the row with the new text already in it, and `field` tells it which
      // price was typed. Its results overwrite entries in `changes`, so all of them reach the row
      // in one update.
      const balancedPrices = balancePrices({ ...row, ...changes }, instalmentCount, field, currency);
      Object.assign(changes, balancedPrices);
    }
    // `row` is still the state before typing, and `changes` holds the new prices.
    this.updateRow(row, addMatchingCashPrices(row, changes));
  }

  protected correctValues(row: ConcessionRow, field: PriceField): void {
    const formattedPrice = reformatAmount(row[field], this.pricedProduct().currency);
    // An unchanged text is skipped, so leaving a field untouched doesn't balance the prices again.
    // A corrected one goes through `updatePrice` so that the dependent prices follow.
    if (formattedPrice !== row[field]) {
      this.updatePrice(row, field, formattedPrice);
    }
  }

  protected async saveConcession(row: ConcessionRow): Promise<void> {
    // The check covers all rows, including those that are still being edited.
    const hasDuplicates = await this.refuseDuplicateTitles();
    if (!hasDuplicates) {
      this.confirmRows([row]);
    }
  }

  protected editConcession(row: ConcessionRow): void {
    // `savedConcession` stays in place, so `cancelEditing` can restore it and the shared product
    // keeps the last saved values meanwhile.
    this.updateRow(row, { isConfirmed: false });
  }

  /** Restores the row as it was last saved. A new row is removed. */
  protected async cancelEditing(row: ConcessionRow): Promise<void> {
    if (row.savedConcession) {
      const savedRow = toConcessionRow(row.savedConcession, this.pricedProduct());
      // The old key is kept because `originalConcessions` and `updateRow` find the row by it.
      this.updateRow(row, { ...savedRow, key: row.key });
    } else {
      await this.removeRow(row);
    }
  }

  protected async deleteConcession(row: ConcessionRow): Promise<void> {
    // A concession that was never saved, or has no positive id, exists only in this editor and is
    // removed without a question.
    const storedId = row.savedConcession?.stripeProductId ?? -1;
    const isStoredOnServer = storedId > 0;
    if (isStoredOnServer && !(await this.confirmDeletion())) return;

    await this.removeRow(row);
  }

  protected async showTeams(row: ConcessionRow): Promise<void> {
    const boughtContactLabelIds = await this.productTeams.showTeams(
      row.boughtContactLabelIds,
      this.allContactLabels(),
    );
    // An empty list is truthy, so it replaces the teams. Only a missing result leaves them as they
    // were.
    if (boughtContactLabelIds) {
      this.updateRow(row, { boughtContactLabelIds });
    }
  }

  protected getTeamNames({ boughtContactLabelIds }: ConcessionRow): string {
    return this.productTeams.getTeamNames(boughtContactLabelIds, this.allContactLabels()).join(', ');
  }

  /** Whether any row is being edited. */
  readonly isEditing = computed(() => this.rows().some(({ isConfirmed }) => !isConfirmed));
  /** Whether any row that is being edited has changes. */
  hasChanges(): boolean {
    // Confirmed rows are left out, because their values are already in the shared product.
    return this.rows().some((row) => !row.isConfirmed && isRowChanged(row, this.pricedProduct()));
  }

  /** The concessions of all rows that have been saved. */
  readonly savedConcessions = computed(() =>
    this.rows().flatMap(({ savedConcession }) => savedConcession ?? []),
  );

  /** Saves all rows. Returns false and shows an alert if two concessions have the same name. */
  async saveAllConcessions(): Promise<boolean> {
    const hasDuplicates = await this.refuseDuplicateTitles();
    if (hasDuplicates) return false;

    // Rows that are already confirmed are converted again too, so that all concessions are based
    // on the current priced product.
    this.confirmRows(this.rows());
    return true;
  }

  private addConcession(name: string): void {
    this.rows.update((rows) => [...rows, createConcessionRow(name, this.pricedProduct())]);
  }

  private confirmRows(rowsToConfirm: readonly ConcessionRow[]): void {
    for (const row of rowsToConfirm) {
      // This check runs before confirming replaces `savedConcession`. Without its entry in the
      // map, the row keeps the prices somebody typed when the plan changes later.
      if (hasChangedPrices(row, this.pricedProduct())) {
        this.originalConcessions.delete(row.key);
      }
    }
    const keys = new Set(rowsToConfirm.map(({ key }) => key));
    this.rows.update((rows) => rows.map((row) => (keys.has(row.key) ? this.toConfirmedRow(row) : row)));
    // Has to follow the update of the rows, because it publishes what `savedConcessions` derives
    // from them.
    this.updateSharedProduct();
  }

  private toConfirmedRow(row: ConcessionRow): ConcessionRow {
    const savedConcession = toConcession(
      row,
      this.pricedProduct(),
      this.allConcessions(),
      this.hasCashPrices(),
    );
    return { ...row, isConfirmed: true, savedConcession };
  }

  private async removeRow(removedRow: ConcessionRow): Promise<void> {
    this.rows.update((rows) => rows.filter((row) => row.key !== removedRow.key));
    // A row that was never saved isn't in the shared product, so there is nothing to publish.
    if (removedRow.savedConcession) {
      this.updateSharedProduct();
    }
    // Comes after publishing, so that a listener already finds the product without the concession.
    // Cancelling the only new row also ends up here.
    if (!this.rows().length) {
      this.lastRemoved.emit();
    }
  }

  /** Updates the product that all pages of the editor share. Changes that aren't confirmed yet are left out. */
  private updateSharedProduct(): void {
    // Starts from the latest shared product, so that only the concessions are replaced and changes
    // made elsewhere survive.
    const product = this.forms.fullProduct.value ?? this.localProduct;
    const concessionaryProducts = this.savedConcessions();
    this.forms.fullProduct.next({ ...product, concessionaryProducts });
  }

  /** Shows an alert if two concessions have the same name. Returns whether that is so. */
  private async refuseDuplicateTitles(): Promise<boolean> {
    const hasDuplicates = hasDuplicateTitles(this.rows());
    if (hasDuplicates) {
      // The alert isn't awaited, so the caller gets its answer while the alert is still open.
      void this.alerts.showMessage(undefined, `${this.textPrefix()}twins`);
    }
    return hasDuplicates;
  }

  private confirmDeletion(): Promise<boolean> {
    return this.alerts.confirm(
      `${this.textPrefix()}deleteConcession`,
      'productEditor.deleteConcessionMessage',
      'productEditor.delete',
    );
  }
}
