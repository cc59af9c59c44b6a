import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { agreedMonthlyLimit, autoPayAccount } from '@common/auto-pay';
import { relativeIds } from '@common/members';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { hasExpired } from '../../checkout/data/card-details';
import { PayerInvoicesService } from '../../invoices/data/payer-invoices.service';
import { AutoPayService } from './auto-pay.service';
import { GoCardlessService } from './go-cardless.service';
import { StripeAccountService } from './stripe-account.service';

/**
 * Who has to add a card or direct debit for the monthly payment: the user, or somebody else who pays for them. With
 * "hideCard" nothing is missing.
 */
export type MissingMethod = 'isAutoPayer' | 'notAutoPayer' | 'hideCard';

/** Manages the card or direct debit for the monthly payment of a user and their children. */
@Service()
export class AutoPayPaymentService {
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly clubs = inject(ClubService);
  private readonly debits = inject(GoCardlessService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly account = inject(UserAccountService);
  private readonly toasts = inject(ToastService);

  /** The club's account that receives the monthly payments, such as "STRIPE:5". */
  autoPayAccount = '';
  /** Who still has to add a card or direct debit. Undefined until this has been checked. */
  readonly showNewsfeedCardObs = this.clubs.createClubState<MissingMethod>();

  /** Finds out who still has to add a card or direct debit. `account` receives the payments, such as "STRIPE:5". */
  async checkPaymentMethod(club: ClubRecord, account: string): Promise<void> {
    this.autoPayAccount = account;
    let missingMethod: MissingMethod = 'hideCard';
    if (account) {
      missingMethod = await this.findMissingMethod(club);
    }
    const isCurrentClub = this.clubs.getCurrentClub().club === club.club;
    if (isCurrentClub) {
      this.showNewsfeedCardObs.next(missingMethod);
    }
  }

  private async findMissingMethod({ addressBookId }: ClubRecord): Promise<MissingMethod> {
    const { dependants, guardians, userAccountId, address } = this.currentMember;
    // If the club changes from direct debits to cards, a member's direct debit no longer counts, and they have to agree
    // again.
    const clubHandler = autoPayAccount(this.autoPayAccount)?.handler;
    const hasMethod = (memberAddress?: ContactAddress | null) =>
      memberAddress?.clubData?.autoPay?.paymentMethod === clubHandler;
    const [loadedChildren, loadedGuardians] = await Promise.all([
      this.loadRelatives(dependants, addressBookId),
      this.loadRelatives(guardians, addressBookId),
    ]);
    const paidAddresses = [address, ...loadedChildren.map((child) => child.address)];
    const isPayer = paidAddresses.some((paidAddress) => paidAddress?.autoPayerId === userAccountId);
    if (isPayer) return hasMethod(address) ? 'hideCard' : 'isAutoPayer';

    const payer = loadedGuardians.find((guardian) => guardian.userAccountId === address?.autoPayerId);
    const isPayerMissingMethod = !!payer && !hasMethod(payer.address);
    return isPayerMissingMethod ? 'notAutoPayer' : 'hideCard';
  }

  private async loadRelatives(
    relations: Contact['guardians'] | undefined,
    addressBookId: number,
  ): Promise<Contact[]> {
    const ids = relativeIds(relations, addressBookId);
    const relatives = await Promise.all(ids.map((id) => this.addressBook.getMissingContact(id)));
    return relatives.flat();
  }

  /** Offers to add a card or direct debit, or explains that the guardian has to do it. */
  async launchAlert(isAutoPayer: boolean): Promise<void> {
    if (isAutoPayer) {
      await this.alertActions();
    } else {
      void this.alerts.showMessage(
        'autoPay.method.add',
        'autoPay.method.guardian',
        'payments.goCardlessService.ok',
      );
    }
  }

  /** Lets the user pay monthly by card or by direct debit, depending on the club's account. */
  async alertActions(): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const handler = autoPayAccount(this.autoPayAccount)?.handler;
    const isCard = handler === 'STRIPE';
    const isSure = await this.alerts.confirm(
      'autoPay.method.add',
      isCard ? 'autoPay.method.byCard' : 'autoPay.method.byDebit',
      'autoPay.method.yes',
    );
    if (!isSure) return;

    const hasMethod = await (isCard ? this.ensureCard() : this.ensureMandate());
    if (!hasMethod) return;

    const isSaved = await this.savePaymentMethod(club, handler);
    if (isSaved) {
      void this.toasts.presentToast('autoPay.method.saved');
    }
  }

  /** Returns whether the user has an active direct debit. If not, it opens an external form to set one up. */
  private async ensureMandate(): Promise<boolean> {
    const mandates = await this.debits.getUpdatedMandates();
    if (!mandates) return false;

    const hasActiveMandate = mandates.some(
      ({ status, cancelled }) => status === 'ACTIVE' && cancelled === -1,
    );
    if (hasActiveMandate) return true;
    return this.debits.addMandate();
  }

  /**
   * Offers to use a new card or direct debit for the monthly payment. Users expect this after they have replaced the
   * old one.
   */
  async offerNewMethod(handler: 'STRIPE' | 'GOCARDLESS'): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const hasClubAutoPay = await this.autoPay.checkClubAutoPay(club);
    if (!hasClubAutoPay) return;

    const clubAccount = autoPayAccount(this.autoPay.getAutoPayAccountKey(club));
    const isForClubAccount = clubAccount?.handler === handler;
    if (!isForClubAccount) return;

    await this.reloadPayments(club);
    const isMethodMissing = this.showNewsfeedCardObs.value === 'isAutoPayer';
    // If an officer has made the user the payer, the user has to agree to an amount first.
    if (isMethodMissing && this.hasAgreedToPay(club)) {
      await this.alertActions();
    }
  }

  /** Whether the user has agreed to pay monthly for themselves or for one of their children. */
  private hasAgreedToPay(club: ClubRecord): boolean {
    const { currentMember } = this;
    const childIds = relativeIds(currentMember.dependants, club.addressBookId);
    const children = childIds.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    return [currentMember, ...children].some((member) => {
      const isPaidByUser = member.address?.autoPayerId === currentMember.userAccountId;
      return isPaidByUser && agreedMonthlyLimit(club, member) > 0;
    });
  }

  /** Stops the monthly payments until the user adds a card or direct debit again. */
  async stopMonthlyPayments(): Promise<void> {
    const isSure = await this.alerts.confirm(
      'autoPay.method.stop',
      'autoPay.method.stopText',
      'autoPay.method.stop',
    );
    if (isSure) {
      await this.savePaymentMethod(this.clubs.getCurrentClub(), null);
    }
  }

  /**
   * Loads the payments again after the user's card or direct debit has changed. Without one, the invoices of the
   * monthly payment are due now.
   */
  async reloadPayments(club = this.clubs.getCurrentClub()): Promise<void> {
    const { userAccountId } = this.account.getCurrentUser();
    await this.addressBook.reloadContact(userAccountId);
    await this.checkPaymentMethod(club, this.autoPay.getAutoPayAccountKey(club));
    this.payerInvoices.refreshInvoices();
  }

  private get currentMember() {
    const user = this.account.getCurrentUser();
    return this.addressBook.getLoadedContact(user.userAccountId) ?? user;
  }

  /** Returns whether the user has a valid card. If not, it asks for a new one. */
  private async ensureCard(): Promise<boolean> {
    const { userAccountId } = this.account.getCurrentUser();
    const cards = await this.cardAccounts.getAccountDetails(userAccountId);
    if (!cards) return false;

    const cardInUse = cards.find(({ defaultCard }) => defaultCard) ?? cards[0];
    const isCardValid = !!cardInUse && !hasExpired(cardInUse.expiry);
    if (isCardValid) return true;

    const customer = await this.cardAccounts.addNewStripeAccount();
    return !!customer;
  }

  private async savePaymentMethod(club: ClubRecord, paymentMethod: string | null = null): Promise<boolean> {
    const { userAccountId, address } = this.currentMember;
    if (!address) return false;

    const { addressId, addressBookId } = address;
    const savedMembers = await this.addressBook.updateProfileFields({
      addressId,
      addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: { clubData: { autoPay: { paymentMethod } } } },
    });
    if (!savedMembers) return false;

    await this.reloadPayments(club);
    return true;
  }
}
