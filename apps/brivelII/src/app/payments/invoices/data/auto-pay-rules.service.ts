import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { type AutoPayAccount, autoPayAccount, autoPayLimit, deferral, isAutoPayable } from '@common/auto-pay';
import { firstKnown } from '@common/first-known';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { filter, of, timeout } from 'rxjs';

const PATIENCE = 5000;

/** Which invoices wait for the monthly payment, or were put off. Who asks about many checks the club first. */
@Injectable({ providedIn: 'root' })
export class AutoPayRulesService {
  private readonly attributes = inject(UserAttributesService);
  private readonly book = inject(AddressBookService);
  private readonly account = inject(ClubService).hold<AutoPayAccount>();

  /** Learns whether the club collects by itself, and answers whether the signed-in person takes part. */
  async gotAutoPay({ dravoVoucherId }: ClubRecord): Promise<boolean> {
    const known = this.attributes.hasAttribute('AUTO_PAY').pipe(
      filter((rows) => rows !== undefined),
      // Nobody waits for their payments because this can't be found out.
      timeout({ first: PATIENCE, with: () => of(false as const) }),
    );
    const rows = (await firstKnown(known)) || [];
    const own = rows.filter((row) => row.dravoVoucherId === dravoVoucherId && row.value);
    const clubs = own.find(({ userAccountId }) => userAccountId <= 0);
    this.account.next(autoPayAccount(clubs?.value));
    return !!this.account.value && own.some(({ userAccountId }) => userAccountId > 0);
  }

  isInvoiceAutoPayAble(club: ClubRecord, invoice: Invoice, member?: Contact): boolean {
    if (!this.account.value) return false;
    const target = this.book.getContactSync(invoice.userAccountId) ?? member;
    const { autoPayerId = 0 } = target?.address ?? {};
    const payer = autoPayerId === target?.userAccountId ? target : this.book.getContactSync(autoPayerId);
    return isAutoPayable(invoice, this.account.value, autoPayLimit(club, target, payer));
  }

  isDeferred(invoice: Invoice, club: ClubRecord): boolean {
    return deferral(invoice, club, this.isInvoiceAutoPayAble(club, invoice)).isDeferred;
  }

  /** It is paid, on its way, or put off: nobody has to do anything about it now. */
  isSettledOnline(invoice: Invoice, club: ClubRecord): boolean {
    return ['PENDING', 'PAID'].includes(invoice.goCardlessStatus ?? '') || this.isDeferred(invoice, club);
  }
}
