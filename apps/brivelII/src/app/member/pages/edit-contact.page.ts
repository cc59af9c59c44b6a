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
import { emailPassword, type PasswordProof, proofOf, stays } from '@app/sign-up/sign-up.screens';
import { countryByCode } from '@common/countries';
import { birthdayToIsoDate, genders, guardianIdsOf, isDeletedMember, parseGender } from '@common/members';
import type { Contact, ContactAddress, ProfileUpdate } from '@common/wire/contacts';
import type { Mobile } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';

const required = [Validators.required, Validators.pattern(/\S/)];

const numberOf = ({ e164Number, number }: Mobile) => e164Number ?? number;
const numberIn = (value?: PhoneValue | string | null) =>
  (typeof value === 'string' ? value : value?.e164Number) ?? '';

/**
 * Fields that only the server changes. They are removed before the profile is saved, so that old values don't overwrite
 * new ones.
 */
const serversOwn = ['campaignMonitorFail', 'campaignMonitorSync', 'stopBrivelSummaryEmailTimestamp'];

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
  protected readonly fetched = resource({
    params: this.contactId,
    loader: async ({ params: id }) => {
      const [contact] = await this.addressBook.getMissingContact(id, true);
      if (contact) {
        this.fill(contact);
      }
      return contact;
    },
  });
  private readonly known = toSignal(this.addressBook.viewAddressBook);
  /** The member from the address book, which is updated when they get a new picture. */
  protected readonly contact = computed(() => {
    const fetched = this.fetched.hasValue() ? this.fetched.value() : undefined;
    return (
      (this.known() && fetched && this.addressBook.getContactSync(fetched.userAccountId, true)) || fetched
    );
  });

  protected readonly theForm = new FormGroup({
    firstName: new FormControl('', { nonNullable: true, validators: required }),
    lastName: new FormControl('', { nonNullable: true, validators: required }),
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

  protected readonly save = new Task(async (opened: Contact) => {
    const contact = await this.latest(opened);
    if (!(await this.savePhone(contact))) return;
    await this.updateEmailFull(contact);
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
    const first = this.preferredCountries.flatMap((code) => countryByCode(code)?.id ?? []);
    const country = await this.modals.open(chooseCountry, { topCountryIds: first });
    if (!country) return;

    this.theForm.controls.country.markAsDirty();
    this.theForm.controls.country.setValue(country.name);
    this.country.set(country.name);
  }

  protected async onCancel(): Promise<void> {
    if (await this.canLeave()) {
      await this.leave();
    }
  }

  private async leave(): Promise<void> {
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
  private async latest(opened: Contact): Promise<Contact> {
    const contact = await this.addressBook.requestContact(opened.userAccountId);
    if (!contact || isDeletedMember(contact)) {
      throw new RequestError(this.language.text('editContact.gone', { name: opened.firstName }));
    }

    const values = this.valuesOf(contact);
    for (const [name, control] of Object.entries(this.theForm.controls)) {
      if (control.pristine) {
        control.setValue(values[name as keyof typeof values] as never);
      }
    }
    this.country.set(this.theForm.controls.country.value);
    return contact;
  }

  private fill(contact: Contact): void {
    // Without an email address, the member couldn't sign in any more.
    const signsIn = !!contact.email && !contact.address.contactAccount;
    // Parents often enter their own email address or phone number for a child, but each can belong to only one account.
    // It is accepted if the club has already stored the same for both.
    const parents = guardianIdsOf(contact, contact.addressBookId).flatMap(
      (id) => this.addressBook.getContactSync(id, true) ?? [],
    );
    const parentsEmails = parents
      .map(({ email }) => email.toLowerCase())
      .filter((email) => email && email !== contact.email.toLowerCase());
    const isNoParents: ValidatorFn = ({ value }) =>
      parentsEmails.includes(String(value).trim().toLowerCase()) ? { parents: true } : null;
    const ownNumbers = contact.mobiles.map(numberOf);
    const parentsNumbers = parents
      .flatMap(({ mobiles }) => mobiles.map(numberOf))
      .filter((number) => number && !ownNumbers.includes(number));
    const isNoParentsNumber: ValidatorFn = ({ value }) =>
      parentsNumbers.includes(numberIn(value)) ? { parents: true } : null;
    this.theForm.controls.email.setValidators([
      ...(signsIn ? [Validators.required] : []),
      emailValidator,
      isNoParents,
    ]);
    const { userAccountId } = this.account.getCurrentUser();
    const isOnlyWayIn =
      contact.userAccountId === userAccountId && !contact.email && contact.mobiles.length === 1;
    this.theForm.controls.phone.setValidators([
      ...(isOnlyWayIn ? [Validators.required] : []),
      isNoParentsNumber,
    ]);
    // Some people have only one name.
    this.theForm.controls.lastName.setValidators(contact.lastName ? required : []);
    const values = this.valuesOf(contact);
    this.theForm.reset(values);
    this.country.set(values.country);
    // Somebody with access to the email address or phone number can sign in as this member. So only the family and
    // certain administrators can change them.
    const isFamily = [contact.userAccountId, ...guardianIdsOf(contact, contact.addressBookId)].includes(
      userAccountId,
    );
    const { email, phone } = this.theForm.controls;
    if (isFamily || this.rights.rights().canSeeAllDetails) return;
    for (const control of [email, phone]) {
      control.disable();
    }
  }

  private valuesOf({ address, mobiles, ...contact }: Contact) {
    const country = address.country ?? '';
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
      country: country.length === 2 ? (countryByCode(country)?.name ?? country) : country,
    };
  }

  /** Saves the phone number separately, because the request for the profile has no field for it. */
  private async savePhone({ address, userAccountId, mobiles }: Contact): Promise<boolean> {
    const { phone } = this.theForm.controls;
    if (!phone.dirty) return true;

    const { value } = phone;
    const number = numberIn(value);
    const changed = number ? [{ number, e164Number: number, mobileVerified: false }] : [];
    const saved = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { mobiles: [...changed, ...mobiles.slice(1)] },
    });
    if (saved) {
      phone.markAsPristine();
    }
    return !!saved;
  }

  private async updateEmailFull(contact: Contact, proof?: PasswordProof): Promise<void> {
    const profile = this.profileOf(contact);
    const result = await this.addressBook.updateProfile({ ...profile, ...proofOf(proof) });
    if (typeof result === 'object') {
      await this.requirePassword(contact, profile.email, result);
    } else if (result !== 'unknownError') {
      await this.leave();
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
    { existing, existingUserId = contact.userAccountId }: Exclude<ProfileResult, string>,
  ): Promise<void> {
    const why = existing === 'passwordRequired' ? 'passwordRequired.passwordRequired' : '';
    const proof = await this.modals.open(emailPassword, { email, userAccountId: existingUserId, why }, stays);
    if (proof) {
      await this.updateEmailFull(contact, proof);
    }
  }

  private profileOf({ userAccountId, address }: Contact): ProfileUpdate {
    const { dob, email, address1, address2, city, state, postCode, country, ...others } =
      this.theForm.getRawValue();
    const { firstName, lastName, gender, occupation } = others;
    const kept: ContactAddress = { ...address };
    for (const field of serversOwn) {
      delete kept[field as 'city'];
    }
    return {
      firstName: firstName.trim(),
      lastName: lastName.trim(),
      gender,
      occupation,
      email: email.trim(),
      dob: dob ? dob.split('-').reverse().join('/') : null,
      address: { ...kept, address1, address2, city, state, postCode, country, contactAccount: false },
      sendConfirmationEmail: false,
      targetUserAccountId: userAccountId,
    };
  }
}
