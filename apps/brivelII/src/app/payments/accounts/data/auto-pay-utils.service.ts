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

/** Brings what the club's book says about monthly payments in line with the members' cards, accounts and families. */
@Injectable({ providedIn: 'root' })
export class AutoPayUtilsService {
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly debits = inject(GoCardlessService);
  private readonly language = inject(LanguageService);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);

  /** Says whether there is something from which a member's monthly payment can be taken, and notes it. */
  async checkSinglePaymentMethod(member: Contact, club: ClubRecord): Promise<void> {
    const method = await this.methodOf(member, club);
    if (method === undefined) return;

    const hasAgreed = !!member.address.clubData?.autoPay?.paymentMethod;
    const found = !method ? 'hasNot' : hasAgreed ? 'has' : 'notAgreed';
    const name = fullName(member);
    void this.toasts.presentToast(this.language.text(`autoPay.check.${found}`, { name }));
    await this.note(member, method);
  }

  /** The same for many, and lets guardians pay for their children. */
  async manageClubUsersAutoSettings(
    members: readonly Contact[],
    club: ClubRecord,
    { checksMethods, authorises }: { checksMethods: boolean; authorises: boolean },
  ): Promise<void> {
    const known = new Map(members.map((member) => [member.userAccountId, member]));
    const changed = new Map<number, ContactAddress>();
    const live = members.filter((member) => !isDeletedMember(member));
    await this.progress.each('autoPay.check.running', live, async (member) => {
      if (!(await this.autoPay.contactInAutoPaySection(member, club))) return;

      const payerId = payerOf(member, club, known);
      if (authorises && !member.address.autoPayerId) {
        const saved = await this.save(member, { autoPayerId: payerId });
        if (saved) {
          changed.set(member.userAccountId, saved);
        }
      }
      if (!checksMethods) return;

      const now = { ...member, address: changed.get(member.userAccountId) ?? member.address };
      const method = await this.methodOf(now, club);
      const saved = method === undefined ? undefined : await this.note(now, method);
      if (saved) {
        changed.set(member.userAccountId, saved);
      }
    });
    const count = changed.size;
    void this.toasts.presentToast(this.language.text('autoPay.check.done', { count }));
  }

  /** "STRIPE" or "GOCARDLESS"; empty for none, undefined when nobody could tell. */
  private async methodOf({ userAccountId }: Contact, club: ClubRecord): Promise<string | undefined> {
    const handler = autoPayAccount(this.autoPay.accountOf(club))?.handler ?? '';
    if (handler === 'STRIPE') {
      const cards = await this.cardAccounts.getAccountDetails(userAccountId);
      return cards ? (cards.length ? handler : '') : undefined;
    }
    const mandates = await this.debits.getMandateDetails(userAccountId, true);
    if (!mandates) return undefined;
    return mandates.some(({ status, cancelled }) => status === 'ACTIVE' && cancelled === -1) ? handler : '';
  }

  private async note(member: Contact, method: string): Promise<ContactAddress | undefined> {
    if ((member.address.clubData?.autoPay?.paymentMethod || '') === method) return undefined;
    // A card that somebody saved for something else is no leave to take money from it each month.
    return method ? undefined : this.save(member, { clubData: { autoPay: { paymentMethod: null } } });
  }

  private async save(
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

/** A child's guardian, first of all one who has a way to pay; adults pay for themselves. */
function payerOf(
  member: Contact,
  { addressBookId }: ClubRecord,
  members: ReadonlyMap<number, Contact>,
): number {
  const known = guardianIdsOf(member, addressBookId).flatMap((id) => members.get(id) ?? []);
  const live = known.filter((guardian) => !isDeletedMember(guardian));
  const ready = live.find(({ address }) => address.clubData?.autoPay?.paymentMethod);
  return (ready ?? live[0])?.userAccountId ?? member.userAccountId;
}
