import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { agreedMonthlyLimit, autoPayAccount } from '@common/auto-pay';
import { relativeIds } from '@common/members';
import type { ContactAddress } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { hasExpired } from '../../checkout/data/card-details';
import { ClubInvoicesService } from '../../invoices/data/club-invoices.service';
import { AutoPayService } from './auto-pay.service';
import { GoCardlessService } from './go-cardless.service';
import { StripeAccountService } from './stripe-account.service';

/**
 * Who has to add a card or direct debit for the monthly payment: the user, or somebody else who pays for them. With
 * "hideCard" nothing is missing.
 */
export type MissingMethod = 'isAutoPayer' | 'notAutoPayer' | 'hideCard';

/** Manages the card or direct debit for the monthly payment of a user and their children. */
@Injectable({ providedIn: 'root' })
export class AutoPayPaymentService {
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly clubs = inject(ClubService);
  private readonly debits = inject(GoCardlessService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly account = inject(UserAccountService);
  private readonly toasts = inject(ToastService);

  /** The club's account that receives the monthly payments, such as "STRIPE:5". */
  autoPayAccount = '';
  /** Who still has to add a card or direct debit. Undefined until this has been checked. */
  readonly showNewsfeedCardObs = this.clubs.createClubState<MissingMethod>();

  async checkPaymentMethod(club: ClubRecord, account: string): Promise<void> {
    this.autoPayAccount = account;
    const missing = account ? await this.findMissingMethod(club) : 'hideCard';
    if (this.clubs.getCurrentClub().club === club.club) {
      this.showNewsfeedCardObs.next(missing);
    }
  }

  /** Offers to add a card or direct debit, or explains that the guardian has to do it. */
  async launchAlert(isAutoPayer: boolean): Promise<void> {
    if (isAutoPayer) return this.alertActions();
    void this.alerts.showMessage(
      'autoPay.method.add',
      'autoPay.method.guardian',
      'payments.goCardlessService.ok',
    );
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
    if (!isSure || !(isCard ? await this.ensureCard() : await this.ensureMandate())) return;
    if (await this.savePaymentMethod(club, handler)) {
      void this.toasts.presentToast('autoPay.method.saved');
    }
  }

  /**
   * Offers to use a new card or direct debit for the monthly payment. Users expect this after they have replaced the
   * old one.
   */
  async offerNewMethod(handler: 'STRIPE' | 'GOCARDLESS'): Promise<void> {
    const club = this.clubs.getCurrentClub();
    if (!(await this.autoPay.checkClubAutoPay(club))) return;
    if (autoPayAccount(this.autoPay.getAutoPayAccountKey(club))?.handler !== handler) return;

    await this.reloadPayments(club);
    if (this.showNewsfeedCardObs.value !== 'isAutoPayer') return;

    const { currentMember } = this;
    const children = relativeIds(currentMember.dependants, club.addressBookId).map((id) =>
      this.addressBook.getContactSync(id),
    );
    // If an officer has made the user the payer, the user has to agree to an amount first.
    const hasAgreed = [currentMember, ...children].some(
      (one) => one?.address?.autoPayerId === currentMember.userAccountId && agreedMonthlyLimit(club, one) > 0,
    );
    if (hasAgreed) {
      await this.alertActions();
    }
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
    await this.addressBook.getMissingContact(this.account.getCurrentUser().userAccountId, true);
    await this.checkPaymentMethod(club, this.autoPay.getAutoPayAccountKey(club));
    this.invoices.refreshInvoices();
  }

  private get currentMember() {
    const user = this.account.getCurrentUser();
    return this.addressBook.getContactSync(user.userAccountId, true) ?? user;
  }

  private async findMissingMethod({ addressBookId }: ClubRecord): Promise<MissingMethod> {
    const { currentMember } = this;
    const { userAccountId, address } = currentMember;
    // If the club changes from direct debits to cards, or back, its members have to agree again.
    const handler = autoPayAccount(this.autoPayAccount)?.handler;
    const hasMethod = (one?: ContactAddress | null) => one?.clubData?.autoPay?.paymentMethod === handler;
    const [children, guardians] = await Promise.all(
      [currentMember.dependants, currentMember.guardians].map(async (relations) =>
        (
          await Promise.all(
            relativeIds(relations, addressBookId).map((id) => this.addressBook.getMissingContact(id)),
          )
        ).flat(),
      ),
    );
    const pays = [currentMember, ...(children ?? [])].some(
      (one) => one.address?.autoPayerId === userAccountId,
    );
    if (pays) return hasMethod(address) ? 'hideCard' : 'isAutoPayer';

    const payer = guardians?.find((guardian) => guardian.userAccountId === address?.autoPayerId);
    return payer && !hasMethod(payer.address) ? 'notAutoPayer' : 'hideCard';
  }

  private async ensureCard(): Promise<boolean> {
    const cards = await this.cardAccounts.getAccountDetails(this.account.getCurrentUser().userAccountId);
    if (!cards) return false;
    // An expired card can't be charged.
    const paying = cards.find(({ defaultCard }) => defaultCard) ?? cards[0];
    return (!!paying && !hasExpired(paying.expiry)) || !!(await this.cardAccounts.addNewStripeAccount());
  }

  /** Returns whether the user has an active direct debit. If not, it opens an external form to set one up. */
  private async ensureMandate(): Promise<boolean> {
    const mandates = await this.debits.getMandateDetails(undefined, true);
    if (!mandates) return false;
    const isActive = mandates.some(({ status, cancelled }) => status === 'ACTIVE' && cancelled === -1);
    return isActive || this.debits.addMandate();
  }

  private async savePaymentMethod(club: ClubRecord, paymentMethod: string | null = null): Promise<boolean> {
    const { userAccountId, address } = this.currentMember;
    if (!address) return false;

    const { addressId, addressBookId } = address;
    const saved = await this.addressBook.updateProfileFields({
      addressId,
      addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: { clubData: { autoPay: { paymentMethod } } } },
    });
    if (saved) {
      await this.reloadPayments(club);
    }
    return !!saved;
  }
}
