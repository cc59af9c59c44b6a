import { Component, viewChild } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { PaymentFieldsComponent } from '../components/payment-fields.component';
import { StepHeaderComponent } from '../components/step-header.component';
import { sharedOut } from '../data/concession-rows';
import { iconOf, kindIcons, type ProductKey } from '../data/product-kinds';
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
          @if (key; as key) {
            <p class="kind">
              <ion-icon size="small" aria-hidden="true" [name]="iconOf[key]" />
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
        <ion-button expand="block" type="submit" form="payment" [disabled]="!fields().isValid()">{{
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
  protected readonly fields = viewChild.required(PaymentFieldsComponent);

  protected readonly iconOf = iconOf;
  protected readonly product = this.forms.fullProduct.value;
  protected readonly key = this.product?.productType?.key as ProductKey | undefined;

  constructor() {
    super();
    addIcons(kindIcons);
  }

  protected async savePaymentDetails(): Promise<void> {
    if (!(await this.fields().agreesToFreeRest())) return;
    const product = this.forms.fullProduct.value;
    if (product && this.fields().isValid()) {
      const priced = this.fields().priced(product);
      const concessionaryProducts = sharedOut(priced.concessionaryProducts, product, priced);
      this.forms.fullProduct.next({ ...priced, concessionaryProducts });
    }
    await this.stack.pop();
  }

  protected hasChanges(): boolean {
    return this.fields().hasChanges();
  }
}
