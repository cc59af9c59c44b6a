import { inject, Injectable } from '@angular/core';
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
@Injectable({ providedIn: 'root' })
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
    let count = 0;
    const unreachable: string[] = [];
    const left = new Set(members);
    const work = this.progress.each('teamPayments.sending', members, async (member) => {
      const sent = await this.sendPaymentLink(member);
      if (sent !== false) {
        left.delete(member);
      }
      if (sent) {
        count++;
      }
      if (sent === undefined) {
        unreachable.push(fullName(member));
      }
    });
    await work.catch((error: unknown) => {
      if (!(error instanceof TimeOutError)) throw error;
    });
    const sentence = this.language.text('teamPayments.linksSent', { count });
    if (left.size) {
      const names = [...left].map(fullName).join(', ');
      await this.alerts.showMessage(sentence, this.language.text('teamPayments.linksFailed', { names }));
    }
    if (unreachable.length) {
      // This alert stays open, because these members need an email address first.
      const names = unreachable.join(', ');
      const message = this.language.text('teamPayments.noAddress', { count, names });
      await this.alerts.showMessage('No email linked to account', message);
    }
    if (!left.size && !unreachable.length) {
      void this.toasts.presentToast(sentence);
    }
    return [...left];
  }

  /** Returns undefined if there is no email address. */
  async sendPaymentLink(member: Contact): Promise<boolean | undefined> {
    const email = member.email || (await this.options.getGuardianEmail(member));
    // Some administrators can't see email addresses. In that case, the server finds the address.
    const isKnown = email || !this.rights().canSeeAllDetails;
    return isKnown ? this.sendPaymentLinkEmail(member, email, this.paymentsPageUrl()) : undefined;
  }

  async sendPaymentLinkEmail(contact: Contact, email: string, theLink: string): Promise<boolean> {
    const sender = this.account.getCurrentUser();
    const { firstName, lastName, userAccountId } = contact;
    const sent = await this.invoices.sendEmail({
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
        note: this.language.text('teamPayments.overdueNote'),
      },
    });
    return !!sent;
  }

  private paymentsPageUrl(): string {
    return `${Environment.webAppBaseAddress}/payments?clubCode=${encodeURIComponent(this.clubs.getCurrentClub().club)}`;
  }
}
