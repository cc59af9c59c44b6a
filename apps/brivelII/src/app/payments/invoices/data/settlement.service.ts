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

/** The longest time to wait for the data about monthly payments, so that the list of payments isn't delayed. */
const AUTO_PAY_TIMEOUT_MS = 5000;
/** After this time, the requested members should be in the address book. */
const MEMBERS_TIMEOUT_MS = 1000;

/** Finds out which invoices nobody has to pay now. Call `gotAutoPay()` first when checking many invoices. */
@Injectable({ providedIn: 'root' })
export class SettlementService {
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly deferred = inject(DeferredService);
  private readonly attributes = inject(UserAttributesService);

  /**
   * Loads the data that the checks below need, and returns whether the user has agreed to monthly payments. With
   * `invoices`, it only loads their members, and otherwise the whole address book.
   */
  loadAutoPayData(club: ClubRecord, invoices?: readonly Pick<Invoice, 'userAccountId'>[]): Promise<boolean> {
    const members = invoices?.map(({ userAccountId }) => userAccountId);
    return withTimeout(this.checkAutoPayConsent(club, members), AUTO_PAY_TIMEOUT_MS, false);
  }

  /** Whether the monthly payment will include the invoice. */
  isAutoPayable(invoice: Invoice, club: ClubRecord): boolean {
    return this.autoPay.isInvoiceAutoPayAble(club, invoice);
  }

  isDeferred(invoice: Invoice, club: ClubRecord): boolean {
    return this.deferred.isDeferred(invoice, club);
  }

  /** Whether the invoice was paid or deferred, or is being paid. */
  isSettledOnline(invoice: Invoice, club: ClubRecord): boolean {
    return hasBankPayment(invoice) || this.isDeferred(invoice, club);
  }

  private async checkAutoPayConsent(club: ClubRecord, members?: readonly number[]): Promise<boolean> {
    if (!(await this.autoPay.checkClubAutoPay(club))) return false;
    // Without their records, no member seems to have agreed.
    if (members) {
      await this.loadMembersAndPayers(members);
    } else {
      await this.addressBook.whole();
    }
    const rows = (await firstDefinedValue(this.attributes.hasAttribute('AUTO_PAY'))) || [];
    return rows.some(
      ({ userAccountId, dravoVoucherId }) => userAccountId > 0 && dravoVoucherId === club.dravoVoucherId,
    );
  }

  /** Loads the members, because on a new device they may arrive later. */
  private async loadMembersAndPayers(members: readonly number[]): Promise<void> {
    await this.loadMissingMembers(members);
    // The people who pay for these members are needed as well.
    await this.loadMissingMembers(
      members.flatMap((id) => this.addressBook.getContactSync(id, true)?.address.autoPayerId || []),
    );
  }

  private async loadMissingMembers(members: readonly number[]): Promise<void> {
    const isMissing = (id: number) => id > 0 && !this.addressBook.getContactSync(id, true);
    const missing = [...new Set(members)].filter(isMissing);
    if (!missing.length) return;

    await this.addressBook.getMissingContactList(missing);
    const found = this.addressBook.viewAddressBook.pipe(filter(() => !missing.some(isMissing)));
    // Some members may have left or be hidden from the user. Their invoices don't need them.
    await firstValueFrom(race(found, timer(MEMBERS_TIMEOUT_MS)));
  }
}
