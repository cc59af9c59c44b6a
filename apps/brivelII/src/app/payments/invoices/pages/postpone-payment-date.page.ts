import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** When a monthly payment is taken, for all that is in it. */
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
  /** It can be put off, and taken no earlier than it would have been. */
  readonly earliest = input(0);

  /** What should have been taken already can be taken today at the earliest. */
  protected readonly time = linkedSignal(() =>
    Math.max(this.paymentDue(), this.dates.getLocal().endOf('day').toMillis()),
  );
  protected readonly first = computed(() =>
    this.dates.fromMillis(Math.max(this.earliest(), Date.now())).toFormat('yyyy-MM-dd'),
  );
  protected readonly day = computed(() => this.dates.fromMillis(this.time()).toFormat('yyyy-MM-dd'));

  /** A payment is due until the end of its day. */
  protected choose(value: unknown): void {
    if (typeof value !== 'string') return;
    this.time.set(this.dates.fromISO(value.slice(0, 10)).endOf('day').toMillis());
  }
}
