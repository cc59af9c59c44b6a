import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { ClubRecord } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import type { DisputeIds } from '../../accounts/data/auto-pay-statements';
import { invoiceName, isRemoved } from '../../accounts/data/statements';

/** Which invoices of a statement somebody objects to; or that they have another reason. */
@Component({
  selector: 'app-auto-pay-dispute-invoices',
  imports: [ionic, MoneyPipe, TranslatePipe],
  template: `
    <ion-header class="ion-no-border">
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button fill="clear" [attr.aria-label]="'Back' | translate" (click)="back()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
        <ion-title>
          <h1>{{ 'autoPay.dispute.choose' | translate }}</h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <ion-list>
        <ion-item>
          <ion-checkbox [checked]="selectedAll()" (ionChange)="chooseAll($event.detail.checked)">{{
            'autoPay.dispute.all' | translate
          }}</ion-checkbox>
        </ion-item>
        @for (invoice of lines(); track invoice.stripeInvoiceId) {
          <ion-item>
            <ion-checkbox
              [id]="'check-' + invoice.stripeInvoiceId"
              [checked]="checked().has(invoice.stripeInvoiceId)"
              (ionChange)="choose(invoice.stripeInvoiceId, $event.detail.checked)"
            >
              <ion-label>
                {{ nameOf(invoice) }}
                <p>{{ invoice.amount | money: currentClub().currency }}</p>
              </ion-label>
            </ion-checkbox>
          </ion-item>
        }
        <ion-item>
          <ion-checkbox [checked]="selectedAnother()" (ionChange)="chooseAnother($event.detail.checked)">{{
            'autoPay.dispute.another' | translate
          }}</ion-checkbox>
        </ion-item>
      </ion-list>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!somethingIsChecked()" (click)="submit()">{{
          'Done' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    ion-checkbox {
      inline-size: 100%;
    }
  `,
})
export class AutoPayDisputeInvoicesComponent {
  private readonly autoPay = inject(AutoPayService);
  private readonly nav = inject(IonNav);

  readonly statement = input.required<AutoPayStatement>();
  readonly currentClub = input.required<ClubRecord>();
  readonly chosen = input.required<DisputeIds>();

  protected readonly lines = computed(() =>
    this.statement().stripeInvoices.filter((line) => !isRemoved(line)),
  );
  protected readonly checked = linkedSignal<ReadonlySet<unknown>>(
    () => new Set<unknown>(this.chosen().filter((id) => id !== 'another')),
  );
  protected readonly selectedAnother = linkedSignal(() => this.chosen()[0] === 'another');
  protected readonly selectedAll = computed(() =>
    this.lines().every(({ stripeInvoiceId }) => this.checked().has(stripeInvoiceId)),
  );
  protected readonly somethingIsChecked = computed(() => this.selectedAnother() || this.checked().size > 0);
  protected readonly nameOf = invoiceName;

  protected choose(id: number, isChosen: boolean): void {
    if (isChosen === this.checked().has(id)) return;
    const next = new Set(this.checked());
    if (isChosen) next.add(id);
    else next.delete(id);
    this.checked.set(next);
    this.selectedAnother.set(false);
  }

  protected chooseAll(isChosen: boolean): void {
    // The box also speaks when the last invoice was ticked.
    if (isChosen === this.selectedAll()) return;
    const ids = this.lines().map(({ stripeInvoiceId }) => stripeInvoiceId);
    this.checked.set(new Set(isChosen ? ids : []));
    this.selectedAnother.set(false);
  }

  protected chooseAnother(isChosen: boolean): void {
    if (isChosen === this.selectedAnother()) return;
    this.selectedAnother.set(isChosen);
    if (isChosen) this.checked.set(new Set());
  }

  protected async submit(): Promise<void> {
    this.autoPay.updateDisputeIds(
      this.selectedAnother() ? ['another'] : [...this.checked()].map((id) => Number(id)),
    );
    await this.back();
  }

  protected async back(): Promise<void> {
    await this.nav.pop();
  }
}
