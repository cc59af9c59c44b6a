import { Component, input, viewChild } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { EventFixture } from '@common/wire/events';
import type { ClubSeason, ProductTypeRecord } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { DetailFieldsComponent } from '../components/detail-fields.component';
import { StepHeaderComponent } from '../components/step-header.component';
import type { ProductKey } from '../data/product-kinds';
import { EditorStep } from './editor-step';
import { ProductPaymentDetailsComponent } from './product-payment-details.page';

/** The page of the product editor for the details. For a new product, the page for the price follows. */
@Component({
  selector: 'app-product-details',
  imports: [ionic, DetailFieldsComponent, StepHeaderComponent, TranslatePipe],
  template: `
    <app-step-header title="productEditor.details" [busy]="fields().uploading()" (back)="back()" />
    <ion-content>
      <app-detail-fields
        [currentSeason]="currentSeason()"
        [productTypes]="productTypes()"
        [event]="event()"
        [fromFixture]="fromFixture()"
        [wanted]="wanted()"
        (submitted)="saveDetails()"
      />
    </ion-content>
    @if (fields().key()) {
      <ion-footer>
        <ion-toolbar>
          <ion-button expand="block" type="submit" form="details" [disabled]="!fields().canSave()">{{
            (isNext ? 'productEditor.next' : 'productEditor.done') | translate
          }}</ion-button>
        </ion-toolbar>
      </ion-footer>
    }
  `,
})
export class ProductDetailsComponent extends EditorStep {
  readonly currentSeason = input<ClubSeason>();
  readonly productTypes = input.required<ProductTypeRecord[]>();
  readonly event = input<Partial<EventFixture>>();
  readonly fromFixture = input(false);
  readonly wanted = input<ProductKey>();

  protected readonly fields = viewChild.required(DetailFieldsComponent);
  private readonly product = this.forms.fullProduct.value;
  protected readonly isNext = !this.product?.cost && !((this.product?.stripeProductId ?? -1) > 0);

  protected async saveDetails(isNext = this.isNext): Promise<void> {
    if (this.product) {
      this.forms.fullProduct.next(this.fields().described(this.product));
    }
    const { stack } = this;
    await stack.pop(isNext ? { animated: false } : undefined);
    if (isNext) {
      await stack.push(ProductPaymentDetailsComponent);
    }
  }

  /** Going back saves the details of a new product if it has pictures, so that their upload isn't lost. */
  protected override async back(): Promise<void> {
    if (this.fields().uploading()) return;
    if (this.fields().isNew && this.fields().hasImages()) return this.saveDetails(false);
    await super.back();
  }

  protected hasChanges(): boolean {
    return this.fields().hasChanges();
  }
}
