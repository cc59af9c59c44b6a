import { Component, computed, inject, input, signal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { ContactLabel } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ExplainComponent } from '../components/explain.component';
import { StepHeaderComponent } from '../components/step-header.component';
import { typedNumber } from '../data/plan-prices';
import { ProductTeamsService } from '../data/product-teams.service';
import { EditorStep } from './editor-step';

type Bound = 'minJoinTeams' | 'maxJoinTeams';

/** The page of the product editor for the teams: those that can buy the product, and those that a buyer joins. */
@Component({
  selector: 'app-product-teams',
  imports: [ionic, ExplainComponent, StepHeaderComponent, TranslatePipe],
  templateUrl: './product-teams.page.html',
  styleUrl: './product-steps.css',
})
export class ProductTeamsComponent extends EditorStep {
  private readonly mpus = inject(ProductTeamsService);

  readonly allContactLabels = input.required<ContactLabel[]>();
  readonly productType = input.required<string>();

  protected readonly localProduct = signal<Product>({ ...this.forms.fullProduct.value } as Product);
  protected readonly join = signal({ ...this.localProduct().displayOptions?.joinOnPurchase });
  protected readonly contactLabelIdsNames = computed(() =>
    this.mpus.getTeamNames(this.localProduct().contactLabelIds, this.allContactLabels()),
  );
  protected readonly boughtContactLabelIdsNames = computed(() =>
    this.mpus.getTeamNames(this.localProduct().boughtContactLabelIds, this.allContactLabels()),
  );
  protected readonly canJoin = computed(() => ['membership', 'pass'].includes(this.productType()));
  private readonly joinable = computed(() => this.localProduct().boughtContactLabelIds?.length ?? 0);
  protected readonly isValid = computed(() => {
    const { selectMultiple, minJoinTeams: least = 0, maxJoinTeams: most = 0 } = this.join();
    if (this.joinable() < 2 || !selectMultiple) return true;
    return !(least < 0 || least > this.joinable() || most < 0 || (least && most && most < least));
  });

  protected async showTeams(list: 'contactLabelIds' | 'boughtContactLabelIds'): Promise<void> {
    const chosen = await this.mpus.showTeams(this.localProduct()[list] ?? [], this.allContactLabels());
    if (chosen) {
      this.localProduct.update((product) => ({ ...product, [list]: chosen }));
    }
  }

  protected toggleValue(requiredByTeams: boolean): void {
    this.localProduct.update((product) => ({ ...product, requiredByTeams }));
  }

  protected toggleSelectValue(selectMultiple: boolean): void {
    this.join.update((join) => ({ ...join, selectMultiple }));
  }

  protected toggleParentValue(joinParentGroup: boolean): void {
    this.join.update((join) => ({ ...join, joinParentGroup }));
  }

  protected setBound(bound: Bound, text: string | null | undefined): void {
    this.join.update((join) => ({ ...join, [bound]: Math.round(typedNumber(text)) || 0 }));
  }

  protected async submitInfo(): Promise<void> {
    const displayOptions = { ...this.localProduct().displayOptions };
    if (this.canJoin() && this.joinable()) {
      displayOptions.joinOnPurchase = this.join();
    } else {
      delete displayOptions.joinOnPurchase;
    }
    this.forms.fullProduct.next({
      ...this.localProduct(),
      displayOptions: Object.keys(displayOptions).length ? displayOptions : null,
    });
    await this.stack.pop();
  }

  protected hasChanges(): boolean {
    const { fullProduct } = this.forms;
    const before = fullProduct.value && [
      fullProduct.value,
      { ...fullProduct.value.displayOptions?.joinOnPurchase },
    ];
    return JSON.stringify([this.localProduct(), this.join()]) !== JSON.stringify(before);
  }
}
