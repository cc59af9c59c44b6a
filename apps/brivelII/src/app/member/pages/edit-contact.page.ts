import { Component, computed, DestroyRef, inject, input, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormControl, FormGroup, ReactiveFormsModule, type ValidatorFn, Validators } from '@angular/forms';
import { AddressBookService, type ProfileResult } from '@app/contacts/data/address-book.service';
import { PortraitService } from '@app/contacts/data/portrait.service';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { DateInputComponent } from '@app/shared/components/date-input.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { PhoneInputComponent } from '@app/shared/components/phone-input.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { localisedCountryName } from '@app/shared/data/country-names';
import type { PhoneValue } from '@app/shared/data/phone-value';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { emailValidator } from '@app/shared/data/validators';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { chooseCountry } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import {
  emailPassword,
  noBackdropDismiss,
  type PasswordProof,
  toProofFields,
} from '@app/sign-up/sign-up.screens';
import { countryByCode } from '@common/countries';
import {
  birthdayToIsoDate,
  dependantIdsOf,
  genders,
  guardianIdsOf,
  isDeletedMember,
  isYoungChild,
  parseGender,
} from '@common/members';
import type { Contact, ContactAddress, ProfileUpdate } from '@common/wire/contacts';
import type { Mobile } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';

const REQUIRED_TEXT = [Validators.required, Validators.pattern(/\S/)];

const phoneNumberOf = ({ e164Number, number }: Mobile) => e164Number ?? number;
/** The number in the field for phone numbers. Its value is plain text until somebody edits it. */
function enteredPhoneNumber(value?: PhoneValue | string | null): string {
  const number = typeof value === 'string' ? value : value?.e164Number;
  return number ?? '';
}

/** The name of a country. Some profiles store only its code, such as "GB". */
function countryNameOf(country: string): string {
  const isCode = country.length === 2;
  return isCode ? (countryByCode(country)?.name ?? country) : country;
}

/**
 * Fields that only the server changes. They are removed before the profile is saved, so that old values don't overwrite
 * new ones.
 */
const SERVER_ONLY_FIELDS = ['campaignMonitorFail', 'campaignMonitorSync', 'stopBrivelSummaryEmailTimestamp'];

/** Edits the profile of the signed-in person, or of another member whom they may change. */
@Component({
  selector: 'app-edit-contact',
  imports: [
    ionic,
    ModalHeadComponent,
    DateInputComponent,
    PhoneInputComponent,
    ReactiveFormsModule,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './edit-contact.page.html',
  styleUrl: './edit-contact.page.css',
})
export class EditContactComponent extends FormScreen<void> {
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly portraits = inject(PortraitService);
  private readonly rights = inject(RightsService);
  private readonly account = inject(UserAccountService);
  protected readonly stack = inject(IonNav, { optional: true });

  readonly contactId = input.required<number>();

  protected readonly preferredCountries = ['us', 'au', 'gb'];
  protected readonly genders = genders;
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly genderOrSex = computed(() => this.club().registrationSettings?.genderOrSex ?? 'gender');

  /** The member is always loaded from the server, because missing data on the device would overwrite the profile. */
  protected readonly loadedContact = resource({
    params: this.contactId,
    loader: async ({ params: userAccountId }) => {
      const contact = await this.addressBook.reloadContact(userAccountId);
      if (contact) {
        this.fillForm(contact);
      }
      return contact;
    },
  });
  private readonly allContacts = toSignal(this.addressBook.viewAddressBook);
  /** The member from the address book, which is updated when they get a new picture. */
  protected readonly contact = computed(() => {
    const loadedContact = this.loadedContact.hasValue() ? this.loadedContact.value() : undefined;
    if (!loadedContact || !this.allContacts()) return loadedContact;

    return this.addressBook.getLoadedContact(loadedContact.userAccountId) ?? loadedContact;
  });

  protected readonly hasFamily = computed(() => {
    const contact = this.contact();
    if (!contact) return false;

    const hasGuardian = guardianIdsOf(contact, contact.addressBookId).length > 0;
    const hasDependant = dependantIdsOf(contact, contact.addressBookId).length > 0;
    return hasGuardian || hasDependant;
  });

  protected readonly theForm = new FormGroup({
    firstName: new FormControl('', { nonNullable: true, validators: REQUIRED_TEXT }),
    lastName: new FormControl('', { nonNullable: true, validators: REQUIRED_TEXT }),
    email: new FormControl('', { nonNullable: true, validators: emailValidator }),
    phone: new FormControl<PhoneValue | string | undefined>(undefined),
    dob: new FormControl('', { nonNullable: true }),
    gender: new FormControl('', { nonNullable: true }),
    occupation: new FormControl('', { nonNullable: true }),
    address1: new FormControl('', { nonNullable: true }),
    address2: new FormControl('', { nonNullable: true }),
    city: new FormControl('', { nonNullable: true }),
    state: new FormControl('', { nonNullable: true }),
    postCode: new FormControl('', { nonNullable: true }),
    country: new FormControl('', { nonNullable: true }),
  });
  protected readonly canSave = toSignal(
    this.theForm.events.pipe(map(() => this.theForm.dirty && this.theForm.valid)),
    { initialValue: false },
  );
  private readonly country = signal('');
  protected readonly countryName = computed(() => localisedCountryName(this.language, this.country()));

  protected readonly save = new Task(async (openedContact: Contact) => {
    const latestContact = await this.refreshUneditedFields(openedContact);
    const isPhoneSaved = await this.savePhone(latestContact);
    if (isPhoneSaved) {
      await this.updateEmailFull(latestContact);
    }
  });

  constructor() {
    super();
    const keyboard = inject(KeyboardService);
    void keyboard.showAccessoryBar(true);
    inject(DestroyRef).onDestroy(() => void keyboard.showAccessoryBar(false));
    // Beside a table, this also asks about unsaved changes when the reader opens another member.
    if (!this.isInModal) {
      inject(RightPaneService).confirmBeforeReplacing(() => this.onCancel());
    }
  }

  protected readonly hasChanges = () => this.theForm.dirty;

  protected async getImage(contact: Contact, file: HTMLInputElement): Promise<void> {
    await this.portraits.getImage(file, contact);
  }

  protected async chooseCountry(): Promise<void> {
    const topCountryIds = this.preferredCountries.flatMap((code) => countryByCode(code)?.id ?? []);
    const selectedCountry = await this.modals.open(chooseCountry, { topCountryIds });
    if (!selectedCountry) return;

    this.theForm.controls.country.markAsDirty();
    this.theForm.controls.country.setValue(selectedCountry.name);
    this.country.set(selectedCountry.name);
  }

  protected async onCancel(): Promise<void> {
    if (await this.canLeave()) {
      await this.returnToPreviousPage();
    }
  }

  private async returnToPreviousPage(): Promise<void> {
    if (await this.stack?.canGoBack()) {
      await this.stack?.pop();
    } else {
      await this.close();
    }
  }

  /**
   * Loads the member again before saving. The whole profile is sent, so fields that weren't edited need their latest
   * values.
   */
  private async refreshUneditedFields(openedContact: Contact): Promise<Contact> {
    const latestContact = await this.addressBook.requestContact(openedContact.userAccountId);
    if (!latestContact || isDeletedMember(latestContact)) {
      throw new RequestError(this.language.text('editContact.gone', { name: openedContact.firstName }));
    }

    const latestValues = this.formValuesOf(latestContact);
    for (const [name, control] of Object.entries(this.theForm.controls)) {
      const isUnedited = control.pristine;
      if (isUnedited) {
        control.setValue(latestValues[name as keyof typeof latestValues] as never);
      }
    }
    this.country.set(this.theForm.controls.country.value);
    return latestContact;
  }

  private fillForm(contact: Contact): void {
    this.setValidators(contact);
    const values = this.formValuesOf(contact);
    this.theForm.reset(values);
    this.country.set(values.country);
    if (!this.canEditSignInDetails(contact)) {
      this.theForm.controls.email.disable();
      this.theForm.controls.phone.disable();
    }
  }

  private setValidators(contact: Contact): void {
    const guardianIds = guardianIdsOf(contact, contact.addressBookId);
    const guardians = guardianIds.flatMap((id) => this.addressBook.getLoadedContact(id) ?? []);
    const { email, phone, lastName } = this.theForm.controls;
    email.setValidators(this.emailValidatorsFor(contact, guardians));
    phone.setValidators(this.phoneValidatorsFor(contact, guardians));
    // Some people have only one name.
    lastName.setValidators(contact.lastName ? REQUIRED_TEXT : []);
  }

  /**
   * Parents often enter their own email address for a child, but it can belong to only one account. It is accepted if
   * the club has already stored the same address for parent and child.
   */
  private emailValidatorsFor(contact: Contact, guardians: readonly Contact[]): ValidatorFn[] {
    const memberEmail = contact.email.toLowerCase();
    const guardianEmails = guardians
      .map(({ email }) => email.toLowerCase())
      .filter((email) => email && email !== memberEmail);
    const rejectGuardianEmail: ValidatorFn = ({ value }) => {
      const enteredEmail = String(value).trim().toLowerCase();
      return guardianEmails.includes(enteredEmail) ? { parents: true } : null;
    };
    const validators = [emailValidator, rejectGuardianEmail];
    // Without an email address, the member couldn't sign in any more. The guardians of a young child may want that.
    const signsInWithEmail = !!contact.email && !contact.address.contactAccount;
    const isOwnProfile = contact.userAccountId === this.account.getCurrentUser().userAccountId;
    const isRequired = signsInWithEmail && (isOwnProfile || !isYoungChild(contact.dob));
    return isRequired ? [Validators.required, ...validators] : validators;
  }

  /**
   * A phone number can belong to only one account, too. So a parent's number is only accepted for a child if the club
   * has already stored it for both of them.
   */
  private phoneValidatorsFor(contact: Contact, guardians: readonly Contact[]): ValidatorFn[] {
    const memberNumbers = contact.mobiles.map(phoneNumberOf);
    const guardianNumbers = guardians
      .flatMap(({ mobiles }) => mobiles.map(phoneNumberOf))
      .filter((number) => number && !memberNumbers.includes(number));
    const rejectGuardianNumber: ValidatorFn = ({ value }) =>
      guardianNumbers.includes(enteredPhoneNumber(value)) ? { parents: true } : null;
    const isOwnProfile = contact.userAccountId === this.account.getCurrentUser().userAccountId;
    const canOnlySignInByPhone = !contact.email && contact.mobiles.length === 1;
    const isRequired = isOwnProfile && canOnlySignInByPhone;
    return isRequired ? [Validators.required, rejectGuardianNumber] : [rejectGuardianNumber];
  }

  /**
   * Somebody with access to the email address or phone number can sign in as this member. So only the family and certain
   * administrators can change them.
   */
  private canEditSignInDetails(contact: Contact): boolean {
    const { userAccountId } = this.account.getCurrentUser();
    const familyIds = [contact.userAccountId, ...guardianIdsOf(contact, contact.addressBookId)];
    return familyIds.includes(userAccountId) || this.rights.rights().canEditAllDetails;
  }

  private formValuesOf({ address, mobiles, ...contact }: Contact) {
    return {
      firstName: contact.firstName,
      lastName: contact.lastName,
      email: contact.email,
      phone: mobiles[0]?.number,
      dob: birthdayToIsoDate(contact.dob),
      gender: parseGender(contact.gender),
      occupation: contact.occupation,
      address1: address.address1 ?? '',
      address2: address.address2 ?? '',
      city: address.city ?? '',
      state: address.state ?? '',
      postCode: address.postCode ?? '',
      country: countryNameOf(address.country ?? ''),
    };
  }

  /** Saves the phone number separately, because the request for the profile has no field for it. */
  private async savePhone({ address, userAccountId, mobiles }: Contact): Promise<boolean> {
    const { phone } = this.theForm.controls;
    if (!phone.dirty) return true;

    const number = enteredPhoneNumber(phone.value);
    const newMobiles = number ? [{ number, e164Number: number, mobileVerified: false }] : [];
    const otherMobiles = mobiles.slice(1);
    const savedContact = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { mobiles: [...newMobiles, ...otherMobiles] },
    });
    if (savedContact) {
      phone.markAsPristine();
    }
    return !!savedContact;
  }

  private async updateEmailFull(contact: Contact, proof?: PasswordProof): Promise<void> {
    const profile = this.editedProfileOf(contact);
    const result = await this.addressBook.updateProfile({ ...profile, ...toProofFields(proof) });
    if (typeof result === 'object') {
      await this.requirePassword(contact, profile.email, result);
    } else if (result !== 'unknownError') {
      await this.returnToPreviousPage();
    }
    // The previous page belongs to the old account.
    if (result === 'switchUser') {
      await this.navigation.navigateRoot('/app/dashboard');
    }
  }

  /** The email address belongs to another account. Its owner has to confirm the change with their password. */
  private async requirePassword(
    contact: Contact,
    email: string,
    { existing, existingUserId }: Exclude<ProfileResult, string>,
  ): Promise<void> {
    const userAccountId = existingUserId ?? contact.userAccountId;
    const why = existing === 'passwordRequired' ? 'passwordRequired.passwordRequired' : '';
    const proof = await this.modals.open(emailPassword, { email, userAccountId, why }, noBackdropDismiss);
    if (proof) {
      await this.updateEmailFull(contact, proof);
    }
  }

  /** The member's whole profile, with the values from the form. */
  private editedProfileOf(contact: Contact): ProfileUpdate {
    const form = this.theForm.getRawValue();
    const { address1, address2, city, state, postCode, country } = form;
    const storedAddress: ContactAddress = { ...contact.address };
    for (const field of SERVER_ONLY_FIELDS) {
      delete storedAddress[field as 'city'];
    }
    // The form has "2012-05-31", and the server expects "31/05/2012".
    const dob = form.dob ? form.dob.split('-').reverse().join('/') : null;
    return {
      firstName: form.firstName.trim(),
      lastName: form.lastName.trim(),
      gender: form.gender,
      occupation: form.occupation,
      email: form.email.trim(),
      dob,
      address: {
        ...storedAddress,
        address1,
        address2,
        city,
        state,
        postCode,
        country,
        contactAccount: false,
      },
      sendConfirmationEmail: false,
      targetUserAccountId: contact.userAccountId,
    };
  }
}
