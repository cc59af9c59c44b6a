import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup, type Markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { fullName, isDeletedMember } from '@common/members';
import { canSetUpClub } from '@common/rights';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import { firstValueFrom } from 'rxjs';
import { choiceWithoutRole, clubAccessesFor, type RoleChoice, specialRoles } from './club-roles';

type RoleFields = Pick<ContactAddress, 'clubAccesses' | 'isWebmaster'>;

/** Gives members special roles in the club, with the rights that belong to them. */
@Injectable({ providedIn: 'root' })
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
    const makesAdmin = role?.makesAdmin;
    const changes = makesAdmin !== undefined && makesAdmin !== !!contact.voucherAdministrator;
    const promotes = changes && makesAdmin;
    if (
      changes &&
      !(await (promotes ? this.confirmPromotion(contact, choice) : this.confirmRemoval(contact)))
    ) {
      return undefined;
    }
    if (changes && !promotes)
      return this.removeAdminRights(contact, { isWebmaster, clubAccesses: clubAccessesFor(choice) });

    const isLimited = !changes && canSetUpClub(contact) && !!role?.access?.noClubAdmin;
    if (isLimited && !(await this.confirmFewerRights(contact, role.ref))) return undefined;

    const saved = await this.saveRoleChoice(contact, choice, isWebmaster);
    if (!saved) {
      await this.toasts.presentToast('clubTools.roles.wrong');
      return undefined;
    }
    // Make the member an administrator only after the role is saved. Without the limits of the role, they would have
    // all rights.
    return promotes ? this.grantAdminRights(contact) : saved;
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
    const saved = await this.saveRoleChoice(contact, choice, isWebmaster);
    if (saved) return this.grantAdminRights(contact);

    await this.toasts.presentToast('clubTools.roles.wrong');
    return undefined;
  }

  /**
   * Ends a member's administrator rights together with their role, because a treasurer would otherwise keep access to
   * the club's money. The caller has to ask for confirmation first.
   */
  async endAdminRole(userAccountId: number): Promise<Contact | undefined> {
    const contact = await this.loadLatestContact(userAccountId);
    if (!contact) return undefined;
    const { clubAccesses = {}, isWebmaster = false } = contact.address;
    return this.removeAdminRights(contact, {
      isWebmaster,
      clubAccesses: clubAccessesFor(choiceWithoutRole(clubAccesses)),
    });
  }

  /** Removes a member's role with all rights, after a confirmation. */
  async removeRole(shown: Contact): Promise<Contact | undefined> {
    const { userAccountId } = shown;
    const name = fullName(shown);
    const managed = await firstValueFrom(this.labels.getTeamsIManage(shown.addressLabels, true));
    const teams = [...new Set(managed.map((label) => label.name))].join(', ');
    const key = `clubTools.roles.${teams ? 'clearManager' : 'clearQuestion'}`;
    const question = this.language.text(key, { name, teams });
    const header = this.language.text('clubTools.roles.clear', { name });
    if (!(await this.alerts.confirm(header, question, 'clubTools.roles.clearNow'))) return undefined;

    const contact = await this.loadLatestContact(userAccountId);
    if (!contact) return undefined;

    const nothing = { title: '', socialMedia: false, manages: false };
    if (!contact.voucherAdministrator) return this.saveRoleChoice(contact, nothing, false);
    return this.removeAdminRights(contact, { isWebmaster: false, clubAccesses: clubAccessesFor(nothing) });
  }

  /**
   * Loads the member again, because another administrator may have changed their rights. With old data, limits could
   * get lost, and the member would have all rights. Fails if the server can't be reached.
   */
  async loadLatestContact(userAccountId: number): Promise<Contact | undefined> {
    const contact = await this.loader.withLoader(() => this.addressBook.requestContact(userAccountId));
    if (contact && !isDeletedMember(contact)) return contact;
    await this.toasts.presentToast('clubTools.roles.gone');
    return undefined;
  }

  private confirmPromotion(contact: Contact, { specialRole }: RoleChoice): Promise<boolean> {
    const name = fullName(contact);
    const text = (key: string, values = {}) => this.language.text(`clubTools.roles.${key}`, values);
    const role = markup`<strong>${text(`refs.${specialRole}.title`)}</strong>`;
    const message = specialRole === 'brivelAdmin' ? markup`${text('makeAdminAll')}<br><br>${role}` : role;
    return this.confirmRoleChange('makeAdmin', text('makeAdminSub', { name }), message, 'makeAdmin');
  }

  /** Makes a member an administrator. If the server refuses, restores their previous role. */
  private async grantAdminRights(contact: Contact): Promise<Contact | undefined> {
    const { address, userAccountId } = contact;
    if (!(await this.changeAdminRight(userAccountId, 'add'))) {
      const { clubAccesses = { access: {} }, isWebmaster = false } = address;
      await this.saveRoleFields(contact, { clubAccesses, isWebmaster });
      return undefined;
    }
    const isAdmin = this.language.text('clubTools.roles.isAdmin', { name: fullName(contact) });
    void this.toasts.presentToast(isAdmin);
    return this.addressBook.getContactSync(userAccountId);
  }

  private confirmRemoval(contact: Contact): Promise<boolean> {
    const subHeader = this.language.text('clubTools.roles.removeAdminSub', { name: fullName(contact) });
    return this.confirmRoleChange(
      'removeAdmin',
      subHeader,
      this.language.text('clubTools.roles.removeAdminText'),
      'revoke',
    );
  }

  /** Ends a member's administrator rights, and saves the role that they still have. */
  private async removeAdminRights(contact: Contact, record: RoleFields): Promise<Contact | undefined> {
    const { address, userAccountId } = contact;
    const name = fullName(contact);
    // People who give up their own rights can't change any roles afterwards. So save their role first.
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    if (!isOwn && !(await this.changeAdminRight(userAccountId, 'remove'))) return undefined;

    const saved = await this.saveRoleFields(contact, record).catch(() => undefined);
    if (!saved) {
      const text = this.language.text(`clubTools.roles.${isOwn ? 'wrong' : 'keepsPost'}`, { name });
      await this.toasts.presentToastWithOptions(text);
      return undefined;
    }
    if (isOwn && !(await this.changeAdminRight(userAccountId, 'remove'))) {
      const { clubAccesses = { access: {} }, isWebmaster = false } = address;
      await this.saveRoleFields(contact, { clubAccesses, isWebmaster });
      return undefined;
    }

    void this.toasts.presentToast(this.language.text('clubTools.roles.notAdmin', { name }));
    return this.addressBook.getContactSync(userAccountId);
  }

  /** Asks whether to give a full administrator a role with fewer rights. */
  private confirmFewerRights(contact: Contact, role: string): Promise<boolean> {
    const text = (key: string, values = {}) => this.language.text(`clubTools.roles.${key}`, values);
    const isOwn = contact.userAccountId === this.account.getCurrentUser().userAccountId;
    const values = { name: contact.firstName, role: text(`refs.${role}.title`) };
    return this.confirmRoleChange(
      'limit',
      text(isOwn ? 'limitOwn' : 'limitSub', values),
      text('limitText'),
      'limitYes',
    );
  }

  private confirmRoleChange(
    header: string,
    subHeader: string,
    message: string | Markup,
    yes: string,
  ): Promise<boolean> {
    const text = 'clubTools.roles';
    return this.alerts.confirm(`${text}.${header}`, message, `${text}.${yes}`, 'Cancel', { subHeader });
  }

  /** Returns false if the server refuses. The person has seen an error then. */
  private async changeAdminRight(userAccountId: number, action: 'add' | 'remove'): Promise<boolean> {
    return !!(await this.loader.withLoader(() => this.addressBook.clubAdmin(userAccountId, action)));
  }

  private saveRoleChoice(
    contact: Contact,
    choice: RoleChoice,
    isWebmaster: boolean,
  ): Promise<Contact | undefined> {
    return this.saveRoleFields(contact, { isWebmaster, clubAccesses: clubAccessesFor(choice) });
  }

  private async saveRoleFields(
    { address: { addressId }, userAccountId, addressBookId }: Contact,
    address: RoleFields,
  ): Promise<Contact | undefined> {
    const update = {
      addressId,
      addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address },
    };
    const contacts = await this.loader.withLoader(() => this.addressBook.updateProfileFields(update));
    return (contacts || []).find((one) => one.userAccountId === userAccountId);
  }
}
