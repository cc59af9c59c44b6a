import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { MembersService } from '@app/contacts/data/members.service';
import { MembershipStatusService } from '@app/payments/invoices/data/membership-status.service';
import { PayerInvoicesService } from '@app/payments/invoices/data/payer-invoices.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { firstDefinedValue } from '@common/loadable';
import { dependantIdsOf, guardianIdsOf, isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/** Finds and deletes the test member from an earlier preview of the registration. */
@Service()
export class SampleMemberService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly members = inject(MembersService);
  private readonly memberships = inject(MembershipStatusService);
  private readonly payerInvoices = inject(PayerInvoicesService);

  /** Finds the test member. If the members can't be loaded, it shows the error and returns false. */
  async findSampleMember(email: string): Promise<Contact | undefined | false> {
    const members = await this.members.getMembers();
    if (!members) return false;
    return members.find((member) => !isDeletedMember(member) && member.email.toLowerCase() === email);
  }

  /**
   * Deletes the test member. Children who have no other guardian are deleted first. Returns false if the person answers
   * any question with no.
   */
  async deleteMember(member: Contact): Promise<boolean> {
    const areChildrenDeleted = await this.deleteChildrenWithoutOtherGuardian(member);
    if (!areChildrenDeleted) return false;

    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const { hasMembership } = await this.memberships.checkMembershipStatusNow(member, labels);
    if (hasMembership) {
      const isSure = await this.confirmDeletion('hasMembership', 'hasMembershipQuestion');
      if (!isSure) return false;
    }

    // If the unpaid invoices can't be loaded, the member isn't deleted.
    const unpaidInvoices = await this.payerInvoices.getPaymentsDueBeforeDeletion(member.userAccountId);
    if (!unpaidInvoices) return false;
    if (unpaidInvoices.length) {
      const isSure = await this.confirmDeletion('unpaid', 'unpaidQuestion');
      if (!isSure) return false;
    }
    const deletedMember = await this.addressBook.markAsDeleted(member.userAccountId);
    return !!deletedMember;
  }

  private async deleteChildrenWithoutOtherGuardian(member: Contact): Promise<boolean> {
    for (const childId of dependantIdsOf(member, member.addressBookId)) {
      const child = await this.addressBook.reloadContact(childId);
      if (!child || isDeletedMember(child)) continue;

      const isOnlyGuardian = guardianIdsOf(child, child.addressBookId).length === 1;
      if (!isOnlyGuardian) continue;

      const isDeleted = await this.deleteMember(child);
      if (!isDeleted) return false;
    }
    return true;
  }

  private confirmDeletion(header: string, question: string): Promise<boolean> {
    const keyPrefix = 'contactDetail.deleteMem.';
    return this.alerts.confirm(keyPrefix + header, keyPrefix + question, 'Yes');
  }
}
