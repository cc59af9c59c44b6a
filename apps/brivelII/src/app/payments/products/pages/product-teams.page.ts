/*
 * Edits the team settings of a product on local copies, so nothing reaches the shared
 * `forms.fullProduct` until the user confirms. The copies are two signals, one for the product and
 * one for its join options, and the handlers replace their values instead of changing them in
 * place. `submitInfo` merges both, publishes the result and then leaves the page. `hasChanges`
 * compares both with the product that is still stored.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import { ionic } from '@app/shared/ionic';
import type { ContactLabel } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ExplainComponent } from '../components/explain.component';
import { StepHeaderComponent } from '../components/step-header.component';
import { parseTypedNumber } from '../data/plan-prices';
import { ProductTeamsService } from '../data/product-teams.service';
import { EditorStep } from './editor-step';

type JoinLimit = 'minJoinTeams' | 'maxJoinTeams';

/** The page of the product editor for the teams: those that can buy the product, and those that a buyer joins. */
@Component({
  selector: 'app-product-teams',
  imports: [ionic, ExplainComponent, SelectTextDirective, StepHeaderComponent, TranslatePipe],
  templateUrl: './product-teams.page.html',
  styleUrl: './product-steps.css',
})
export class ProductTeamsComponent extends EditorStep {
  private readonly productTeams = inject(ProductTeamsService);

  /**
   * Required inputs can't be read while the fields initialise, so they are read only inside
   * computed signals and methods, which run later.
   */
  readonly allContactLabels = input.required<ContactLabel[]>();
  readonly productType = input.required<string>();

  /**
   * The copy is shallow: nested objects are still those of the stored product, so they must be
   * replaced, never changed in place.
   */
  protected readonly localProduct = signal<Product>({ ...this.forms.fullProduct.value } as Product);
  /**
   * Must stay below `localProduct`, which it reads on creation. From then on the edits live here,
   * and `localProduct` keeps the old join options until `submitInfo` merges them.
   */
  protected readonly joinOptions = signal({ ...this.localProduct().displayOptions?.joinOnPurchase });
  protected readonly contactLabelIdsNames = computed(() =>
    this.productTeams.getTeamNames(this.localProduct().contactLabelIds, this.allContactLabels()),
  );
  protected readonly boughtContactLabelIdsNames = computed(() =>
    this.productTeams.getTeamNames(this.localProduct().boughtContactLabelIds, this.allContactLabels()),
  );
  protected readonly canJoin = computed(() => ['membership', 'pass'].includes(this.productType()));
  private readonly joinableTeamCount = computed(() => this.localProduct().boughtContactLabelIds?.length ?? 0);
  /**
   * The limits matter only when a buyer may choose several of at least two teams. Zero means that
   * a limit isn't set, so a maximum of 0 is never too low. With 3 teams, a minimum of 2 and a
   * maximum of 0 pass, a minimum of 2 and a maximum of 1 fail, and so does a minimum of 4.
   */
  protected readonly isValid = computed(() => {
    const teamCount = this.joinableTeamCount();
    const { selectMultiple, minJoinTeams = 0, maxJoinTeams = 0 } = this.joinOptions();
    if (teamCount < 2 || !selectMultiple) return true;

    const isMinimumValid = minJoinTeams >= 0 && minJoinTeams <= teamCount;
    const isMaximumTooLow = minJoinTeams > 0 && maxJoinTeams > 0 && maxJoinTeams < minJoinTeams;
    return isMinimumValid && maxJoinTeams >= 0 && !isMaximumTooLow;
  });

  protected async showTeams(field: 'contactLabelIds' | 'boughtContactLabelIds'): Promise<void> {
    const currentIds = this.localProduct()[field] ?? [];
    const selectedIds = await this.productTeams.showTeams(currentIds, this.allContactLabels());
    // Without a result the product stays as it is. An empty array is truthy, so removing the last
    // team is still stored.
    if (selectedIds) {
      this.localProduct.update((product) => ({ ...product, [field]: selectedIds }));
    }
  }

  protected toggleValue(requiredByTeams: boolean): void {
    this.localProduct.update((product) => ({ ...product, requiredByTeams }));
  }

  protected toggleSelectValue(selectMultiple: boolean): void {
    this.joinOptions.update((joinOptions) => ({ ...joinOptions, selectMultiple }));
  }

  protected toggleParentValue(joinParentGroup: boolean): void {
    this.joinOptions.update((joinOptions) => ({ ...joinOptions, joinParentGroup }));
  }

  protected setJoinLimit(limit: JoinLimit, text: string | null | undefined): void {
    // Text that gives no number becomes 0, which means no limit, and 2.6 becomes 3. Negative
    // numbers are kept here and rejected by `isValid`.
    const teamCount = Math.round(parseTypedNumber(text)) || 0;
    this.joinOptions.update((joinOptions) => ({ ...joinOptions, [limit]: teamCount }));
  }

  protected async submitInfo(): Promise<void> {
    // Copied first, because the `delete` below would otherwise change the object that the stored
    // product still holds.
    const displayOptions = { ...this.localProduct().displayOptions };
    const hasTeamsToJoin = this.canJoin() && this.joinableTeamCount() > 0;
    if (hasTeamsToJoin) {
      displayOptions.joinOnPurchase = this.joinOptions();
    } else {
      delete displayOptions.joinOnPurchase;
    }
    // An object without keys is stored as null.
    const hasDisplayOptions = Object.keys(displayOptions).length > 0;
    this.forms.fullProduct.next({
      ...this.localProduct(),
      displayOptions: hasDisplayOptions ? displayOptions : null,
    });
    await this.stack.pop();
  }

  protected hasChanges(): boolean {
    const product = this.forms.fullProduct.value;
    if (!product) return true;

    // Spread in the same way as the initial value of `joinOptions`, so missing options are an
    // empty object on both sides and don't count as a change.
    const joinOptions = { ...product.displayOptions?.joinOnPurchase };
    const editedValues = JSON.stringify([this.localProduct(), this.joinOptions()]);
    return editedValues !== JSON.stringify([product, joinOptions]);
  }
}
