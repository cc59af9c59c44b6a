/*
 * Emails each given member a link to the club's payments page and tells the user how it went.
 * sendPaymentLinks passes the members through a progress helper and sorts them by the three
 * answers of sendPaymentLink: true for sent, false for failed, undefined for no address. Failed
 * members and those not reached before a time-out are returned, so a caller can pass that list
 * straight back in. Members without an address are named in a message instead.
 */
import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { emailBranding } from '@common/branding';
import { Environment } from '@common/environment';
import { fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { ClubInvoicesService } from './club-invoices.service';
import { InvoiceOptionsService } from './invoice-options.service';

/** Emails members a link to pay what they owe. */
@Service()
export class PaymentLinksService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly options = inject(InvoiceOptionsService);
  private readonly progress = inject(ProgressService);
  private readonly rights = inject(RightsService).rights;
  private readonly toasts = inject(ToastService);

  /**
   * Sends the emails. For children, they go to a guardian. Returns the members for whom it failed, so that the user can
   * try again.
   */
  async sendPaymentLinks(members: Contact[]): Promise<Contact[]> {
    let sentCount = 0;
    const membersWithoutEmail: Contact[] = [];
    // Starts with everyone, and members leave once they are dealt with, so those that a time-out
    // leaves unreached count as failed. The Set keeps the order of the input, and the caller's
    // array isn't changed.
    const remainingMembers = new Set(members);
    try {
      await this.progress.runWithProgress('teamPayments.sending', members, async (member) => {
        const isSent = await this.sendPaymentLink(member);
        if (isSent === undefined) {
          membersWithoutEmail.push(member);
        } else if (isSent) {
          sentCount++;
        }
        // A missing address also takes the member off the list, because another try can't succeed
        // until an address is added. Of five members with three sent, one refused and one without
        // an address, only the refused one is returned.
        if (isSent !== false) {
          remainingMembers.delete(member);
        }
      });
    } catch (error) {
      // After a time-out, the user still gets the report and the list for another try. Other
      // errors go to the caller, and then nothing is reported.
      if (!(error instanceof TimeOutError)) throw error;
    }
    await this.reportResult(sentCount, [...remainingMembers], membersWithoutEmail);
    return [...remainingMembers];
  }

  /**
   * Shows up to two messages, the second only after the first call has finished. The toast appears
   * only when neither problem occurred, and nobody waits for it.
   */
  private async reportResult(
    sentCount: number,
    failedMembers: Contact[],
    membersWithoutEmail: Contact[],
  ): Promise<void> {
    const sentText = this.language.text('teamPayments.linksSent', { count: sentCount });
    if (failedMembers.length) {
      const names = namesOf(failedMembers);
      const failedText = this.language.text('teamPayments.linksFailed', { names });
      await this.alerts.showMessage(sentText, failedText);
    }
    if (membersWithoutEmail.length) {
      // An alert and not a toast, because the user has to add email addresses for these members first.
      const values = { count: sentCount, names: namesOf(membersWithoutEmail) };
      const noEmailText = this.language.text('teamPayments.noAddress', values);
      await this.alerts.showMessage('No email linked to account', noEmailText);
    }
    if (!failedMembers.length && !membersWithoutEmail.length) {
      void this.toasts.presentToast(sentText);
    }
  }

  /** Returns undefined if neither the member nor a guardian has an email address. */
  async sendPaymentLink(member: Contact): Promise<boolean | undefined> {
    const email = member.email || (await this.options.getGuardianEmail(member));
    // Some administrators can't see email addresses. In that case, the server finds the address.
    const canSeeEmail = this.rights().canSeeAllDetails;
    if (!email && canSeeEmail) return undefined;

    return this.sendPaymentLinkEmail(member, email, this.paymentsPageUrl());
  }

  async sendPaymentLinkEmail(contact: Contact, email: string, theLink: string): Promise<boolean> {
    const sender = this.account.getCurrentUser();
    const { firstName, lastName, userAccountId } = contact;
    const result = await this.invoices.sendEmail({
      templateId: Environment.paymentOverdueTemplate,
      name: fullName({ firstName, lastName }),
      email,
      targetUserAccountId: userAccountId,
      dataMap: {
        ...emailBranding(this.clubs.getCurrentClub()),
        theLink,
        firstName,
        lastName,
        fromName: fullName(sender),
        fromEmail: sender.email,
        note: await this.language.textForMembers(this.clubs.getCurrentClub(), 'teamPayments.overdueNote'),
      },
    });
    // Every answer but 'success' counts as a failure, which keeps the member on the list for
    // another try.
    return result === 'success';
  }

  private paymentsPageUrl(): string {
    // Escaping keeps the code in one parameter: 'a&b' becomes 'a%26b', where a bare & would end
    // the value early.
    const clubCode = encodeURIComponent(this.clubs.getCurrentClub().club);
    return `${Environment.webAppBaseAddress}/payments?clubCode=${clubCode}`;
  }
}

const namesOf = (members: Contact[]) => members.map((member) => fullName(member)).join(', ');
