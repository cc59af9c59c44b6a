import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { OpenPlanService } from '@app/payments/invoices/data/open-plan.service';
import { PayerInvoicesService } from '@app/payments/invoices/data/payer-invoices.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { dependantIdsOf, fullName, guardianIdsOf, isDeletedMember, relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { guardiansWithoutOtherChildren } from './member-page';

/** Why a member wasn't deleted. It is "unknown" if the server didn't send the data that is needed to decide this. */
export type NotDeletedReason = 'oneself' | 'onlyGuardian' | 'unpaid' | 'unknown' | 'refused';

/** Why a member wasn't deleted. If they are the only guardian of a child, it also says of which one. */
interface Obstacle {
  reason: NotDeletedReason;
  child?: Contact;
}

export interface UndeletedMember extends Obstacle {
  member: Contact;
}

/** Deletes several members, one after another. */
@Service()
export class MassDeleteService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly plans = inject(OpenPlanService);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);

  /**
   * Deletes members after asking for confirmation, and then lists those who weren't deleted with the reason. Returns
   * false if the person cancels.
   */
  async doMassDelete(members: readonly Contact[]): Promise<boolean> {
    if (!members.length) return false;

    const question = this.language.text('massDelete.question', { count: members.length });
    const isSure = await this.alerts.confirm(question, 'massDelete.forGood', 'Delete');
    if (!isSure) return false;

    const undeletedMembers = await this.deleteMembers(members);
    let deletedCount = members.length;
    const parents = this.findParentsWithoutChildren(members, undeletedMembers);
    const deletesParents = await this.confirmDeletingParents(parents);
    if (deletesParents) {
      const undeletedParents = await this.deleteMembers(parents);
      undeletedMembers.push(...undeletedParents);
      deletedCount += parents.length;
    }

    if (undeletedMembers.length) {
      await this.listUndeletedMembers(undeletedMembers);
    } else {
      await this.toasts.presentToast(this.language.text('massDelete.done', { count: deletedCount }));
    }
    return true;
  }

  /** Shows which members weren't deleted, and why. */
  private async listUndeletedMembers(undeletedMembers: readonly UndeletedMember[]): Promise<void> {
    const lines = undeletedMembers.map(({ member, reason, child }) => {
      const explanation = this.language.text(`massDelete.kept.${reason}`, {
        child: child && fullName(child),
      });
      return markup`<p><strong>${member.firstName} ${member.lastName}</strong><br>${explanation}</p>`;
    });
    await this.alerts.showMessage(
      this.language.text('massDelete.stayed', { count: undeletedMembers.length }),
      lines.reduce((previousLines, line) => markup`${previousLines}${line}`),
    );
  }

  /** The parents who were only in the club because of a child that has just been deleted. */
  private findParentsWithoutChildren(
    members: readonly Contact[],
    undeletedMembers: readonly UndeletedMember[],
  ): Contact[] {
    const undeletedIds = new Set(undeletedMembers.map(({ member }) => member.userAccountId));
    const selectedIds = new Set(members.map(({ userAccountId }) => userAccountId));
    const parents = members
      .filter(({ userAccountId }) => !undeletedIds.has(userAccountId))
      .flatMap((child) => guardiansWithoutOtherChildren(child, (id) => this.addressBook.getContactSync(id)))
      .filter(({ userAccountId }) => !selectedIds.has(userAccountId));
    return withoutDuplicates(parents);
  }

  /** Asks whether to delete these parents, too. Returns false if there are none. */
  private async confirmDeletingParents(parents: readonly Contact[]): Promise<boolean> {
    if (!parents.length) return false;

    const values = { count: parents.length, names: parents.map(fullName).join(', ') };
    const text = (key: string) => this.language.text(`massDelete.${key}`, values);
    return this.alerts.confirm(text('parents'), text('parentsText'), 'Delete');
  }

  /** Deletes members for good. Returns those who couldn't be deleted. */
  async deleteMembers(members: readonly Contact[]): Promise<UndeletedMember[]> {
    const undeletedMembers: UndeletedMember[] = [];
    const deletedIds = new Set<number>();
    const sortedMembers = sortChildrenFirst(members);
    await this.progress.runWithProgress('massDelete.working', sortedMembers, async (member) => {
      const obstacle = await this.tryToDelete(member, deletedIds);
      if (obstacle) {
        undeletedMembers.push({ member, ...obstacle });
      } else {
        deletedIds.add(member.userAccountId);
      }
    });
    return undeletedMembers;
  }

  /** Deletes a member. If this isn't possible, the reason is returned. */
  private async tryToDelete(member: Contact, deletedIds: ReadonlySet<number>): Promise<Obstacle | undefined> {
    const { userAccountId } = member;
    const isSignedInPerson = userAccountId === this.account.getCurrentUser().userAccountId;
    if (isSignedInPerson) return { reason: 'oneself' };

    const childrenCheck = await this.checkChildren(userAccountId, deletedIds);
    if (childrenCheck) return childrenCheck;

    const unpaidInvoices = await this.payerInvoices.getPaymentsDueBeforeDeletion(userAccountId);
    if (!unpaidInvoices) return { reason: 'unknown' };

    if (unpaidInvoices.length) {
      const deletesAnyway = await this.confirmUnpaidInvoices(member);
      if (!deletesAnyway) return { reason: 'unpaid' };
    }

    const isDeleted = await this.addressBook.markAsDeleted(userAccountId);
    if (!isDeleted) return { reason: 'refused' };

    await this.plans.offerToCancelInstalments(member, unpaidInvoices);
    return undefined;
  }

  /**
   * Checks whether the member is the only guardian of a child. This asks the server, because the data in a table may be
   * old.
   */
  private async checkChildren(
    userAccountId: number,
    deletedIds: ReadonlySet<number>,
  ): Promise<Obstacle | undefined> {
    const { addressBookId } = this.addressBook.currentClub;
    const member = await this.addressBook.reloadContact(userAccountId);
    if (!member) return { reason: 'unknown' };

    for (const childId of dependantIdsOf(member, addressBookId)) {
      if (deletedIds.has(childId)) continue;

      const child = await this.addressBook.reloadContact(childId);
      if (!child) return { reason: 'unknown' };
      if (isDeletedMember(child)) continue;

      const otherGuardianIds = guardianIdsOf(child, addressBookId).filter(
        (guardianId) => guardianId !== userAccountId && !deletedIds.has(guardianId),
      );
      const hasOtherGuardian = await this.isAnyStillInClub(otherGuardianIds);
      if (!hasOtherGuardian) return { reason: 'onlyGuardian', child };
    }
    return undefined;
  }

  private async isAnyStillInClub(userAccountIds: readonly number[]): Promise<boolean> {
    for (const userAccountId of userAccountIds) {
      const contact = await this.addressBook.reloadContact(userAccountId);
      if (contact && !isDeletedMember(contact)) return true;
    }
    return false;
  }

  private confirmUnpaidInvoices({ firstName, lastName }: Contact): Promise<boolean> {
    const question = this.language.text('contactDetail.deleteMem.unpaidQuestion');
    return this.alerts.confirm(
      'contactDetail.deleteMem.unpaid',
      `${firstName} ${lastName}: ${question}`,
      'Yes',
    );
  }
}

const withoutDuplicates = (members: readonly Contact[]): Contact[] => [
  ...new Map(members.map((member) => [member.userAccountId, member])).values(),
];

/** Sorts children before their guardians, so that a whole family can be deleted. */
function sortChildrenFirst(members: readonly Contact[]): Contact[] {
  const uniqueMembers = withoutDuplicates(members);
  const isGuardian = ({ dependants, addressBookId }: Contact) =>
    relativeIds(dependants, addressBookId).length > 0;
  const guardians = uniqueMembers.filter(isGuardian);
  const otherMembers = uniqueMembers.filter((member) => !isGuardian(member));
  return [...otherMembers, ...guardians];
}
