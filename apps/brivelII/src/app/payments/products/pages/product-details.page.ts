/*
 * Hosts the detail form and writes its result into the product draft that the editor's form
 * service holds. The form's submit event leads to `saveDetails`, which updates the draft and then
 * closes this page or replaces it with the price page. The footer button is outside the form and
 * submits it by its id.
 */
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
    <app-step-header title="productEditor.details" [busy]="detailFields().uploading()" (back)="back()" />
    <ion-content>
      <app-detail-fields
        [currentSeason]="currentSeason()"
        [productTypes]="productTypes()"
        [event]="event()"
        [fromFixture]="fromFixture()"
        [initialType]="initialType()"
        (submitted)="saveDetails()"
      />
    </ion-content>
    @if (detailFields().typeKey()) {
      <ion-footer>
        <ion-toolbar>
          <ion-button expand="block" type="submit" form="details" [disabled]="!detailFields().canSave()">{{
            (continuesWithPrice ? 'productEditor.next' : 'productEditor.done') | translate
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
  readonly initialType = input<ProductKey>();

  protected readonly detailFields = viewChild.required(DetailFieldsComponent);
  /**
   * Read once when the page is created, so `saveDetails` applies the fields to the draft as it was
   * on opening.
   */
  private readonly product = this.forms.fullProduct.value;
  /**
   * True only without a cost and without a positive id. A missing id becomes -1 and counts as new,
   * while id 42 or a cost of 500 makes the page end with "done".
   */
  protected readonly continuesWithPrice = !this.product?.cost && !((this.product?.stripeProductId ?? -1) > 0);

  /**
   * The form submits without an argument and gets the default. `back` passes false to store the
   * details without opening the price page.
   */
  protected async saveDetails({ continuesWithPrice = this.continuesWithPrice } = {}): Promise<void> {
    if (this.product) {
      this.forms.fullProduct.next(this.detailFields().applyDetails(this.product));
    }
    // Closing this page destroys it, so keep the stack to open the next page.
    const { stack } = this;
    if (continuesWithPrice) {
      // Popping before pushing puts the price page in the place of this one, so going back from
      // there skips the details. Without animation, the page below doesn't slide in first.
      await stack.pop({ animated: false });
      await stack.push(ProductPaymentDetailsComponent);
    } else {
      await stack.pop();
    }
  }

  /** Going back saves the details of a new product if it has pictures, so that their upload isn't lost. */
  protected override async back(): Promise<void> {
    const detailFields = this.detailFields();
    // Leaving is blocked during an upload, as the picture isn't yet part of the fields.
    if (detailFields.uploading()) return;

    if (detailFields.isNew && detailFields.hasImages()) {
      await this.saveDetails({ continuesWithPrice: false });
    } else {
      await super.back();
    }
  }

  /**
   * Compares the fields of the form, not the shared draft, which stays as it was until
   * `saveDetails` runs.
   */
  protected hasChanges(): boolean {
    return this.detailFields().hasChanges();
  }
}
