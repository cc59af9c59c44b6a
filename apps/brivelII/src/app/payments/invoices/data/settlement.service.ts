import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { hasBankPayment } from '@common/invoices';
import { firstDefinedValue } from '@common/loadable';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { filter, firstValueFrom, race, timer } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { DeferredService } from '../../accounts/data/deferred.service';

/** The longest time to wait for the data about monthly payments, so that the list of payments isn't delayed. */
const AUTO_PAY_TIMEOUT_MS = 5000;
/** After this time, the requested members should be in the address book. */
const MEMBERS_TIMEOUT_MS = 1000;

/** Finds out which invoices nobody has to pay now. Call `loadAutoPayData()` first when checking many invoices. */
@Service()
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
    const memberIds = invoices?.map(({ userAccountId }) => userAccountId);
    return withTimeout(this.checkAutoPayConsent(club, memberIds), AUTO_PAY_TIMEOUT_MS, false);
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

  /** Whether the user has agreed to monthly payments. Loads the members first, who otherwise seem not to have agreed. */
  private async checkAutoPayConsent(club: ClubRecord, memberIds?: readonly number[]): Promise<boolean> {
    const hasAutoPay = await this.autoPay.checkClubAutoPay(club);
    if (!hasAutoPay) return false;

    if (memberIds) {
      await this.loadMembersAndPayers(memberIds);
    } else {
      await this.addressBook.waitForAllMembers();
    }
    const consents = await firstDefinedValue(this.attributes.hasAttribute('AUTO_PAY'));
    return (consents || []).some(
      (consent) => consent.userAccountId > 0 && consent.dravoVoucherId === club.dravoVoucherId,
    );
  }

  /** Loads members and the people who pay for them. On a new device, these may not be in the address book yet. */
  private async loadMembersAndPayers(memberIds: readonly number[]): Promise<void> {
    await this.loadMissingMembers(memberIds);
    const payerIds = memberIds.flatMap((id) => {
      const member = this.findKnownMember(id);
      return member?.address.autoPayerId || [];
    });
    await this.loadMissingMembers(payerIds);
  }

  private async loadMissingMembers(memberIds: readonly number[]): Promise<void> {
    const isMissing = (id: number) => id > 0 && !this.findKnownMember(id);
    const missingIds = [...new Set(memberIds)].filter(isMissing);
    if (!missingIds.length) return;

    await this.addressBook.getMissingContactList(missingIds);
    const allMembersArrived = this.addressBook.viewAddressBook.pipe(
      filter(() => !missingIds.some(isMissing)),
    );
    // This doesn't wait for long, because members who have left or are hidden from the user never arrive.
    await firstValueFrom(race(allMembersArrived, timer(MEMBERS_TIMEOUT_MS)));
  }

  /** Finds a member in the address book, without requesting unknown members from the server. */
  private findKnownMember(userAccountId: number): Contact | undefined {
    return this.addressBook.getLoadedContact(userAccountId);
  }
}
