import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { specialRoles } from '@app/manage-club/data/club-roles';
import { SpecialRolesService } from '@app/manage-club/data/special-roles.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { OpenPlanService } from '@app/payments/invoices/data/open-plan.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { createAssumedLoginLink } from '@app/session/data/assumed-login';
import { Environment } from '@common/environment';
import { fullName } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { firstValueFrom } from 'rxjs';
import { leftAlone, leftWithoutChildren } from './member-page';

/** What administrators can do for a member, such as deleting them or making them an administrator. */
@Injectable({ providedIn: 'root' })
export class MemberAdminService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clipboard = inject(ClipboardService);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly membership = inject(AREA_SLOTS).find(({ member }) => member?.membership)?.member
    ?.membership;
  private readonly plans = inject(OpenPlanService);
  private readonly roles = inject(SpecialRolesService);
  private readonly toasts = inject(ToastService);

  /** Deletes a member after all necessary questions. Returns true if they were deleted. */
  async deleteMember(contact: Contact, labels: ContactLabel[]): Promise<boolean> {
    // On a new device, the member's family may not be loaded yet.
    const isWhole = await firstValueFrom(this.addressBook.full2022AddressBookReady);
    if (!isWhole) {
      await this.working(() => this.addressBook.waitForAllMembers());
    }
    if (leftAlone(contact, (id) => this.addressBook.getContactSync(id)).length) {
      await this.say('contactDetail.deleteMem.dependants', 'contactDetail.deleteMem.leftAlone');
      return false;
    }

    const membership = await this.membership?.(this.injector, contact, labels);
    const text = (key: string) =>
      this.language.text(`contactDetail.deleteMem.${key}`, { fullName: fullName(contact) });
    const sure = await this.alerts.confirm(
      'contactDetail.deleteMem.header',
      markup`${text('areYouSure')}<br><br>${text('forGood')}`,
      'Yes',
    );
    if (!sure) return false;

    const paid = membership?.hasMembership;
    if (paid && !(await this.ask('hasMembership', 'hasMembershipQuestion'))) return false;

    // If the unpaid invoices can't be loaded, the member isn't deleted.
    const due = await this.invoices.getPaymentsDueBeforeDeletion(contact.userAccountId);
    if (!due || (due.length && !(await this.ask('unpaid', 'unpaidQuestion')))) return false;
    if (!(await this.working(() => this.addressBook.markAsDeleted(contact.userAccountId)))) return false;

    await this.plans.offerToCancelInstalments(contact, due);
    for (const guardian of leftWithoutChildren(contact, (id) => this.addressBook.getContactSync(id))) {
      await this.offerDeleteGuardian(guardian, contact);
    }
    return true;
  }

  async makeAdmin(contact: Contact): Promise<boolean> {
    const isSure = await this.askRights(contact, 'makeAdmin');
    return isSure && !!(await this.roles.makeFullAdmin(contact.userAccountId));
  }

  async revokeAdmin(contact: Contact): Promise<boolean> {
    const isSure = await this.askRights(contact, 'revokeAdmin');
    return isSure && !!(await this.roles.endAdmin(contact.userAccountId));
  }

  /**
   * Creates a link to a page with a QR code. If an administrator scans it with a phone, that browser is signed in as
   * the member.
   */
  async loginLink(userAccountId: number): Promise<string | undefined> {
    const userHash = await this.addressBook.createSignInCredential(userAccountId, 'link');
    return userHash && `${Environment.webHost}/doQR/${userAccountId}/${userHash}`;
  }

  async copyLoginDetails({ userAccountId }: Contact): Promise<void> {
    const link = await this.loginLink(userAccountId);
    if (!link) return this.toasts.presentToast('contactDetail.assume.noToken');
    await this.clipboard.write({ string: link });
    await this.toasts.presentToastWithOptions('appMK login Copied');
  }

  /** Opens the app as this member in a second window. */
  async assume({ userAccountId }: Contact): Promise<void> {
    const userHash = await this.addressBook.createSignInCredential(userAccountId, 'assume');
    if (!userHash) return this.toasts.presentToast('contactDetail.assume.noToken');

    const lastClubCode = this.addressBook.currentClub.club;
    const plain = 'menubar=no,location=no,resizable=no,scrollbars=yes,status=yes';
    const open = (features: string) => {
      window.open(
        createAssumedLoginLink({ userAccountId, userHash, lastClubCode }),
        'BRIVEL_assume',
        features,
      );
    };
    const text = (key: string) => this.language.text(`contactDetail.assume.${key}`);
    const alert = await this.alerts.create({
      header: 'contactDetail.assume.header',
      message: markup`${text('view')} <strong>Brivel</strong> ${text('asOther')}`,
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'contactDetail.assume.mobile', handler: () => open(`${plain},width=375,height=640`) },
        { text: 'contactDetail.assume.desktop', handler: () => open(plain) },
      ],
    });
    await alert.present();
  }

  private async offerDeleteGuardian(guardian: Contact, child: Contact): Promise<void> {
    const names = { guardian: fullName(guardian), child: fullName(child) };
    const text = (key: string) => this.language.text(`contactDetail.deleteMem.${key}`, names);
    const sure = await this.alerts.confirm(text('guardian'), text('guardianQuestion'), 'Yes');
    if (!sure) return;

    // The guardian may have unpaid invoices for the family.
    const due = await this.invoices.getPaymentsDueBeforeDeletion(guardian.userAccountId);
    if (due && (!due.length || (await this.ask('unpaid', 'unpaidQuestion')))) {
      await this.deleteGuardian(guardian, due);
    }
  }

  private async deleteGuardian(guardian: Contact, due: Invoice[]): Promise<void> {
    const deleted = await this.working(() => this.addressBook.markAsDeleted(guardian.userAccountId));
    if (!deleted) return this.toasts.presentToast('contactDetail.deleteMem.problemDeleting');
    const text = this.language.text('contactDetail.deleteMem.guardianDone', { name: fullName(guardian) });
    await this.toasts.presentToast(text);
    await this.plans.offerToCancelInstalments(guardian, due);
  }

  private askRights(contact: Contact, texts: 'makeAdmin' | 'revokeAdmin'): Promise<boolean> {
    const text = (key: string) =>
      this.language.text(`contactDetail.${texts}.${key}`, { fullName: fullName(contact) });
    const more = this.aboutPost(contact, texts);
    const meaning = more ? markup`${text('meaning')}<br><br>${more}` : text('meaning');
    return this.alerts.confirm(text('header'), meaning, text('yes'), 'Cancel', { subHeader: text('who') });
  }

  /**
   * A sentence about what happens to the member's special role in the club, such as secretary, when they become an
   * administrator or stop being one.
   */
  private aboutPost({ address }: Contact, texts: 'makeAdmin' | 'revokeAdmin'): string {
    const { roleRef, title } = address.clubAccesses ?? {};
    const role = specialRoles.find(({ ref }) => ref === roleRef);
    const post = role && this.language.text(`clubTools.roles.refs.${role.ref}.title`);
    if (post) return this.language.text(`contactDetail.${texts}.endsPost`, { post });

    const keepsTitle = texts === 'revokeAdmin' && title;
    return keepsTitle ? this.language.text('contactDetail.revokeAdmin.keepsTitle', { title }) : '';
  }

  private working<T>(work: () => Promise<T>): Promise<T> {
    return this.loader.withLoader(work, undefined, { spinner: 'bubbles' });
  }

  private ask(header: string, question: string): Promise<boolean> {
    return this.alerts.confirm(
      `contactDetail.deleteMem.${header}`,
      `contactDetail.deleteMem.${question}`,
      'Yes',
    );
  }

  private async say(header: string, message: string): Promise<void> {
    void this.alerts.showMessage(header, message);
  }
}
