import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { autoPayAccount } from '@common/auto-pay';
import { fullName, guardianIdsOf, isDeletedMember } from '@common/members';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { AutoPayService } from './auto-pay.service';
import { GoCardlessService } from './go-cardless.service';
import { StripeAccountService } from './stripe-account.service';

/** Lets treasurers check who pays for each member, and whether that payer has a card or direct debit. */
@Injectable({ providedIn: 'root' })
export class AutoPayUtilsService {
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly debits = inject(GoCardlessService);
  private readonly language = inject(LanguageService);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);

  /** Checks whether a member has a card or direct debit for the monthly payment, and shows the result. */
  async checkSinglePaymentMethod(member: Contact, club: ClubRecord): Promise<void> {
    const method = await this.findPaymentMethod(member, club);
    if (method === undefined) return;

    const hasAgreed = !!member.address.clubData?.autoPay?.paymentMethod;
    const found = !method ? 'hasNot' : hasAgreed ? 'has' : 'notAgreed';
    const name = fullName(member);
    void this.toasts.presentToast(this.language.text(`autoPay.check.${found}`, { name }));
    await this.recordMissingMethod(member, method);
  }

  /**
   * Checks many members at once. With `authorises`, it also sets who pays for each member, such as the guardian of a
   * child.
   */
  async manageClubUsersAutoSettings(
    members: readonly Contact[],
    club: ClubRecord,
    { checksMethods, authorises }: { checksMethods: boolean; authorises: boolean },
  ): Promise<void> {
    const known = new Map(members.map((member) => [member.userAccountId, member]));
    const changed = new Map<number, ContactAddress>();
    const live = members.filter((member) => !isDeletedMember(member));
    await this.progress.runWithProgress('autoPay.check.running', live, async (member) => {
      if (!(await this.autoPay.contactInAutoPaySection(member, club))) return;

      const payerId = choosePayer(member, club, known);
      if (authorises && !member.address.autoPayerId) {
        const saved = await this.saveAddress(member, { autoPayerId: payerId });
        if (saved) {
          changed.set(member.userAccountId, saved);
        }
      }
      if (!checksMethods) return;

      const now = { ...member, address: changed.get(member.userAccountId) ?? member.address };
      const method = await this.findPaymentMethod(now, club);
      const saved = method === undefined ? undefined : await this.recordMissingMethod(now, method);
      if (saved) {
        changed.set(member.userAccountId, saved);
      }
    });
    const count = changed.size;
    void this.toasts.presentToast(this.language.text('autoPay.check.done', { count }));
  }

  /**
   * The type of payment that the member can use: "STRIPE", "GOCARDLESS" or an empty text. Undefined if the request
   * failed.
   */
  private async findPaymentMethod({ userAccountId }: Contact, club: ClubRecord): Promise<string | undefined> {
    const handler = autoPayAccount(this.autoPay.getAutoPayAccountKey(club))?.handler ?? '';
    if (handler === 'STRIPE') {
      const cards = await this.cardAccounts.getAccountDetails(userAccountId);
      return cards ? (cards.length ? handler : '') : undefined;
    }
    const mandates = await this.debits.getMandateDetails(userAccountId, true);
    if (!mandates) return undefined;
    return mandates.some(({ status, cancelled }) => status === 'ACTIVE' && cancelled === -1) ? handler : '';
  }

  private async recordMissingMethod(member: Contact, method: string): Promise<ContactAddress | undefined> {
    if ((member.address.clubData?.autoPay?.paymentMethod || '') === method) return undefined;
    // A saved card alone doesn't allow monthly payments, so the member has to agree first. Only a missing one is
    // recorded.
    return method ? undefined : this.saveAddress(member, { clubData: { autoPay: { paymentMethod: null } } });
  }

  private async saveAddress(
    { userAccountId, address: before }: Contact,
    address: Partial<ContactAddress>,
  ): Promise<ContactAddress | undefined> {
    const { addressId, addressBookId } = before;
    const request = { addressId, addressBookId, targetUserAccountId: userAccountId };
    const saved = await this.addressBook.updateProfileFields({ ...request, updateFields: { address } });
    if (!saved) return undefined;

    const renewed = saved.find((one) => one.userAccountId === userAccountId);
    return renewed?.address ?? { ...before, ...address };
  }
}

/**
 * Who pays for a member: an adult pays for themselves, and a guardian for a child. Guardians with a card or direct
 * debit come first.
 */
function choosePayer(
  member: Contact,
  { addressBookId }: ClubRecord,
  members: ReadonlyMap<number, Contact>,
): number {
  const known = guardianIdsOf(member, addressBookId).flatMap((id) => members.get(id) ?? []);
  const live = known.filter((guardian) => !isDeletedMember(guardian));
  const ready = live.find(({ address }) => address.clubData?.autoPay?.paymentMethod);
  return (ready ?? live[0])?.userAccountId ?? member.userAccountId;
}
