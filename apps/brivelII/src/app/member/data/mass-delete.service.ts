import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { OpenPlanService } from '@app/payments/invoices/data/open-plan.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { dependantIdsOf, fullName, guardianIdsOf, isDeletedMember, relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { leftWithoutChildren } from './member-page';

/** Why a member wasn't deleted. It is "unknown" if the server didn't send the data that is needed to decide this. */
export type KeptFor = 'oneself' | 'onlyGuardian' | 'unpaid' | 'unknown' | 'refused';

export interface Kept {
  member: Contact;
  reason: KeptFor;
}

/** Deletes several members, one after another. */
@Injectable({ providedIn: 'root' })
export class MassDeleteService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly plans = inject(OpenPlanService);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);

  /**
   * Deletes members after asking for confirmation, and then lists those who weren't deleted with the reason. Returns
   * false if the person cancels.
   */
  async doMassDelete(members: readonly Contact[]): Promise<boolean> {
    const count = members.length;
    const header = this.language.text('massDelete.question', { count });
    if (!count || !(await this.alerts.confirm(header, 'massDelete.forGood', 'Delete'))) return false;

    const kept = await this.deleteMembers(members);
    const parents = this.findParentsWithoutChildren(members, kept);
    const deletesParents = parents.length > 0 && (await this.confirmParents(parents));
    if (deletesParents) {
      kept.push(...(await this.deleteMembers(parents)));
    }
    if (!kept.length) {
      const deletedCount = count + (deletesParents ? parents.length : 0);
      await this.toasts.presentToast(this.language.text('massDelete.done', { count: deletedCount }));
      return true;
    }

    const lines = kept.map(({ member: { firstName, lastName }, reason }) => {
      const why = this.language.text(`massDelete.kept.${reason}`);
      return markup`<p><strong>${firstName} ${lastName}</strong><br>${why}</p>`;
    });
    await this.alerts.showMessage(
      this.language.text('massDelete.stayed', { count: kept.length }),
      lines.reduce((all, line) => markup`${all}${line}`),
    );
    return true;
  }

  /** The parents who were only in the club because of a child that has just been deleted. */
  private findParentsWithoutChildren(members: readonly Contact[], kept: readonly Kept[]): Contact[] {
    const keptIds = new Set(kept.map(({ member }) => member.userAccountId));
    const chosenIds = new Set(members.map(({ userAccountId }) => userAccountId));
    const parents = members
      .filter(({ userAccountId }) => !keptIds.has(userAccountId))
      .flatMap((child) => leftWithoutChildren(child, (id) => this.addressBook.getContactSync(id)))
      .filter(({ userAccountId }) => !chosenIds.has(userAccountId));
    return [...new Map(parents.map((parent) => [parent.userAccountId, parent])).values()];
  }

  private confirmParents(parents: readonly Contact[]): Promise<boolean> {
    const values = { count: parents.length, names: parents.map(fullName).join(', ') };
    const text = (key: string) => this.language.text(`massDelete.${key}`, values);
    return this.alerts.confirm(text('parents'), text('parentsText'), 'Delete');
  }

  /** Deletes members for good. Returns those who couldn't be deleted. */
  async deleteMembers(members: readonly Contact[]): Promise<Kept[]> {
    const kept: Kept[] = [];
    const gone = new Set<number>();
    await this.progress.runWithProgress('massDelete.working', childrenFirst(members), async (member) => {
      const reason = await this.delete(member, gone);
      if (reason) {
        kept.push({ member, reason });
      } else {
        gone.add(member.userAccountId);
      }
    });
    return kept;
  }

  private async delete(member: Contact, gone: ReadonlySet<number>): Promise<KeptFor | undefined> {
    const { userAccountId } = member;
    if (userAccountId === this.account.getCurrentUser().userAccountId) return 'oneself';

    const needed = await this.isNeeded(userAccountId, gone);
    if (needed) return needed;

    const due = await this.invoices.getPaymentsDueBeforeDeletion(userAccountId);
    if (!due) return 'unknown';
    if (due.length && !(await this.acceptsUnpaid(member))) return 'unpaid';
    if (!(await this.addressBook.markAsDeleted(userAccountId))) return 'refused';

    await this.plans.offerToCancelInstalments(member, due);
    return undefined;
  }

  /**
   * Checks whether the member is the only guardian of a child. It asks the server, because the data in a table may be
   * old.
   */
  private async isNeeded(
    userAccountId: number,
    gone: ReadonlySet<number>,
  ): Promise<'onlyGuardian' | 'unknown' | undefined> {
    const { addressBookId } = this.addressBook.currentClub;
    const [member] = await this.addressBook.getMissingContact(userAccountId, true);
    if (!member) return 'unknown';
    for (const id of dependantIdsOf(member, addressBookId)) {
      if (gone.has(id)) continue;
      const [child] = await this.addressBook.getMissingContact(id, true);
      if (!child) return 'unknown';
      if (isDeletedMember(child)) continue;
      const others = guardianIdsOf(child, addressBookId).filter(
        (other) => other !== userAccountId && !gone.has(other),
      );
      if (!(await this.isAnyThere(others))) return 'onlyGuardian';
    }
    return undefined;
  }

  private async isAnyThere(userAccountIds: readonly number[]): Promise<boolean> {
    for (const id of userAccountIds) {
      const [contact] = await this.addressBook.getMissingContact(id, true);
      if (contact && !isDeletedMember(contact)) return true;
    }
    return false;
  }

  private acceptsUnpaid({ firstName, lastName }: Contact): Promise<boolean> {
    const question = this.language.text('contactDetail.deleteMem.unpaidQuestion');
    return this.alerts.confirm(
      'contactDetail.deleteMem.unpaid',
      `${firstName} ${lastName}: ${question}`,
      'Yes',
    );
  }
}

/** Sorts children before their guardians, so that a whole family can be deleted. */
function childrenFirst(members: readonly Contact[]): Contact[] {
  const each = [...new Map(members.map((member) => [member.userAccountId, member])).values()];
  const isGuardian = ({ dependants, addressBookId }: Contact) =>
    relativeIds(dependants, addressBookId).length > 0;
  return [...each.filter((member) => !isGuardian(member)), ...each.filter(isGuardian)];
}
