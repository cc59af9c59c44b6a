import { inject, Service } from '@angular/core';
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

interface AutoPayChecks {
  /** Whether to check that each member has a card or direct debit. */
  checksMethods: boolean;
  /** Whether to choose a payer for members who have none. */
  authorises: boolean;
}

/** Lets treasurers check who pays for each member, and whether that payer has a card or direct debit. */
@Service()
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
    let result = 'hasNot';
    if (method) {
      result = hasAgreed ? 'has' : 'notAgreed';
    }
    const message = this.language.text(`autoPay.check.${result}`, { name: fullName(member) });
    void this.toasts.presentToast(message);
    await this.recordMissingMethod(member, method);
  }

  /**
   * Checks many members at once. With `authorises`, it also sets who pays for each member, such as the guardian of a
   * child.
   */
  async manageClubUsersAutoSettings(
    members: readonly Contact[],
    club: ClubRecord,
    checks: AutoPayChecks,
  ): Promise<void> {
    const membersById = new Map(members.map((member) => [member.userAccountId, member]));
    const currentMembers = members.filter((member) => !isDeletedMember(member));
    let changedCount = 0;
    await this.progress.runWithProgress('autoPay.check.running', currentMembers, async (member) => {
      const isCovered = await this.autoPay.contactInAutoPaySection(member, club);
      if (!isCovered) return;

      const payerId = choosePayer(member, club, membersById);
      const isChanged = await this.updateMember(member, club, payerId, checks);
      if (isChanged) {
        changedCount++;
      }
    });
    const message = this.language.text('autoPay.check.done', { count: changedCount });
    void this.toasts.presentToast(message);
  }

  /** Does the requested checks for one member. Returns whether anything was saved. */
  private async updateMember(
    member: Contact,
    club: ClubRecord,
    payerId: number,
    { checksMethods, authorises }: AutoPayChecks,
  ): Promise<boolean> {
    const needsPayer = authorises && !member.address.autoPayerId;
    let addressWithPayer: ContactAddress | undefined;
    if (needsPayer) {
      addressWithPayer = await this.saveAddress(member, { autoPayerId: payerId });
    }
    const isPayerSaved = !!addressWithPayer;
    if (!checksMethods) return isPayerSaved;

    const updatedMember = { ...member, address: addressWithPayer ?? member.address };
    const method = await this.findPaymentMethod(updatedMember, club);
    if (method === undefined) return isPayerSaved;

    const addressWithoutMethod = await this.recordMissingMethod(updatedMember, method);
    return isPayerSaved || !!addressWithoutMethod;
  }

  /**
   * The type of payment that the member can use: "STRIPE", "GOCARDLESS" or an empty text. Undefined if the request
   * failed.
   */
  private async findPaymentMethod({ userAccountId }: Contact, club: ClubRecord): Promise<string | undefined> {
    const handler = autoPayAccount(this.autoPay.getAutoPayAccountKey(club))?.handler ?? '';
    if (handler === 'STRIPE') {
      const cards = await this.cardAccounts.getAccountDetails(userAccountId);
      if (!cards) return undefined;
      return cards.length ? handler : '';
    }

    const mandates = await this.debits.getUpdatedMandates(userAccountId);
    if (!mandates) return undefined;

    const hasActiveMandate = mandates.some(
      ({ status, cancelled }) => status === 'ACTIVE' && cancelled === -1,
    );
    return hasActiveMandate ? handler : '';
  }

  /**
   * Removes the recorded type of payment if the member has no card or direct debit any more. A new card isn't recorded
   * here, because the member first has to agree to monthly payments.
   */
  private async recordMissingMethod(member: Contact, method: string): Promise<ContactAddress | undefined> {
    const recordedMethod = member.address.clubData?.autoPay?.paymentMethod;
    const isMissing = !!recordedMethod && !method;
    if (!isMissing) return undefined;
    return this.saveAddress(member, { clubData: { autoPay: { paymentMethod: null } } });
  }

  private async saveAddress(
    { userAccountId, address }: Contact,
    changes: Partial<ContactAddress>,
  ): Promise<ContactAddress | undefined> {
    const savedMembers = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: changes },
    });
    if (!savedMembers) return undefined;

    const savedMember = savedMembers.find((member) => member.userAccountId === userAccountId);
    return savedMember?.address ?? { ...address, ...changes };
  }
}

/**
 * Who pays for a member: an adult pays for themselves, and a guardian for a child. Guardians with a card or direct
 * debit come first.
 */
function choosePayer(
  member: Contact,
  { addressBookId }: ClubRecord,
  membersById: ReadonlyMap<number, Contact>,
): number {
  const guardianIds = guardianIdsOf(member, addressBookId);
  const guardians = guardianIds.flatMap((id) => membersById.get(id) ?? []);
  const currentGuardians = guardians.filter((guardian) => !isDeletedMember(guardian));
  const guardianWithMethod = currentGuardians.find(({ address }) => address.clubData?.autoPay?.paymentMethod);
  const payer = guardianWithMethod ?? currentGuardians[0] ?? member;
  return payer.userAccountId;
}
