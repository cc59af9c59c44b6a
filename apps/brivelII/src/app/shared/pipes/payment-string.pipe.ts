import { inject, Pipe, type PipeTransform } from '@angular/core';
import { type Instalments, PaymentPlanService } from '../data/payment-plan.service';

@Pipe({ name: 'paymentString', pure: false })
export class PaymentStringPipe implements PipeTransform {
  private readonly plans = inject(PaymentPlanService);

  transform(product: Instalments, currency: string, listDates = false): string {
    return this.plans.describeInstalments(product, currency, { listDates });
  }
}
