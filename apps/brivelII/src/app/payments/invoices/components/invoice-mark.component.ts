/*
 * Derives one state from an invoice and uses it three times: to look up the icon, as the CSS
 * class, and as the end of the translation key for the label. A change of the invoice updates all
 * three together.
 */
import { Component, computed, input } from '@angular/core';
import { TooltipDirective } from '@app/shared/directives/tooltip.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Invoice } from '@common/wire/payments/invoices';
import { TranslatePipe } from '@ngx-translate/core';
import { type InvoiceState, invoiceStateOf } from '../data/payment-groups';

/**
 * Because the record is typed by `InvoiceState`, a new state without an icon fails to compile. It
 * also needs a text under `teamPayments.states.`.
 */
const iconByState: Record<InvoiceState, string> = {
  paid: 'checkmark-circle',
  refunded: 'arrow-undo-outline',
  moved: 'swap-horizontal-outline',
  pending: 'hourglass-outline',
  overdue: 'alert-circle',
  deleted: 'trash-outline',
  due: 'ellipse-outline',
};

/** The status of an invoice as an icon, with a label for tooltips and screen readers. */
@Component({
  selector: 'app-invoice-mark',
  imports: [ionic, TooltipDirective, TranslatePipe],
  template: `
    @let word = 'teamPayments.states.' + state() | translate;
    <ion-icon
      role="img"
      size="small"
      [class]="state()"
      [name]="iconByState[state()]"
      [attr.aria-label]="word"
      [tooltip]="word"
    />
  `,
  styles: `
    ion-icon {
      vertical-align: -4px;
    }
    .paid {
      color: var(--yes);
    }
    .overdue {
      color: var(--no);
    }
  `,
})
export class InvoiceMarkComponent {
  readonly invoice = input.required<Invoice>();

  /**
   * Templates can only reach members of the class, so the constant is exposed here.
   */
  protected readonly iconByState = iconByState;
  protected readonly state = computed(() => invoiceStateOf(this.invoice()));
}
