import { Component, inject, viewChild } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { PaymentFieldsComponent } from '../components/payment-fields.component';
import { StepHeaderComponent } from '../components/step-header.component';
import { ProductFormService } from '../data/product-form.service';

/** What a product costs. Nothing of it counts before the person goes on. */
@Component({
  selector: 'app-product-payment-details',
  imports: [ionic, PaymentFieldsComponent, StepHeaderComponent, TranslatePipe],
  template: `
    <app-step-header title="productEditor.addPaymentType" (back)="back()" />
    <ion-content>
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
})
export class ProductPaymentDetailsComponent {
  private readonly forms = inject(ProductFormService);
  private readonly stack = inject(IonNav);
  protected readonly fields = viewChild.required(PaymentFieldsComponent);

  protected async savePaymentDetails(): Promise<void> {
    if (!(await this.fields().agreesToFreeRest())) return;
    const product = this.forms.fullProduct.value;
    if (product && this.fields().isValid()) this.forms.fullProduct.next(this.fields().priced(product));
    await this.back();
  }

  protected async back(): Promise<void> {
    await this.stack.pop();
  }
}
