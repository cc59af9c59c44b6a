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
import { setsUpClub } from '@common/rights';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import { firstValueFrom } from 'rxjs';
import { accessesOf, type RoleChoice, specialRoles } from './club-roles';

/** Gives members posts in the club, with the rights that belong to them. */
@Injectable({ providedIn: 'root' })
export class SpecialRolesService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly book = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);

  /** Asks first where it makes or unmakes an administrator. Nothing when that was refused, or the person turned back. */
  async saveChanges(
    contact: Contact,
    choice: RoleChoice,
    isWebmaster: boolean,
  ): Promise<Contact | undefined> {
    // All limits of an administrator stand in that record: without it nobody may become one.
    if (!contact.address) {
      await this.toasts.presentToast('clubTools.roles.wrong');
      return undefined;
    }
    const role = specialRoles.find(({ ref }) => ref === choice.specialRole);
    const makesAdmin = role?.makesAdmin;
    const changes = makesAdmin !== undefined && makesAdmin !== !!contact.voucherAdministrator;
    const promotes = changes && makesAdmin;
    if (changes && !(await (promotes ? this.mayPromote(contact, choice) : this.revokeAdmin(contact)))) {
      return undefined;
    }
    const isLimited = !changes && setsUpClub(contact) && !!role?.access?.noClubAdmin;
    if (isLimited && !(await this.mayLimit(contact, role.ref))) return undefined;
    const saved = await this.finishSave(contact, choice, isWebmaster);
    if (!saved) {
      await this.toasts.presentToast('clubTools.roles.wrong');
      return undefined;
    }
    // Only now, whatever becomes of the connection: an officer without their limits would be a full administrator.
    return promotes ? this.makeAdmin(contact) : saved;
  }

  /** Takes the post and all that belongs to it. */
  async clear(shown: Contact): Promise<Contact | undefined> {
    const { userAccountId } = shown;
    const name = fullName(shown);
    const managed = await firstValueFrom(this.labels.getTeamsIManage(shown.addressLabels, true));
    const teams = [...new Set(managed.map((label) => label.name))].join(', ');
    const key = `clubTools.roles.${teams ? 'clearManager' : 'clearQuestion'}`;
    const question = this.language.text(key, { name, teams });
    const header = this.language.text('clubTools.roles.clear', { name });
    if (!(await this.alerts.confirm(header, question, 'clubTools.roles.clearNow'))) return undefined;
    const contact = await this.latest(userAccountId);
    if (!contact) return undefined;
    if (contact.voucherAdministrator && !(await this.change(userAccountId, 'remove'))) return undefined;
    const nothing = { title: '', socialMedia: false, manages: false };
    return this.finishSave(contact, nothing, false);
  }

  /**
   * With what another administrator gave or took meanwhile: else limits could go and leave somebody with all rights.
   * Fails when nobody can say.
   */
  async latest(userAccountId: number): Promise<Contact | undefined> {
    const contact = await this.loader.withLoader(() => this.book.readContact(userAccountId));
    if (contact && !isDeletedMember(contact)) return contact;
    await this.toasts.presentToast('clubTools.roles.gone');
    return undefined;
  }

  private mayPromote(contact: Contact, { specialRole }: RoleChoice): Promise<boolean> {
    const name = fullName(contact);
    const text = (key: string, values = {}) => this.language.text(`clubTools.roles.${key}`, values);
    const role = markup`<strong>${text(`refs.${specialRole}.title`)}</strong>`;
    const message = specialRole === 'brivelAdmin' ? markup`${text('makeAdminAll')}<br><br>${role}` : role;
    return this.ask('makeAdmin', text('makeAdminSub', { name }), message, 'makeAdmin');
  }

  /** After a refusal the member has what they had before. */
  private async makeAdmin(contact: Contact): Promise<Contact | undefined> {
    const { address, userAccountId } = contact;
    if (!(await this.change(userAccountId, 'add'))) {
      const { clubAccesses = { access: {} }, isWebmaster = false } = address;
      await this.write(contact, { clubAccesses, isWebmaster });
      return undefined;
    }
    const isAdmin = this.language.text('clubTools.roles.isAdmin', { name: fullName(contact) });
    void this.toasts.presentToast(isAdmin);
    return this.book.getContactSync(userAccountId);
  }

  private async revokeAdmin(contact: Contact): Promise<boolean> {
    const name = fullName(contact);
    const text = (key: string, values = {}) => this.language.text(`clubTools.roles.${key}`, values);
    const sure = await this.ask(
      'removeAdmin',
      text('removeAdminSub', { name }),
      text('removeAdminText'),
      'revoke',
    );
    if (!sure || !(await this.change(contact.userAccountId, 'remove'))) return false;
    void this.toasts.presentToast(text('notAdmin', { name }));
    return true;
  }

  /** A full administrator gets a post with fewer rights. */
  private mayLimit(contact: Contact, role: string): Promise<boolean> {
    const text = (key: string, values = {}) => this.language.text(`clubTools.roles.${key}`, values);
    const isOwn = contact.userAccountId === this.account.getCurrentUser().userAccountId;
    const values = { name: contact.firstName, role: text(`refs.${role}.title`) };
    return this.ask('limit', text(isOwn ? 'limitOwn' : 'limitSub', values), text('limitText'), 'limitYes');
  }

  private ask(header: string, subHeader: string, message: string | Markup, yes: string): Promise<boolean> {
    const text = 'clubTools.roles';
    return this.alerts.confirm(`${text}.${header}`, message, `${text}.${yes}`, 'Cancel', { subHeader });
  }

  /** A refusal was told already. */
  private async change(userAccountId: number, action: 'add' | 'remove'): Promise<boolean> {
    return !!(await this.loader.withLoader(() => this.book.clubAdmin(userAccountId, action)));
  }

  private finishSave(
    contact: Contact,
    choice: RoleChoice,
    isWebmaster: boolean,
  ): Promise<Contact | undefined> {
    return this.write(contact, { isWebmaster, clubAccesses: accessesOf(choice) });
  }

  private async write(
    { address: { addressId }, userAccountId, addressBookId }: Contact,
    address: Pick<ContactAddress, 'clubAccesses' | 'isWebmaster'>,
  ): Promise<Contact | undefined> {
    const update = {
      addressId,
      addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address },
    };
    const contacts = await this.loader.withLoader(() => this.book.updateProfileFields(update));
    return (contacts || []).find((one) => one.userAccountId === userAccountId);
  }
}
