import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { emailBranding } from '@common/branding';
import { Environment } from '@common/environment';
import { fullName, guardianIdsOf, isAdultMember, relativeIds } from '@common/members';
import { registrationLinkFor } from '@common/registration-link';
import type { Contact } from '@common/wire/contacts';

type Person = Pick<Contact, 'userAccountId' | 'firstName' | 'lastName' | 'email'>;

/** Stops `emailLinksTo()` at the first email that was refused. Its message is the email address. */
class EmailRefusedError extends Error {}

/** Creates links with which members can open their registration form without signing in, and sends them by email. */
@Service()
export class RegistrationLinksService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clipboard = inject(ClipboardService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);

  /**
   * Creates the link for a member. Returns undefined if the person isn't allowed to do this, or if the request fails.
   */
  async createLink(userAccountId: number): Promise<string | undefined> {
    const userHash = await this.addressBook.createSignInCredential(userAccountId, 'registration');
    if (!userHash) return undefined;
    const { club } = this.addressBook.currentClub;
    return Environment.webAppBaseAddress + registrationLinkFor({ club, userAccountId, userHash });
  }

  /** Asks whether to copy a member's link or to send it. */
  async askAndShareLink(member: Contact): Promise<void> {
    const header = this.language.text('registrationLink.header', { fullName: fullName(member) });
    const choice = await this.alerts.ask(header, 'registrationLink.msg', {
      copy: 'registrationLink.copyLink',
      send: 'registrationLink.sendLink',
      preview: 'paymentDueLink.previewEmail',
    });
    if (!choice) return;
    if (choice === 'preview') {
      await this.sendPreviewToSelf();
      return;
    }

    const link = await this.createLink(member.userAccountId);
    if (!link) {
      await this.toasts.presentToast('registrationLink.noLink');
    } else if (choice === 'copy') {
      await this.clipboard.write({ string: link }, 'Link');
    } else {
      await this.sendToMemberOrGuardians(member, link);
    }
  }

  /**
   * Sends the link to the member, or to the guardians of a child. Other relatives, such as emergency contacts, don't
   * get it.
   */
  private async sendToMemberOrGuardians(member: Contact, link: string): Promise<void> {
    const recipients = this.findRecipients(member).filter(({ email }) => email);
    if (!recipients.length) {
      await this.toasts.presentToast('registrationLink.nobody');
      return;
    }

    for (const recipient of recipients) {
      const isSent = await this.sendLinkEmail(recipient, link, member.userAccountId);
      if (!isSent) return;
    }
    await this.alerts.showMessage('registrationLink.linkSent');
  }

  private findRecipients(member: Contact): Contact[] {
    const guardianIds = guardianIdsOf(member, member.addressBookId);
    if (guardianIds.length) return guardianIds.flatMap((id) => this.addressBook.getContactSync(id) ?? []);

    const hasOtherRelatives = relativeIds(member.guardians, member.addressBookId).length > 0;
    const isChildWithOtherRelatives = !isAdultMember(member) && hasOtherRelatives;
    return isChildWithOtherRelatives ? [] : [member];
  }

  /** Sends the signed-in person an example of the email, with a link to their own form. */
  async sendPreviewToSelf(): Promise<void> {
    const user = this.account.getCurrentUser();
    const link = await this.createLink(user.userAccountId);
    if (!link) {
      await this.toasts.presentToast('registrationLink.noLink');
      return;
    }

    const isSent = await this.sendLinkEmail(user, link);
    if (isSent) {
      await this.alerts.showMessage('registrationLink.previewSent', 'registrationLink.previewText');
    }
  }

  /** Sends a link by email. If this fails, it shows the error and returns false. */
  async sendLinkEmail(
    recipient: Person,
    theLink: string,
    targetUserAccountId = recipient.userAccountId,
  ): Promise<boolean> {
    const sender = this.account.getCurrentUser();
    const result = await this.invoices.sendEmail({
      templateId: Environment.registrationLinkTemplate,
      name: fullName(recipient),
      email: recipient.email,
      targetUserAccountId,
      dataMap: {
        ...emailBranding(this.addressBook.currentClub),
        theLink,
        firstName: recipient.firstName,
        lastName: recipient.lastName,
        fromName: fullName(sender),
        fromEmail: sender.email,
        note: await this.language.textForMembers(
          this.addressBook.currentClub,
          'registrationLink.overdueNote',
        ),
      },
    });
    return result === 'success';
  }

  /** Asks for confirmation, and then reminds these members to sign the registration form. */
  async confirmAndRemind(unsignedMembers: readonly Contact[]): Promise<void> {
    const count = unsignedMembers.length;
    if (!count) {
      await this.alerts.showMessage('registrationLink.chase.nobody', 'registrationLink.chase.nobodyText');
      return;
    }

    const text = (key: string) => this.language.text(`registrationLink.chase.${key}`, { count });
    const choice = await this.alerts.ask(
      'registrationLink.chase.title',
      markup`${text('found')}<br><br>${text('orPreview')} '<em>!regFormComplete, lastActive: &lt;31</em>'`,
      { cancel: 'Cancel', preview: 'paymentDueLink.previewEmail', send: text('send') },
    );
    if (choice === 'preview') {
      await this.sendPreviewToSelf();
    }
    if (choice === 'send') {
      await this.emailLinksTo(unsignedMembers);
    }
  }

  /** Sends the emails one after another, and stops at the first error. */
  async emailLinksTo(members: readonly Contact[]): Promise<void> {
    const text = (key: string, values: Record<string, unknown>) =>
      this.language.text(`registrationLink.chase.${key}`, values);
    const recipients = members.filter(({ email }) => email);
    let sentCount = 0;
    try {
      await this.progress.runWithProgress('registrationLink.chase.working', recipients, async (member) => {
        const link = await this.createLink(member.userAccountId);
        const isSent = !!link && (await this.sendLinkEmail(member, link));
        if (!isSent) throw new EmailRefusedError(member.email);
        sentCount++;
      });
    } catch (error) {
      if (!(error instanceof EmailRefusedError)) throw error;
      const explanation = text('stoppedAt', { email: error.message });
      await this.alerts.showMessage('registrationLink.chase.stopped', explanation);
    }
    const without = members.length - recipients.length;
    const note = without ? text('without', { without }) : undefined;
    await this.alerts.showMessage(text('sent', { count: sentCount }), note);
  }
}
