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
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { Concession, ConcessionType, Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import {
  type ConcessionRow,
  concessionWords,
  entryOf,
  hasCashPrices,
  hasOtherPrices,
  hasTwins,
  isAskedFor,
  isChanged,
  isRowValid,
  newRow,
  pricesOf,
  rowOf,
  sharedOut,
  withCash,
} from '../data/concession-rows';
import { balanced, isAmount, type PlanPrices, tidied, typedNumber } from '../data/plan-prices';
import { ProductFormService } from '../data/product-form.service';
import { ProductTeamsService } from '../data/product-teams.service';
import { chooseConcession } from '../products.screens';
import { ExplainComponent } from './explain.component';
import { SelectTextDirective } from './select-text.directive';

type Price = 'cost' | 'costCash' | 'instalmentCost' | 'instalmentCostCash' | 'totalCost';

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
  private readonly mpus = inject(ProductTeamsService);

  readonly allConcessions = input.required<ConcessionType[]>();
  readonly allContactLabels = input.required<ContactLabel[]>();
  readonly currentClub = input.required<ClubRecord>();
  readonly productType = input.required<string>();
  protected readonly words = computed(() => concessionWords(this.productType()));
  /** The product with the price that is being edited on the same page. Without it, the stored price is used. */
  readonly pricedLike = input<Product>();
  /** Emitted when the last concession has been removed. */
  readonly allGone = output();
  /** If given, the list opens with a new concession of this name. */
  readonly selectedConcession = input<string>();

  protected readonly localProduct = { ...this.forms.fullProduct.value } as Product;
  /** The product whose price the concessions are compared with. */
  private readonly base = computed(() => this.pricedLike() ?? this.localProduct);
  protected readonly hasInstalments = computed(() => this.base().instalmentCount > 1);
  private readonly hasCashPrices = computed(() =>
    [this.base(), ...this.localProduct.concessionaryProducts.filter(isAskedFor)].some(hasCashPrices),
  );
  protected readonly prices = computed<Price[]>(() => [
    ...(this.hasInstalments() ? (['totalCost', 'cost', 'instalmentCost'] as const) : (['cost'] as const)),
    ...(this.hasCashPrices() ? (['costCash'] as const) : []),
    ...(this.hasCashPrices() && this.hasInstalments() ? (['instalmentCostCash'] as const) : []),
  ]);
  protected readonly symbol = computed(() => currencySymbol(this.currentClub().currency || 'gbp'));
  protected readonly rows = signal<ConcessionRow[]>(
    this.localProduct.concessionaryProducts.filter(isAskedFor).map((row) => rowOf(row, this.localProduct)),
  );
  protected readonly filteredConcessions = computed(() => {
    const used = new Set(this.rows().map(({ title }) => title.toLowerCase()));
    return this.allConcessions().filter(({ concessionType }) => !used.has(concessionType.toLowerCase()));
  });
  protected readonly isSpecial = computed(
    () => this.mpus.isSpecial(this.currentClub()) && this.productType() === 'membership',
  );
  readonly isValid = computed(() => this.rows().every(isRowValid));
  protected readonly isRowValid = isRowValid;
  protected readonly isAmount = isAmount;

  /** The concessions as they were in the product, until somebody edits their prices. */
  private readonly untouched = new Map(this.rows().map(({ key, entry }) => [key, entry]));

  constructor() {
    effect(() => {
      const product = this.base();
      untracked(() => this.rows.update((rows) => rows.map((row) => this.inPlan(row, product))));
    });
  }

  ngOnInit(): void {
    const name = this.selectedConcession();
    if (name) {
      this.addAnother(name);
    }
  }

  /**
   * Adapts a concession to a new number of instalments. It still costs the same in total, unless somebody has typed its
   * prices.
   */
  private inPlan(row: ConcessionRow, product: Product): ConcessionRow {
    const before = this.untouched.get(row.key);
    const next = { ...row };
    if (row.entry && before) {
      const [shared = before] = sharedOut([before], this.localProduct, product);
      const entry: Concession = { ...row.entry, ...pricesOf(shared) };
      if (!hasOtherPrices(row, product)) {
        Object.assign(next, pricesOf(rowOf(entry, product)));
      }
      next.entry = entry;
    }
    return { ...next, ...balanced(next, Math.max(product.instalmentCount, 1), 'count', product.currency) };
  }

  protected labelOf(field: Price): string {
    return this.hasInstalments() ? `rowPrices.${field}` : field;
  }

  protected async selectConcession(): Promise<void> {
    const name = await this.modals.open(chooseConcession, {
      allConcessions: this.filteredConcessions(),
      productType: this.productType(),
    });
    if (name) {
      this.addAnother(name);
    }
  }

  protected change(row: ConcessionRow, changes: Partial<ConcessionRow>): void {
    this.rows.update((rows) => rows.map((one) => (one.key === row.key ? { ...one, ...changes } : one)));
  }

  /** Whether the later instalments alone cost more than the total, so that the first one would be negative. */
  protected isBelowZero(row: ConcessionRow, field: Price): boolean {
    return field === 'cost' && this.hasInstalments() && typedNumber(row.cost) < 0;
  }

  protected typePrice(row: ConcessionRow, field: Price, text: string | null | undefined): void {
    const changes = { [field]: text ?? '' };
    const isCash = field === 'costCash' || field === 'instalmentCostCash';
    const next = { ...row, ...changes };
    if (this.hasInstalments() && !isCash) {
      Object.assign(
        changes,
        balanced(next, this.base().instalmentCount, field as keyof PlanPrices, this.base().currency),
      );
    }
    this.change(row, isCash ? changes : withCash(row, changes));
  }

  protected correctValues(row: ConcessionRow, field: Price): void {
    const right = tidied(row[field], this.base().currency);
    if (right !== row[field]) {
      this.typePrice(row, field, right);
    }
  }

  protected async saveConcession(row: ConcessionRow): Promise<void> {
    if (await this.refuseTwins()) return;
    this.lock([row]);
  }

  protected editConcession(row: ConcessionRow): void {
    this.change(row, { saved: false });
  }

  /** Restores the row as it was last saved. A new row is removed. */
  protected async cancel(row: ConcessionRow): Promise<void> {
    if (row.entry) return this.change(row, { ...rowOf(row.entry, this.base()), key: row.key });
    await this.without(row);
  }

  protected async discard(row: ConcessionRow): Promise<void> {
    const isStored = (row.entry?.stripeProductId ?? -1) > 0;
    if (isStored && !(await this.concessionWarning())) return;
    await this.without(row);
  }

  protected async showTeams(row: ConcessionRow): Promise<void> {
    const boughtContactLabelIds = await this.mpus.showTeams(
      row.boughtContactLabelIds,
      this.allContactLabels(),
    );
    if (boughtContactLabelIds) {
      this.change(row, { boughtContactLabelIds });
    }
  }

  protected teamNames({ boughtContactLabelIds }: ConcessionRow): string {
    return this.mpus.getTeamNames(boughtContactLabelIds, this.allContactLabels()).join(', ');
  }

  /** Whether any row is being edited. */
  readonly isOpen = computed(() => this.rows().some(({ saved }) => !saved));
  /** Whether any open row has changes that aren't in the product yet. */
  hasChanges(): boolean {
    return this.rows().some((row) => !row.saved && isChanged(row, this.base()));
  }

  /** The concessions of all rows that have been saved. */
  readonly entries = computed(() => this.rows().flatMap(({ entry }) => entry ?? []));

  /** Saves all rows. Returns false and shows an alert if two concessions have the same name. */
  async saveAllConcessions(): Promise<boolean> {
    if (await this.refuseTwins()) return false;
    this.lock(this.rows());
    return true;
  }

  private addAnother(name: string): void {
    this.rows.update((rows) => [...rows, newRow(name, this.base())]);
  }

  private lock(changed: readonly ConcessionRow[]): void {
    const keys = new Set(changed.map(({ key }) => key));
    for (const row of changed) {
      if (hasOtherPrices(row, this.base())) {
        this.untouched.delete(row.key);
      }
    }
    this.rows.update((rows) =>
      rows.map((row) =>
        keys.has(row.key)
          ? {
              ...row,
              saved: true,
              entry: entryOf(row, this.base(), this.allConcessions(), this.hasCashPrices()),
            }
          : row,
      ),
    );
    this.publish();
  }

  private async without(row: ConcessionRow): Promise<void> {
    this.rows.update((rows) => rows.filter(({ key }) => key !== row.key));
    if (row.entry) {
      this.publish();
    }
    if (!this.rows().length) {
      this.allGone.emit();
    }
  }

  /** Updates the shared product. Rows that are still being edited are left out. */
  private publish(): void {
    const concessionaryProducts = this.rows().flatMap(({ entry }) => entry ?? []);
    const product = this.forms.fullProduct.value ?? this.localProduct;
    this.forms.fullProduct.next({ ...product, concessionaryProducts });
  }

  private async refuseTwins(): Promise<boolean> {
    if (!hasTwins(this.rows())) return false;
    void this.alerts.showMessage(undefined, `${this.words()}twins`);
    return true;
  }

  private concessionWarning(): Promise<boolean> {
    return this.alerts.confirm(
      `${this.words()}deleteConcession`,
      'productEditor.deleteConcessionMessage',
      'productEditor.delete',
    );
  }
}
