import { Component, computed, DestroyRef, effect, inject, output, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { needsHockeyConsent, sharesWithCricketBoard } from '@app/contacts/data/governing-bodies';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { localisedCountryName } from '@app/shared/data/country-names';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { PhonePipe } from '@app/shared/pipes/phone.pipe';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { clubMembershipOf, parseGender } from '@common/members';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import type { CheckboxCustomEvent, ToggleCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { describeFamilyOfApplicant } from '../data/applicants';
import { MemberContactService } from '../data/member-contact.service';
import { mergeNotes } from '../data/member-page';
import { MemberProfileService } from '../data/member-profile.service';
import { MemberViewService } from '../data/member-view.service';

type ConsentField = 'isFirstAider' | 'photoPermission' | 'publicationConsent';

/** Shows what the club knows about a member, as far as the reader may see it. */
@Component({
  selector: 'app-member-details',
  imports: [ionic, FormsModule, PhonePipe, TranslatePipe],
  templateUrl: './member-details.component.html',
  styleUrl: './member-details.component.css',
})
export class MemberDetailsComponent {
  protected readonly view = inject(MemberViewService);
  protected readonly membershipOf = clubMembershipOf;
  protected readonly contacting = inject(MemberContactService);
  private readonly profiles = inject(MemberProfileService);
  private readonly attributes = inject(UserAttributesService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);

  /** Tells the page that the reader wants to write an email to the member. */
  readonly emailClicked = output();

  protected readonly isInMembersCentre = computed(() => this.view.adminSource() === 'membersCenter');
  protected readonly isOwnerOrManager = computed(() => this.view.isOwner() || this.view.isManager());
  private readonly canAdministerMember = computed(() => {
    const isAdministrator = this.view.isVoucherAdministrator() || this.isInMembersCentre();
    return isAdministrator && !this.view.isDeleted();
  });

  /** The names of the member's teams that the reader manages. */
  protected readonly managedTeams = computed(() => {
    const reader = this.view.currentUser();
    // Administrators can manage all teams. This removes that right, so that only the teams with a manager's role
    // remain.
    const readerWithoutAdminRights = { ...reader, voucherAdministrator: false };
    const teams = this.view.usersContactLabels().map(({ contactLabel }) => contactLabel);
    const managedTeams = teams.filter(({ contactLabelId }) =>
      this.labels.isContactLabelManager(reader.addressLabels, [contactLabelId], readerWithoutAdminRights),
    );
    return managedTeams.map(({ name }) => name).join(', ');
  });
  /**
   * What the family wrote to the club when it asked to join. In a club without a registration form, this is often the
   * only place where parents have mentioned an allergy.
   */
  protected readonly joiningMessage = computed(() => {
    const member = this.view.contact();
    const findGuardian = (id: number) =>
      this.view.guardians().find(({ userAccountId }) => userAccountId === id);
    return member && describeFamilyOfApplicant(member, findGuardian).message;
  });
  /** Whether to show if the member has agreed to the terms of the national hockey association. */
  protected readonly showEhParticipation = computed(
    () => this.canAdministerMember() && needsHockeyConsent(this.view.currentClub(), this.view.currentUser()),
  );
  /**
   * Whether to show if the member is registered with the sport's governing body. Only some clubs use this registration.
   */
  protected readonly showNGBReg = computed(() => {
    const isUsedByClub = this.view.contact()?.brivelSettings?.ngbRegistration !== undefined;
    return isUsedByClub && this.canAdministerMember();
  });

  /** The consents that the reader can change for this member. */
  protected readonly editableConsents = computed(() => {
    if (this.view.isDeleted()) return [];

    const { photoConsentAdminOnly, publicationConsentAdminOnly } =
      this.view.currentClub().clientSettings ?? {};
    const isManagerInCentre = this.view.canManageMember() && this.isInMembersCentre();
    const canChangeConsents = this.view.isOwner() || this.view.canManageMember();
    const canChange = (isAdminOnly: unknown) =>
      isManagerInCentre || (canChangeConsents && isAdminOnly === false);
    const consents: ConsentField[] = [];
    if (this.view.isVoucherAdministrator() && this.isInMembersCentre()) {
      consents.push('isFirstAider');
    }
    if (canChange(photoConsentAdminOnly)) {
      consents.push('photoPermission');
    }
    if (canChange(publicationConsentAdminOnly)) {
      consents.push('publicationConsent');
    }
    return consents;
  });

  protected readonly genderOf = parseGender;
  protected readonly genderOrSex = computed(
    () => this.view.currentClub().registrationSettings?.genderOrSex ?? 'gender',
  );
  /** The member's postal address in one line. */
  protected readonly address = computed(() => {
    const { address1, address2, city, state, postCode, country = '' } = this.view.contact()?.address ?? {};
    const countryName = localisedCountryName(this.language, country);
    return [address1, address2, city, state, postCode, countryName].filter(Boolean).join(', ');
  });
  /** Administrators don't see a child's address here, but in the form with which they change it. */
  protected readonly isAddressOnlyInForm = computed(() => {
    const { view } = this;
    const hasForm = view.isVoucherAdministrator() && !view.isSelectingTeam() && !view.isDeleted();
    return hasForm && !view.canSeeContactDetails() && !!this.address();
  });

  private readonly ecbAttributes = toSignal(this.attributes.hasAttribute('ecbOptIn'));
  /** The member's answer to whether this club may share their data with the cricket board. */
  private readonly ecbAttribute = computed(() => {
    const { dravoVoucherId } = this.view.currentClub();
    const attributes = this.ecbAttributes() || [];
    return attributes.find((attribute) => attribute.dravoVoucherId === dravoVoucherId);
  });
  /** Members who have agreed to share their data can always change this, even if they would no longer be asked. */
  protected readonly showECB = computed(
    () =>
      !!this.ecbAttribute() ||
      sharesWithCricketBoard(this.view.currentClub(), this.view.currentUser(), Environment.demoClub),
  );
  protected readonly ecbOptIn = computed(() => this.ecbAttribute()?.value === 'true');

  protected readonly editingNotes = signal(false);
  protected readonly notes = signal('');
  /** The id of the member's address in this club, to which the notes belong. */
  private notesAddressId = 0;
  /** The notes as they were last saved. */
  private savedNotes = '';

  protected readonly saveHockeyConsent = new Task((contact: Contact, box: CheckboxCustomEvent) =>
    resetIfNotSaved(box, this.profiles.updateDateEHConsent(contact)),
  );
  protected readonly saveNgbRegistration = new Task((contact: Contact, box: CheckboxCustomEvent) =>
    resetIfNotSaved(box, this.profiles.updateNGBReg(contact)),
  );
  protected readonly saveCricketConsent = new Task(async (checkbox: CheckboxCustomEvent) => {
    const newAnswer = String(!this.ecbOptIn());
    const saving = this.attributes.recordAttribute('ecbOptIn', newAnswer);
    await resetIfNotSaved(checkbox, saving);
    const isSaved = await saving;
    if (!isSaved) {
      await this.toasts.presentToast('contactDetail.wentWrong');
    }
  });
  protected readonly saveNotes = new Task(async (contact: Contact) => {
    const latestContact = await this.addressBook.requestContact(contact.userAccountId);
    const latestNotes = latestContact?.address.notes ?? '';
    const notes = mergeNotes(this.savedNotes, this.notes().trim(), latestNotes);
    const isSaved = await this.profiles.saveNotes(contact, notes);
    if (isSaved) {
      this.editingNotes.set(false);
    }
  });

  constructor() {
    this.restoreUnsavedNotes();
    inject(DestroyRef).onDestroy(() => this.keepUnsavedNotes());
  }

  /** Once the member is loaded, shows the notes that the reader wrote about them earlier, but didn't save. */
  private restoreUnsavedNotes(): void {
    const { unsavedNotes } = this.profiles;
    const restoreOnce = effect(() => {
      const { address } = this.view.contact() ?? {};
      if (!address) return;

      restoreOnce.destroy();
      const notes = unsavedNotes.get(address.addressId);
      if (notes === undefined) return;

      unsavedNotes.delete(address.addressId);
      this.openNotesEditor(address, notes);
    });
  }

  private keepUnsavedNotes(): void {
    const hasUnsavedNotes = this.editingNotes() && this.notes() !== this.savedNotes;
    if (hasUnsavedNotes) {
      this.profiles.unsavedNotes.set(this.notesAddressId, this.notes());
    }
  }

  /** As long as nobody has answered, the member can appear in public. A switch would look as if they had refused. */
  protected isUnanswered({ address }: Contact, field: ConsentField): boolean {
    return field !== 'isFirstAider' && address[field] === undefined;
  }

  protected async answerConsent(contact: Contact, field: ConsentField, answer: boolean): Promise<void> {
    await this.profiles.updateAddress(contact, { [field]: answer });
  }

  /** Saves a member's consent. If the server refuses, the switch returns to its old position. */
  protected async saveConsent(
    contact: Contact,
    field: ConsentField,
    event: ToggleCustomEvent,
  ): Promise<void> {
    const { checked } = event.detail;
    const isUnchanged = checked === !!contact.address[field];
    if (isUnchanged) return;

    const saving = this.profiles.updateAddress(contact, { [field]: checked });
    await resetIfNotSaved(event, saving);
  }

  protected async editNotes({ address, userAccountId }: Contact): Promise<void> {
    if (this.editingNotes() || this.view.isDeleted()) return;

    const { notes = '' } = address;
    this.openNotesEditor(address, notes);
    // Another administrator may have changed the notes since this page was opened.
    const latestContact = await this.addressBook.reloadContact(userAccountId);
    const isStillUnedited = this.editingNotes() && this.notes() === notes;
    if (latestContact && isStillUnedited) {
      this.openNotesEditor(latestContact.address, latestContact.address.notes ?? '');
    }
  }

  /** Opens the field for notes with this text. It can differ from the saved notes in `address`. */
  private openNotesEditor(address: ContactAddress, text: string): void {
    this.notesAddressId = address.addressId;
    this.savedNotes = address.notes ?? '';
    this.notes.set(text);
    this.editingNotes.set(true);
  }
}

/** Resets a checkbox or switch if its value couldn't be saved. */
async function resetIfNotSaved(
  { target, detail }: Pick<CheckboxCustomEvent | ToggleCustomEvent, 'target' | 'detail'>,
  saving: Promise<unknown>,
): Promise<void> {
  let isSaved = false;
  try {
    isSaved = !!(await saving);
  } finally {
    if (!isSaved) {
      target.checked = !detail.checked;
    }
  }
}
