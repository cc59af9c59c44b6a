import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { hasBankPayment } from '@common/invoices';
import { firstDefinedValue } from '@common/loadable';
import { withTimeout } from '@common/wait';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { filter, firstValueFrom, race, timer } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { DeferredService } from '../../accounts/data/deferred.service';

/** Nobody waits longer for their payments because the monthly one can't be found out about. */
const PATIENCE = 5000;
/** Who was asked for stands in the address book by then. */
const ARRIVES = 1000;

/** About which invoices nobody has to do anything now. Who asks about many checks the club first. */
@Injectable({ providedIn: 'root' })
export class SettlementService {
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly deferred = inject(DeferredService);
  private readonly attributes = inject(UserAttributesService);

  /**
   * Learns whether the club collects monthly, and answers whether the signed-in person takes part. What is taken of whom
   * depends on their record: of those whose `invoices` these are, or without any of everybody.
   */
  gotAutoPay(club: ClubRecord, invoices?: readonly Pick<Invoice, 'userAccountId'>[]): Promise<boolean> {
    const members = invoices?.map(({ userAccountId }) => userAccountId);
    return withTimeout(this.takesPart(club, members), PATIENCE, false);
  }

  /** The monthly payment takes it. */
  isAutoPayable(invoice: Invoice, club: ClubRecord): boolean {
    return this.autoPay.isInvoiceAutoPayAble(club, invoice);
  }

  isDeferred(invoice: Invoice, club: ClubRecord): boolean {
    return this.deferred.isDeferred(invoice, club);
  }

  /** Paid, on its way, or put off. */
  isSettledOnline(invoice: Invoice, club: ClubRecord): boolean {
    return hasBankPayment(invoice) || this.isDeferred(invoice, club);
  }

  private async takesPart(club: ClubRecord, members?: readonly number[]): Promise<boolean> {
    if (!(await this.autoPay.checkClubAutoPay(club))) return false;
    // Before they are there, nobody seems to have agreed to anything.
    if (members) {
      await this.know(members);
    } else {
      await this.addressBook.whole();
    }
    const rows = (await firstDefinedValue(this.attributes.hasAttribute('AUTO_PAY'))) || [];
    return rows.some(
      ({ userAccountId, dravoVoucherId }) => userAccountId > 0 && dravoVoucherId === club.dravoVoucherId,
    );
  }

  /** On a new device the other members come seconds later. */
  private async know(members: readonly number[]): Promise<void> {
    await this.find(members);
    // Who pays for them, too.
    await this.find(
      members.flatMap((id) => this.addressBook.getContactSync(id, true)?.address.autoPayerId || []),
    );
  }

  private async find(members: readonly number[]): Promise<void> {
    const isMissing = (id: number) => id > 0 && !this.addressBook.getContactSync(id, true);
    const missing = [...new Set(members)].filter(isMissing);
    if (!missing.length) return;

    await this.addressBook.getMissingContactList(missing);
    const found = this.addressBook.viewAddressBook.pipe(filter(() => !missing.some(isMissing)));
    // Some have left, or aren't for this person to see: the others hold without them.
    await firstValueFrom(race(found, timer(ARRIVES)));
  }
}
