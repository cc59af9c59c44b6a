import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Changes the date of a monthly payment with all its invoices. */
@Component({
  selector: 'app-postpone-payment-date',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'autoPay.postpone.title' | translate" />
    <ion-content>
      <p>{{ 'autoPay.changeDate' | translate }}</p>
      <h2 class="head">{{ 'autoPay.postpone.due' | translate }}</h2>
      <ion-datetime
        #picker
        presentation="date"
        size="cover"
        [firstDayOfWeek]="1"
        [locale]="language.locale()"
        [min]="first()"
        [value]="day()"
        (ionChange)="choose(picker.value)"
      />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(time())">{{
          'teamPayments.confirm' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class PostponePaymentDateComponent extends ModalScreen<number> {
  private readonly dates = inject(DateTimeService);
  protected readonly language = inject(LanguageService);

  readonly paymentDue = input.required<number>();
  /** The earliest possible date. A payment can't be collected before its original date. */
  readonly earliest = input(0);

  /** If the date has passed, the payment can be collected today at the earliest. */
  protected readonly time = linkedSignal(() =>
    Math.max(this.paymentDue(), this.dates.getLocal().endOf('day').toMillis()),
  );
  protected readonly first = computed(() =>
    this.dates.fromMillis(Math.max(this.earliest(), Date.now())).toFormat('yyyy-MM-dd'),
  );
  protected readonly day = computed(() => this.dates.fromMillis(this.time()).toFormat('yyyy-MM-dd'));

  /** The payment is due at the end of the selected day. */
  protected choose(value: unknown): void {
    if (typeof value !== 'string') return;
    this.time.set(this.dates.fromISO(value.slice(0, 10)).endOf('day').toMillis());
  }
}
