/*
 * Derives everything that an invoice page displays from two inputs, the invoice and the club.
 * Summary, document, payer and addresses are computed signals, so they follow the inputs without
 * any loading step. Printing first switches to the invoice view, waits for it to be drawn and then
 * passes its element on.
 */
import { Component, computed, type ElementRef, inject, input, signal, viewChild } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { createInvoiceDocument } from '../data/invoice-document';
import { invoiceSummary } from '../data/invoice-summary';
import { printElement } from '../data/print-element';

/** Shows an invoice. The user can also print it. */
@Component({
  selector: 'app-invoice-detail',
  imports: [ionic, ModalHeadComponent, DateTimePipe, MoneyPipe, ClubCrestComponent, TranslatePipe],
  templateUrl: './invoice-detail.page.html',
  styleUrl: './invoice-detail.page.css',
})
export class InvoiceDetailComponent extends ModalScreen<void> {
  private readonly addressBook = inject(AddressBookService);

  readonly invoice = input.required<Invoice>();
  readonly currentClub = input.required<ClubRecord>();

  /**
   * Reading this throws while no element with the reference "paper" is rendered, so printIt()
   * reads it only after showInvoice().
   */
  private readonly printedElement = viewChild.required<ElementRef<HTMLElement>>('paper');
  /** Whether the page shows the invoice itself, which is the newer view. Otherwise, it shows a summary. */
  protected readonly isNew = signal(true);
  protected readonly summary = computed(() => invoiceSummary(this.invoice()));
  protected readonly documentContent = computed(() => createInvoiceDocument(this.invoice()));
  /**
   * The contact that came with the invoice wins. The address book is asked only if there is none,
   * and it may not know the payer either, in which case the address is empty.
   */
  protected readonly payer = computed(
    () => this.invoice().contact ?? this.addressBook.getContactSync(this.invoice().userAccountId),
  );
  protected readonly payerAddress = computed(() => addressLines(this.payer()?.address));
  protected readonly billingAddress = computed(() => {
    // A missing id counts as 0, and only a positive id lets the club's billing address appear.
    const { billingAddressId = 0, billingAddress } = this.currentClub();
    return billingAddressId > 0 ? addressLines(billingAddress) : [];
  });

  protected async printIt(): Promise<void> {
    // The printed page would be empty if the invoice was hidden.
    await this.showInvoice();
    await printElement(this.printedElement().nativeElement, this.invoice().reference);
  }

  private async showInvoice(): Promise<void> {
    this.isNew.set(true);
    // Setting the signal doesn't change the page at once. Waiting for a frame gives Angular time
    // to render the invoice before it is printed.
    await new Promise(requestAnimationFrame);
  }
}

interface Address {
  address1?: string;
  address2?: string;
  address3?: string;
  city?: string;
  postCode?: string;
}

/**
 * Missing and blank parts are dropped and the rest trimmed, so an address with only address1 and
 * city gives two lines without a gap. An undefined address gives an empty list.
 */
const addressLines = (address: Address | undefined): string[] => {
  const { address1, address2, address3, city, postCode } = address ?? {};
  const lines = [address1, address2, address3, city, postCode].map((line) => line?.trim() ?? '');
  return lines.filter((line) => line !== '');
};
