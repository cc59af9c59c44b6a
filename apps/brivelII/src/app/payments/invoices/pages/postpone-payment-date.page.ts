import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Lets the user choose another date for a monthly payment. */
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
        [min]="earliestDay()"
        [value]="selectedDay()"
        (ionChange)="setDay(picker.value)"
      />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(paymentTime())">{{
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
  /** The date on which the payment was due at first. The user can't choose an earlier date. */
  readonly earliest = input(0);

  /** The date that the user has chosen. At first, this is the current due date, or today if the due date has passed. */
  protected readonly paymentTime = linkedSignal(() =>
    Math.max(this.paymentDue(), this.dates.getLocal().endOf('day').toMillis()),
  );
  protected readonly earliestDay = computed(() =>
    this.dates.fromMillis(Math.max(this.earliest(), Date.now())).toFormat('yyyy-MM-dd'),
  );
  protected readonly selectedDay = computed(() =>
    this.dates.fromMillis(this.paymentTime()).toFormat('yyyy-MM-dd'),
  );

  protected setDay(isoDate: unknown): void {
    if (typeof isoDate === 'string') {
      const day = isoDate.slice(0, 'yyyy-MM-dd'.length);
      this.paymentTime.set(this.dates.fromISO(day).endOf('day').toMillis());
    }
  }
}
