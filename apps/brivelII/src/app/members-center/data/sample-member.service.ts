import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { MembersService } from '@app/contacts/data/members.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { MembershipStatusService } from '@app/payments/invoices/data/membership-status.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { firstDefinedValue } from '@common/loadable';
import { dependantIdsOf, guardianIdsOf, isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/** Whom an earlier try of the registration left in the club. */
@Injectable({ providedIn: 'root' })
export class SampleMemberService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly members = inject(MembersService);
  private readonly memberships = inject(MembershipStatusService);
  private readonly invoices = inject(ClubInvoicesService);

  /** False when nobody can tell, which the person was told. */
  async find(email: string): Promise<Contact | undefined | false> {
    const members = await this.members.getMembers();
    return (
      members && members.find((member) => !isDeletedMember(member) && member.email.toLowerCase() === email)
    );
  }

  /** With the children whom nobody else looks after, who go first. A no to any question ends it. */
  async deleteMember(member: Contact): Promise<boolean> {
    for (const id of dependantIdsOf(member, member.addressBookId)) {
      const [child] = await this.addressBook.getMissingContact(id, true);
      if (!child || isDeletedMember(child)) continue;
      const isAlone = guardianIdsOf(child, child.addressBookId).length === 1;
      if (isAlone && !(await this.deleteMember(child))) return false;
    }
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const { hasMembership } = await this.memberships.checkMembershipStatusNow(member, labels);
    const ask = (header: string, text: string) =>
      this.alerts.confirm(`contactDetail.deleteMem.${header}`, `contactDetail.deleteMem.${text}`, 'Yes');
    if (hasMembership && !(await ask('hasMembership', 'hasMembershipQuestion'))) return false;

    // Without an answer nobody knows what they owe.
    const due = await this.invoices.getLeftUnpaid(member.userAccountId);
    if (!due || (due.length && !(await ask('unpaid', 'unpaidQuestion')))) return false;
    return !!(await this.addressBook.markAsDeleted(member.userAccountId));
  }
}
