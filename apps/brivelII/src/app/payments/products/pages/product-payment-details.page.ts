/*
 * Lets the user set the price of the product being edited, as one step in a stack of editor pages.
 * The fields and their checks live in a child component, whose submitted event starts the save.
 * Saving confirms the plan, applies the prices to the product in the shared fullProduct subject,
 * fits the concessions to it and returns to the page before. The footer button lies outside the
 * form and reaches it through the form id "payment".
 */
import { Component, viewChild } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { PaymentFieldsComponent } from '../components/payment-fields.component';
import { StepHeaderComponent } from '../components/step-header.component';
import { adaptConcessionsToPlan } from '../data/concession-rows';
import { iconByType, kindIcons, type ProductKey } from '../data/product-kinds';
import { EditorStep } from './editor-step';

/** The page of the product editor for the price. Its changes only apply when the user confirms them. */
@Component({
  selector: 'app-product-payment-details',
  imports: [ionic, PaymentFieldsComponent, StepHeaderComponent, TranslatePipe],
  template: `
    <app-step-header title="productEditor.addPaymentType" (back)="back()" />
    <ion-content>
      @if (product?.title) {
        <section>
          @if (typeKey; as key) {
            <p class="kind">
              <ion-icon size="small" aria-hidden="true" [name]="iconByType[key]" />
              {{ 'productEditor.kinds.' + key | translate }}
            </p>
          }
          <h2>{{ product?.title }}</h2>
        </section>
      }
      <app-payment-fields (submitted)="savePaymentDetails()" />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" type="submit" form="payment" [disabled]="!paymentFields().isValid()">{{
          'productEditor.next' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .kind {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      color: var(--ink-soft);
      font: var(--text-small);
    }
    h2 {
      font: var(--kit-title);
      overflow-wrap: anywhere;
    }
  `,
})
export class ProductPaymentDetailsComponent extends EditorStep {
  /**
   * Reading this throws until the view exists, so it can't be used in the constructor or in a
   * field initialiser.
   */
  protected readonly paymentFields = viewChild.required(PaymentFieldsComponent);

  protected readonly iconByType = iconByType;
  /**
   * A snapshot from the moment the page is created, used for the heading. Saving reads the subject
   * again. typeKey is derived from this field, so it has to come after it.
   */
  protected readonly product = this.forms.fullProduct.value;
  protected readonly typeKey = this.product?.productType?.key as ProductKey | undefined;

  constructor() {
    super();
    addIcons(kindIcons);
  }

  protected async savePaymentDetails(): Promise<void> {
    // The question comes before anything is written, so a refusal leaves the product as it was and
    // the page open.
    const isPlanConfirmed = await this.paymentFields().confirmFreeInstalments();
    if (!isPlanConfirmed) return;

    const product = this.forms.fullProduct.value;
    if (product && this.paymentFields().isValid()) {
      const changedProduct = this.paymentFields().applyPrices(product);
      // Needs the product from before the change as well as the changed one. The result goes out
      // in the same next() as the prices, so subscribers never get new prices with concessions of
      // the old plan.
      const concessionaryProducts = adaptConcessionsToPlan(
        changedProduct.concessionaryProducts,
        product,
        changedProduct,
      );
      this.forms.fullProduct.next({ ...changedProduct, concessionaryProducts });
    }
    await this.stack.pop();
  }

  /**
   * Edits stay in the form until they are saved, so the form has to answer this.
   */
  protected hasChanges(): boolean {
    return this.paymentFields().hasChanges();
  }
}
