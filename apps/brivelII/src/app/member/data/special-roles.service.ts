import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup, type Markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isPayableInApp } from '@common/invoices';
import { fullName, isDeletedMember } from '@common/members';
import { canManagePayments, canSetUpClub } from '@common/rights';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import { firstValueFrom } from 'rxjs';
import { choiceWithoutRole, clubAccessesFor, type RoleChoice, specialRoles } from './club-roles';

type RoleFields = Pick<ContactAddress, 'clubAccesses' | 'isWebmaster'>;

/** Gives members special roles in the club, with the rights that belong to them. */
@Service()
export class SpecialRolesService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);

  /**
   * Saves a member's role. Asks first if this makes them an administrator or ends that. Returns undefined if the person
   * cancels or the server refuses.
   */
  async saveChanges(
    contact: Contact,
    choice: RoleChoice,
    isWebmaster: boolean,
  ): Promise<Contact | undefined> {
    const role = specialRoles.find(({ ref }) => ref === choice.specialRole);
    const isAdmin = !!contact.voucherAdministrator;
    const losesAdminRights = isAdmin && role?.makesAdmin === false;
    if (losesAdminRights) {
      const isConfirmed = await this.confirmRemoval(contact);
      const newFields = { isWebmaster, clubAccesses: clubAccessesFor(choice) };
      return isConfirmed ? this.removeAdminRights(contact, newFields) : undefined;
    }

    const becomesAdmin = !isAdmin && role?.makesAdmin === true;
    if (becomesAdmin) {
      const isConfirmed = await this.confirmPromotion(contact, choice);
      if (!isConfirmed) return undefined;
    }
    const getsFewerRights = !becomesAdmin && canSetUpClub(contact) && !!role?.access?.noClubAdmin;
    if (getsFewerRights) {
      const isConfirmed = await this.confirmFewerRights(contact, role.ref);
      if (!isConfirmed) return undefined;
    }

    const savedContact = await this.saveRoleOrExplain(contact, choice, isWebmaster);
    if (!savedContact) return undefined;
    // Make the member an administrator only after the role is saved. Without the limits of the role, they would have
    // all rights.
    return becomesAdmin ? this.grantAdminRights(contact) : savedContact;
  }

  private confirmRemoval(contact: Contact): Promise<boolean> {
    const question = this.language.text('clubTools.roles.removeAdminSub', { name: fullName(contact) });
    const explanation = this.language.text('clubTools.roles.removeAdminText');
    return this.confirmRoleChange('removeAdmin', question, explanation, 'revoke');
  }

  /** Asks whether to give a full administrator a role with fewer rights. */
  private confirmFewerRights(contact: Contact, role: string): Promise<boolean> {
    const translate = (key: string, values = {}) => this.language.text(`clubTools.roles.${key}`, values);
    const isCurrentUser = contact.userAccountId === this.account.getCurrentUser().userAccountId;
    const names = { name: contact.firstName, role: translate(`refs.${role}.title`) };
    const question = translate(isCurrentUser ? 'limitOwn' : 'limitSub', names);
    return this.confirmRoleChange('limit', question, translate('limitText'), 'limitYes');
  }

  /**
   * Makes a member a full administrator, without the limits of an earlier role. The caller has to ask for confirmation
   * first.
   */
  async makeFullAdmin(userAccountId: number): Promise<Contact | undefined> {
    const contact = await this.loadLatestContact(userAccountId);
    if (!contact) return undefined;

    const { clubAccesses = {}, isWebmaster = false } = contact.address;
    const choice: RoleChoice = { ...choiceWithoutRole(clubAccesses), specialRole: 'brivelAdmin' };
    const savedContact = await this.saveRoleOrExplain(contact, choice, isWebmaster);
    return savedContact ? this.grantAdminRights(contact) : undefined;
  }

  /**
   * Ends a member's administrator rights together with their role, because a treasurer would otherwise keep access to
   * the club's money. The caller has to ask for confirmation first.
   */
  async endAdminRole(userAccountId: number): Promise<Contact | undefined> {
    const contact = await this.loadLatestContact(userAccountId);
    if (!contact) return undefined;

    const { clubAccesses = {}, isWebmaster = false } = contact.address;
    const remainingAccesses = clubAccessesFor(choiceWithoutRole(clubAccesses));
    return this.removeAdminRights(contact, { isWebmaster, clubAccesses: remainingAccesses });
  }

  /** Removes a member's role with all rights, after a confirmation. */
  async removeRole(member: Contact): Promise<Contact | undefined> {
    const isConfirmed = await this.confirmRoleRemoval(member);
    if (!isConfirmed) return undefined;

    const contact = await this.loadLatestContact(member.userAccountId);
    if (!contact) return undefined;

    const noRole = { title: '', socialMedia: false, manages: false };
    const isWebmaster = false;
    if (!contact.voucherAdministrator) return this.saveRoleChoice(contact, noRole, isWebmaster);
    return this.removeAdminRights(contact, { isWebmaster, clubAccesses: clubAccessesFor(noRole) });
  }

  /** Asks for a confirmation. If the member manages teams, the question names them. */
  private async confirmRoleRemoval(member: Contact): Promise<boolean> {
    const managedTeams = await firstValueFrom(this.labels.getLabelsIManage(member.addressLabels));
    const teams = [...new Set(managedTeams.map((team) => team.name))].join(', ');
    const name = fullName(member);
    const key = `clubTools.roles.${teams ? 'clearManager' : 'clearQuestion'}`;
    const question = [this.language.text(key, { name, teams }), this.paymentLoginNote(member)];
    const header = this.language.text('clubTools.roles.clear', { name });
    return this.alerts.confirm(header, question.join('\n\n').trim(), 'clubTools.roles.clearNow');
  }

  /**
   * Removing a role doesn't lock anybody out of the accounts that receive the club's money. Returns a sentence about
   * this if the member may know their password, or an empty text.
   */
  paymentLoginNote(member: Contact): string {
    const club = this.account.clubService.getCurrentClub();
    const mayKnowPassword = canManagePayments(member) && isPayableInApp({}, club);
    return mayKnowPassword
      ? this.language.text('clubTools.roles.paymentLogin', { name: member.firstName })
      : '';
  }

  /**
   * Loads the member again, because another administrator may have changed their rights. With old data, limits could
   * get lost, and the member would have all rights. Fails if the server can't be reached.
   */
  async loadLatestContact(userAccountId: number): Promise<Contact | undefined> {
    const contact = await this.loader.withLoader(() => this.addressBook.requestContact(userAccountId));
    const isInClub = contact && !isDeletedMember(contact);
    if (isInClub) return contact;

    await this.toasts.presentToast('clubTools.roles.gone');
    return undefined;
  }

  /** Asks whether to make a member an administrator with this role. */
  private confirmPromotion(contact: Contact, { specialRole }: RoleChoice): Promise<boolean> {
    const translate = (key: string, values = {}) => this.language.text(`clubTools.roles.${key}`, values);
    const question = translate('makeAdminSub', { name: fullName(contact) });
    const roleTitle = markup`<strong>${translate(`refs.${specialRole}.title`)}</strong>`;
    const isFullAdministrator = specialRole === 'brivelAdmin';
    const message = isFullAdministrator
      ? markup`${translate('makeAdminAll')}<br><br>${roleTitle}`
      : roleTitle;
    return this.confirmRoleChange('makeAdmin', question, message, 'makeAdmin');
  }

  /** Makes a member an administrator. If the server refuses, restores their previous role. */
  private async grantAdminRights(contact: Contact): Promise<Contact | undefined> {
    const { userAccountId } = contact;
    const isGranted = await this.changeAdminRight(userAccountId, 'add');
    if (!isGranted) {
      await this.restoreRole(contact);
      return undefined;
    }
    const message = this.language.text('clubTools.roles.isAdmin', { name: fullName(contact) });
    void this.toasts.presentToast(message);
    return this.addressBook.getContactSync(userAccountId);
  }

  /** Saves the role that a member had before a change. */
  private async restoreRole(contact: Contact): Promise<void> {
    const { clubAccesses = { access: {} }, isWebmaster = false } = contact.address;
    await this.saveRoleFields(contact, { clubAccesses, isWebmaster });
  }

  /** Ends a member's administrator rights, and saves the role that they still have. */
  private async removeAdminRights(contact: Contact, newFields: RoleFields): Promise<Contact | undefined> {
    const { userAccountId } = contact;
    const isCurrentUser = userAccountId === this.account.getCurrentUser().userAccountId;
    const removal = isCurrentUser
      ? this.giveUpOwnRights(contact, newFields)
      : this.removeRightsOfOther(contact, newFields);
    const isRemoved = await removal;
    if (!isRemoved) return undefined;

    const message = this.language.text('clubTools.roles.notAdmin', { name: fullName(contact) });
    void this.toasts.presentToast(message);
    return this.addressBook.getContactSync(userAccountId);
  }

  /** Saves the role first, because people without administrator rights can't change any roles. */
  private async giveUpOwnRights(contact: Contact, newFields: RoleFields): Promise<boolean> {
    const savedContact = await this.saveRoleFields(contact, newFields).catch(() => undefined);
    if (!savedContact) {
      await this.toasts.presentToastWithOptions(this.language.text('clubTools.roles.wrong'));
      return false;
    }
    const isRemoved = await this.changeAdminRight(contact.userAccountId, 'remove');
    if (!isRemoved) {
      await this.restoreRole(contact);
    }
    return isRemoved;
  }

  private async removeRightsOfOther(contact: Contact, newFields: RoleFields): Promise<boolean> {
    const isRemoved = await this.changeAdminRight(contact.userAccountId, 'remove');
    if (!isRemoved) return false;

    const savedContact = await this.saveRoleFields(contact, newFields).catch(() => undefined);
    if (!savedContact) {
      const message = this.language.text('clubTools.roles.keepsPost', { name: fullName(contact) });
      await this.toasts.presentToastWithOptions(message);
    }
    return !!savedContact;
  }

  private confirmRoleChange(
    headerKey: string,
    question: string,
    message: string | Markup,
    confirmKey: string,
  ): Promise<boolean> {
    const header = `clubTools.roles.${headerKey}`;
    const confirmButton = `clubTools.roles.${confirmKey}`;
    return this.alerts.confirm(header, message, confirmButton, 'Cancel', { subHeader: question });
  }

  /** Returns false if the server refuses. The person has seen an error then. */
  private async changeAdminRight(userAccountId: number, action: 'add' | 'remove'): Promise<boolean> {
    const result = await this.loader.withLoader(() => this.addressBook.clubAdmin(userAccountId, action));
    return !!result;
  }

  /** Saves a member's role, or shows a toast and returns undefined if the server refuses. */
  private async saveRoleOrExplain(
    contact: Contact,
    choice: RoleChoice,
    isWebmaster: boolean,
  ): Promise<Contact | undefined> {
    const savedContact = await this.saveRoleChoice(contact, choice, isWebmaster);
    if (!savedContact) {
      await this.toasts.presentToast('clubTools.roles.wrong');
    }
    return savedContact;
  }

  private saveRoleChoice(
    contact: Contact,
    choice: RoleChoice,
    isWebmaster: boolean,
  ): Promise<Contact | undefined> {
    return this.saveRoleFields(contact, { isWebmaster, clubAccesses: clubAccessesFor(choice) });
  }

  private async saveRoleFields(contact: Contact, roleFields: RoleFields): Promise<Contact | undefined> {
    const { userAccountId, addressBookId, address } = contact;
    const update = {
      addressId: address.addressId,
      addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: roleFields },
    };
    const contacts = await this.loader.withLoader(() => this.addressBook.updateProfileFields(update));
    return (contacts || []).find((savedContact) => savedContact.userAccountId === userAccountId);
  }
}
