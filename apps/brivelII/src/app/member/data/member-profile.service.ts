import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { BrivelSettingsService } from '@app/contacts/data/brivel-settings.service';
import { ClubMembersService } from '@app/contacts/data/club-members.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LoaderService } from '@app/platform/data/loader.service';
import type {
  BrivelSettings,
  Contact,
  ContactAddress,
  ProfileFields,
  WaitingData,
} from '@common/wire/contacts';
import { type OptInStatus, seasonAnswerFields, seasonOptInStatus } from './member-page';

/** Saves single facts about a member. If this fails, the methods show the error and return false. */
@Service()
export class MemberProfileService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubMembers = inject(ClubMembersService);
  private readonly labels = inject(ContactLabelService);
  private readonly loader = inject(LoaderService);
  private readonly settings = inject(BrivelSettingsService);

  /** Notes that weren't saved when the reader opened another member, by `addressId`. */
  readonly unsavedNotes = new Map<number, string>();

  /** Changes some fields of `address`, which holds everything that this club stores about the member. */
  updateAddress(contact: Contact, address: Partial<ContactAddress>): Promise<boolean> {
    return this.loader.withLoader(() => this.saveFields(contact, { address }), undefined, {
      spinner: 'bubbles',
    });
  }

  async changeSeasonOptInStatus(contact: Contact, status: OptInStatus, seasonId: number): Promise<boolean> {
    const isUnchanged = status === seasonOptInStatus(contact.address, seasonId);
    if (!seasonId || isUnchanged) return true;
    return this.updateAddress(contact, seasonAnswerFields(status, seasonId));
  }

  /** Switches whether the member is registered with the sport's governing body. */
  async updateNGBReg(contact: Contact): Promise<boolean> {
    const ngbRegistration = !contact.brivelSettings?.ngbRegistration;
    const { brivelSettings } = await this.loadLatestContact(contact);
    return this.saveFields(contact, { brivelSettings: { ...brivelSettings, ngbRegistration } });
  }

  /** Switches whether the member has agreed to the terms of the national hockey association. */
  async updateDateEHConsent(contact: Contact): Promise<boolean> {
    const ehParticipation = !contact.brivelSettings?.ehParticipation;
    const latestContact = await this.loadLatestContact(contact);
    const brivelSettings: BrivelSettings = { ...latestContact.brivelSettings, ehParticipation };
    const isSaved = await this.settings.saveUpdateTargetUser(brivelSettings, contact.userAccountId);
    if (!isSaved) return false;

    await this.clubMembers.editMember(contact.userAccountId, (member) => ({
      ...member,
      brivelSettings: { ...member.brivelSettings, ehParticipation },
    }));
    return true;
  }

  /**
   * Loads the member's current settings. They are always saved as a whole, so older values would overwrite changes by
   * the member. If loading fails, this throws an error and nothing is saved.
   */
  private async loadLatestContact(contact: Contact): Promise<Contact> {
    const latestContact = await this.addressBook.requestContact(contact.userAccountId);
    return latestContact ?? contact;
  }

  saveNotes(contact: Contact, notes: string): Promise<boolean> {
    return this.saveFields(contact, { address: { notes } });
  }

  /** Moves a member back to the waiting room. Without `waitingData`, it looks as if they had asked to join just now. */
  async makeWaiting(
    contact: Contact,
    waitingData: WaitingData = { registered: Date.now() },
  ): Promise<boolean> {
    const isSaved = await this.updateAddress(contact, { waitingData, acceptedById: 0 });
    this.labels.reloadWaitingList();
    return isSaved;
  }

  /** Ends the time for which a member was marked as inactive. */
  makeActive(contact: Contact): Promise<boolean> {
    const notInactive = -1;
    return this.updateAddress(contact, { inactive: notInactive });
  }

  private async saveFields(contact: Contact, updateFields: ProfileFields): Promise<boolean> {
    const { address, userAccountId } = contact;
    const savedContact = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields,
    });
    return !!savedContact;
  }
}
