/*
 * Carries out what an administrator can do with a single member: edit family links, delete them,
 * change their administrator role or sign in as them. Deletion is the longest path. It is a chain
 * of checks and questions, and a refusal or missing data ends it before anything is deleted.
 * Cancelling instalments and offering to delete guardians only follow once the member is gone. The
 * checks for relatives and duplicates read contacts that are already loaded, so the chain starts
 * by waiting for the whole address book.
 */
import { inject, Injector, Service } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { OpenPlanService } from '@app/payments/invoices/data/open-plan.service';
import { PayerInvoicesService } from '@app/payments/invoices/data/payer-invoices.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { createAssumedLoginLink } from '@app/session/data/assumed-login';
import { RightsService } from '@app/session/data/rights.service';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { fullName, isDeletedMember, isWaiting, normalisedBirthday } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { firstValueFrom } from 'rxjs';
import { specialRoles } from './club-roles';
import { childrenWithoutOtherGuardian, guardiansWithoutOtherChildren } from './member-page';
import { SpecialRolesService } from './special-roles.service';
import { WaitingDecisionService } from './waiting-decision.service';

/** What administrators can do for a member, such as deleting them or making them an administrator. */
@Service()
export class MemberAdminService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly clipboard = inject(ClipboardService);
  private readonly decisions = inject(WaitingDecisionService);
  /**
   * Handed to the membership lookup, which runs after several awaits, where inject() can no longer
   * be used.
   */
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  /** Finds out whether a member has paid for a membership. The area for payments provides this. */
  private readonly findMembership = inject(AREA_SLOTS).find(({ member }) => member?.membership)?.member
    ?.membership;
  private readonly plans = inject(OpenPlanService);
  private readonly rights = inject(RightsService);
  private readonly roles = inject(SpecialRolesService);
  private readonly toasts = inject(ToastService);

  /** Shows a member’s guardians and dependants, so that the administrator can change or remove these links. */
  async openFamilyLinks({ userAccountId }: Contact, contactLabels: ContactLabel[]): Promise<void> {
    await this.waitForAllMembers();
    // The dialog's code is only loaded when somebody opens it.
    const { familyLinks } = await import('@app/members-center/members-center.screens');
    // Takes one snapshot of the address book. The list that is passed to the dialog doesn't follow
    // later changes by itself.
    const members = (await firstValueFrom(this.addressBook.viewAddressBook)) ?? [];
    const { currentClub } = this.addressBook;
    await this.modals.open(
      familyLinks,
      { userAccountId, currentClub, members, contactLabels },
      { cssClass: 'modal-fullscreen-center', hasPageStack: true },
    );
  }

  /** Deletes a member after all necessary questions. Returns true if they were deleted. */
  async deleteMember(contact: Contact, labels: ContactLabel[]): Promise<boolean> {
    // Relatives and a second profile are searched among the loaded contacts, so people who are
    // still missing would be overlooked.
    await this.waitForAllMembers();
    const findContact = (id: number) => this.addressBook.getContactSync(id);
    const abandonedChildren = childrenWithoutOtherGuardian(contact, findContact);
    // This can't be overridden by a question. If a member is the only guardian of two children,
    // the message names both, and the deletion ends here.
    if (abandonedChildren.length) {
      // Joins the names as the language requires, for example "Sami Haddad and Laila Haddad" in
      // English.
      const children = new Intl.ListFormat(this.language.locale()).format(abandonedChildren.map(fullName));
      const explanation = this.language.text('contactDetail.deleteMem.leftAlone', { children });
      void this.alerts.showMessage('contactDetail.deleteMem.dependants', explanation);
      return false;
    }

    const otherProfile = this.findOtherProfile(contact);
    // Without a second profile, the answer is undefined, and both conditions below let the
    // deletion go on. The same happens with the answer "twoPeople".
    const answer = otherProfile && (await this.askWhetherSamePerson(contact, otherProfile));
    if (answer === 'cancelled') return false;
    if (otherProfile && answer === 'samePerson') {
      // Merging takes the place of deleting, so the questions about membership and invoices are
      // skipped. The result then says whether the merge succeeded.
      return !!(await this.decisions.mergeDuplicateChild(contact, otherProfile));
    }

    // If no area provides this lookup, the result is undefined, and the question about a
    // membership is left out.
    const membership = await this.findMembership?.(this.injector, contact, labels);
    const isSure = await this.confirmDeletingForGood(contact);
    if (!isSure) return false;

    if (membership?.hasMembership) {
      const deletesAnyway = await this.confirmDeletion('hasMembership', 'hasMembershipQuestion');
      if (!deletesAnyway) return false;
    }

    const unpaidInvoices = await this.confirmUnpaidInvoices(contact);
    // An empty array is truthy, so a member without unpaid invoices passes. Only undefined stops
    // the deletion.
    if (!unpaidInvoices) return false;

    const isDeleted = await this.withSpinner(() => this.addressBook.markAsDeleted(contact.userAccountId));
    if (!isDeleted) return false;

    // This has to wait until the deletion has succeeded. Otherwise, instalments could be cancelled
    // for somebody who stays in the club.
    await this.plans.offerToCancelInstalments(contact, unpaidInvoices);
    // Guardians are asked about one after another, so a child with two parents can lead to two
    // rounds of questions. Whatever happens to the guardians, the result stays true, because it
    // only concerns the member.
    for (const guardian of guardiansWithoutOtherChildren(contact, findContact)) {
      await this.offerToDeleteGuardian(guardian, contact);
    }
    return true;
  }

  /**
   * Finds a second profile of the same person. Somebody who can't read their old mailbox any more is invited again, with
   * a new address. This profile only counts once they have joined with it. Otherwise, the address may be mistyped, and a
   * stranger would read the member's answers.
   */
  private findOtherProfile(contact: Contact): Contact | undefined {
    // Without this right, the search is skipped, and the deletion goes on as if there were no
    // second profile.
    if (!this.rights.rights().canEditAllDetails) return undefined;

    // Both names go through the same normalisation before they are compared, so they must be equal
    // in that form and not letter by letter.
    const name = normaliseForSearch(fullName(contact));
    const birthday = normalisedBirthday(contact.dob);
    // Only the first match is returned, even if there are several profiles with this name.
    return this.addressBook.getViewAddressBook().find((member) => {
      const isOther = member.userAccountId !== contact.userAccountId;
      const hasJoined = !isDeletedMember(member) && !isWaiting(member) && !member.address.contactAccount;
      const otherBirthday = normalisedBirthday(member.dob);
      // A missing birthday doesn't rule out a match. If only one profile has a birthday, the name
      // decides, but two different birthdays mean two people.
      const mayHaveSameBirthday = !birthday || !otherBirthday || birthday === otherBirthday;
      return isOther && hasJoined && mayHaveSameBirthday && normaliseForSearch(fullName(member)) === name;
    });
  }

  private async askWhetherSamePerson(
    contact: Contact,
    otherProfile: Contact,
  ): Promise<'samePerson' | 'twoPeople' | 'cancelled'> {
    const address = otherProfile.email || otherProfile.mobiles[0]?.number;
    // The space and the brackets belong to the value, so that the sentence has no gap or empty
    // brackets if there is neither an email address nor a mobile number.
    const values = { name: fullName(contact), address: address ? ` (${address})` : '' };
    const text = (key: string) => this.language.text(`contactDetail.deleteMem.twice.${key}`, values);
    const answer = await this.alerts.ask(text('header'), text('question'), {
      samePerson: text('samePerson'),
      twoPeople: text('twoPeople'),
    });
    // Closing the question without a choice counts as cancelling, so that nobody is deleted or
    // merged by accident.
    return answer ?? 'cancelled';
  }

  /** On a new device, the member's family may not be loaded yet. */
  private async waitForAllMembers(): Promise<void> {
    const areAllMembersLoaded = await firstValueFrom(this.addressBook.full2022AddressBookReady);
    // The spinner only appears if something is still missing. Usually, the flag is already set on
    // a device that has loaded the club.
    if (!areAllMembersLoaded) {
      await this.withSpinner(() => this.addressBook.waitForAllMembers());
    }
  }

  private confirmDeletingForGood(contact: Contact): Promise<boolean> {
    const text = (key: string) =>
      this.language.text(`contactDetail.deleteMem.${key}`, { fullName: fullName(contact) });
    const question = markup`${text('areYouSure')}<br><br>${text('forGood')}`;
    return this.alerts.confirm('contactDetail.deleteMem.header', question, 'Yes');
  }

  /**
   * Loads a member's unpaid invoices, and asks whether to delete the member in spite of them. Returns undefined if the
   * member must stay, because the person refuses or the invoices couldn't be loaded.
   */
  private async confirmUnpaidInvoices({ userAccountId }: Contact): Promise<Invoice[] | undefined> {
    const unpaidInvoices = await this.payerInvoices.getPaymentsDueBeforeDeletion(userAccountId);
    if (!unpaidInvoices) return undefined;
    // Returns the empty list itself, because callers take undefined as a refusal.
    if (!unpaidInvoices.length) return unpaidInvoices;

    const deletesAnyway = await this.confirmDeletion('unpaid', 'unpaidQuestion');
    return deletesAnyway ? unpaidInvoices : undefined;
  }

  async makeAdmin(contact: Contact): Promise<boolean> {
    const isSure = await this.confirmAdminChange(contact, 'makeAdmin');
    if (!isSure) return false;

    const newAdmin = await this.roles.makeFullAdmin(contact.userAccountId);
    // False can mean that the person cancelled or that the change failed. Callers can't tell these
    // cases apart.
    return !!newAdmin;
  }

  async revokeAdmin(contact: Contact): Promise<boolean> {
    const isSure = await this.confirmAdminChange(contact, 'revokeAdmin');
    if (!isSure) return false;

    const formerAdmin = await this.roles.endAdminRole(contact.userAccountId);
    // As with a new administrator, a cancelled question and a failed change both give false.
    return !!formerAdmin;
  }

  /**
   * Creates a link to a page with a QR code. If an administrator scans it with a phone, that browser is signed in as
   * the member.
   */
  async createLoginLink(userAccountId: number): Promise<string | undefined> {
    const userHash = await this.addressBook.createSignInCredential(userAccountId, 'link');
    // Passes the failure on as undefined, so that the caller can decide how to report it.
    if (!userHash) return undefined;
    return `${Environment.webHost}/doQR/${userAccountId}/${userHash}`;
  }

  async copyLoginDetails({ userAccountId }: Contact): Promise<void> {
    const link = await this.createLoginLink(userAccountId);
    if (!link) return this.toasts.presentToast('contactDetail.assume.noToken');
    await this.clipboard.write({ string: link });
    // Comes after the awaited write, so the success message doesn't appear if copying fails with
    // an error.
    await this.toasts.presentToastWithOptions('appMK login Copied');
  }

  /** Opens the app as this member in a second window. */
  async openAppAsMember({ userAccountId }: Contact): Promise<void> {
    // The credential is fetched before the dialog opens, so the buttons need not wait for the
    // server. Browsers tend to block a window that doesn't open directly after a click.
    const userHash = await this.addressBook.createSignInCredential(userAccountId, 'assume');
    if (!userHash) return this.toasts.presentToast('contactDetail.assume.noToken');

    const lastClubCode = this.addressBook.currentClub.club;
    // Builds the link only when a button is pressed. Both buttons use the same credential and
    // club, and differ only in the features of the window.
    const openWindow = (windowFeatures: string) => {
      const link = createAssumedLoginLink({ userAccountId, userHash, lastClubCode });
      void this.browser.openPopup(link, 'BRIVEL_assume', windowFeatures);
    };
    const computerWindow = 'menubar=no,location=no,resizable=no,scrollbars=yes,status=yes';
    // Adds a size to the settings above, so the window is 375 wide and 640 high, like a phone held
    // upright.
    const phoneWindow = `${computerWindow},width=375,height=640`;
    const text = (key: string) => this.language.text(`contactDetail.assume.${key}`);
    const alert = await this.alerts.create({
      header: 'contactDetail.assume.header',
      message: markup`${text('view')} <strong>Brivel</strong> ${text('asOther')}`,
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'contactDetail.assume.mobile', handler: () => openWindow(phoneWindow) },
        { text: 'contactDetail.assume.desktop', handler: () => openWindow(computerWindow) },
      ],
    });
    // This only waits until the dialog is visible. The method ends before the person has chosen a
    // window.
    await alert.present();
  }

  /** Asks whether to delete a guardian, too, after their child was deleted. */
  private async offerToDeleteGuardian(guardian: Contact, child: Contact): Promise<void> {
    const names = { guardian: fullName(guardian), child: fullName(child) };
    const text = (key: string) => this.language.text(`contactDetail.deleteMem.${key}`, names);
    const isSure = await this.alerts.confirm(text('guardian'), text('guardianQuestion'), 'Yes');
    // The child has already been deleted at this point, so a refusal only keeps the guardian.
    if (!isSure) return;

    // The guardian may have unpaid invoices for the family.
    const unpaidInvoices = await this.confirmUnpaidInvoices(guardian);
    if (unpaidInvoices) {
      await this.deleteGuardian(guardian, unpaidInvoices);
    }
  }

  private async deleteGuardian(guardian: Contact, unpaidInvoices: Invoice[]): Promise<void> {
    const isDeleted = await this.withSpinner(() => this.addressBook.markAsDeleted(guardian.userAccountId));
    // The failure is reported here, because the caller ignores what happens to guardians and still
    // returns true for the child.
    if (!isDeleted) return this.toasts.presentToast('contactDetail.deleteMem.problemDeleting');

    const message = this.language.text('contactDetail.deleteMem.guardianDone', { name: fullName(guardian) });
    await this.toasts.presentToast(message);
    await this.plans.offerToCancelInstalments(guardian, unpaidInvoices);
  }

  /** Asks whether to make a member an administrator, or to take this right away from them. */
  private confirmAdminChange(contact: Contact, change: 'makeAdmin' | 'revokeAdmin'): Promise<boolean> {
    const text = (key: string) =>
      this.language.text(`contactDetail.${change}.${key}`, { fullName: fullName(contact) });
    const paymentNote = change === 'revokeAdmin' ? this.roles.paymentLoginNote(contact) : '';
    // Empty notes are removed before joining, so a single note has no stray space around it. If
    // both are empty, the message consists of the general explanation alone.
    const notes = [this.roleChangeNote(contact, change), paymentNote].filter(Boolean).join(' ');
    const message = notes ? markup`${text('meaning')}<br><br>${notes}` : text('meaning');
    return this.alerts.confirm(text('header'), message, text('yes'), 'Cancel', { subHeader: text('who') });
  }

  /**
   * A sentence about what happens to the member's special role in the club, such as secretary, when they become an
   * administrator or stop being one.
   */
  private roleChangeNote({ address }: Contact, change: 'makeAdmin' | 'revokeAdmin'): string {
    // Members without any club access have neither a role nor a title.
    const { roleRef, title } = address.clubAccesses ?? {};
    const specialRole = specialRoles.find(({ ref }) => ref === roleRef);
    // The special role takes precedence over a title. If a member with both stops being an
    // administrator, only the sentence about the role is shown.
    if (specialRole) {
      const roleName = this.language.text(`clubTools.roles.refs.${specialRole.ref}.title`);
      return this.language.text(`contactDetail.${change}.endsPost`, { post: roleName });
    }
    // A title alone matters only when the administrator role is taken away. For a new
    // administrator, it leads to no note.
    if (change === 'revokeAdmin' && title) {
      return this.language.text('contactDetail.revokeAdmin.keepsTitle', { title });
    }
    return '';
  }

  /**
   * Passes on the result of the work, so callers can check it as if they had called the work
   * directly.
   */
  private withSpinner<T>(work: () => Promise<T>): Promise<T> {
    return this.loader.withLoader(work, undefined, { spinner: 'bubbles' });
  }

  /**
   * Expects the last part of each translation key. For example, "unpaid" becomes
   * "contactDetail.deleteMem.unpaid", so a search for the full key doesn't lead to the callers.
   */
  private confirmDeletion(header: string, question: string): Promise<boolean> {
    return this.alerts.confirm(
      `contactDetail.deleteMem.${header}`,
      `contactDetail.deleteMem.${question}`,
      'Yes',
    );
  }
}
