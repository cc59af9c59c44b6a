import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, effect, inject, model, signal, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormControl, FormGroup, ReactiveFormsModule, Validators } from '@angular/forms';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { CountryInputComponent } from '@app/shared/components/country-input.component';
import { DateInputComponent } from '@app/shared/components/date-input.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { CropperService, ROUND_PICTURE } from '@app/shared/data/images/cropper.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { dateOfBirthValidator, emailValidator } from '@app/shared/data/validators';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import {
  ageOf,
  birthdayToIsoDate,
  fullName,
  genders,
  isLive,
  isoDateToBirthday,
  parseGender,
} from '@common/members';
import { hasSimilarFirstName, isShortForm } from '@common/same-person';
import type { ProfileUpdate } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { IonContent } from '@ionic/angular/ion-content';
import { IonSelect } from '@ionic/angular/ion-select';
import { TranslatePipe } from '@ngx-translate/core';
import { EnteredPersonService } from '../data/entered-person.service';
import { ExplainWhyService } from '../data/explain-why.service';
import { emailPassword, noBackdropDismiss, type PasswordProof, toProofFields } from '../sign-up.screens';

const ENGLAND_ID = 1000;
/** On screens narrower than this, lists don't open by themselves, because they would be in the way on a phone. */
const MIN_WIDTH_FOR_OPEN_LIST = 568;

/** Asks new members for details that the club needs. It explains why, and who will see them. */
@Component({
  selector: 'app-complete-profile',
  imports: [
    ionic,
    ModalHeadComponent,
    CountryInputComponent,
    DateInputComponent,
    NgTemplateOutlet,
    ReactiveFormsModule,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './complete-profile.page.html',
  styleUrl: './complete-profile.page.css',
})
export class CompleteProfileComponent extends ModalScreen<void> {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cropper = inject(CropperService);
  private readonly keyboard = inject(KeyboardService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly enteredPerson = inject(EnteredPersonService);
  private readonly explainWhyService = inject(ExplainWhyService);

  readonly whoItIs = model<'self' | 'guardian'>();

  // Use `currentUser`, which doesn't wait for the person's teams. Somebody who has just created a club has none.
  private readonly currentUser = toSignal(this.account.currentUser);
  private readonly club = toSignal(this.account.clubService.currentClub);
  protected readonly user = computed(() => {
    const user = this.currentUser();
    return user?.userAccountId && user.addressBookId && this.club()?.dravoVoucherId ? user : undefined;
  });
  protected readonly genderOrSex = computed(() => this.club()?.registrationSettings?.genderOrSex ?? 'gender');
  protected readonly genders = computed(() => (this.genderOrSex() === 'sex' ? genders.slice(0, 2) : genders));
  /** Whether these may be the details of a child whom the club has entered with a parent's address. */
  protected readonly mayBeChild = computed(() => {
    if (this.whoItIs()) return false;

    const { dob, addressLabels = [] } = this.user() ?? {};
    const isPlayer = addressLabels.some((teamRole) => isLive(teamRole) && teamRole.clubRole.isPlayer);
    return isPlayer && ageOf(dob) === 'Unknown';
  });
  protected readonly lastYear = new Date().getFullYear() - 2;
  protected readonly unableToSave = signal(false);

  protected readonly form = new FormGroup({
    fullName: new FormControl('', {
      nonNullable: true,
      validators: [Validators.required, Validators.pattern(/\S/)],
    }),
    email: new FormControl('', { nonNullable: true, validators: emailValidator }),
    gender: new FormControl('', { nonNullable: true, validators: Validators.required }),
    dob: new FormControl('', { nonNullable: true, validators: dateOfBirthValidator }),
    // Only people who aren't members yet have to choose a country.
    countryId: new FormControl<number | null>({ value: null, disabled: true }, Validators.required),
  });

  protected readonly save = new Task(() => this.continue());

  constructor() {
    super();
    effect(() => {
      const user = this.user();
      if (user) {
        untracked(() => this.fillInForm(user));
      }
    });
  }

  protected ionViewDidEnter(): void {
    void this.keyboard.showAccessoryBar(true);
  }

  protected ionViewWillLeave(): void {
    void this.keyboard.showAccessoryBar(false);
  }

  /** Fills in the known details, except in fields that the person has already changed. */
  private fillInForm(user: CurrentUser): void {
    const { controls } = this.form;
    const { email, gender, dob, address } = user;
    // People who have an email address can't remove it, because they may need it to sign in.
    controls.email.setValidators(email ? [Validators.required, emailValidator] : emailValidator);
    controls.email.updateValueAndValidity();
    setIfUnchanged(controls.email, email);
    setIfUnchanged(controls.gender, parseGender(gender));
    setIfUnchanged(controls.dob, birthdayToIsoDate(dob));
    setIfUnchanged(controls.fullName, fullName(user));

    const isMember = !!address && !address.contactAccount;
    if (isMember) {
      controls.countryId.disable();
      return;
    }

    controls.countryId.enable();
    const isBritishClub = this.club()?.countryCode?.toLowerCase() === 'gb';
    if (isBritishClub) {
      setIfUnchanged(controls.countryId, ENGLAND_ID);
    }
  }

  protected async getImage(fileInput: HTMLInputElement): Promise<void> {
    const { userAccountId } = this.account.getCurrentUser();
    const title = this.language.text('completeProfile.newPhoto');
    const photo = await this.cropper.chooseAndCropPicture(fileInput, {
      id: userAccountId,
      title,
      whose: 'profile',
      ...ROUND_PICTURE,
    });
    if (photo && photo !== 'removeImage' && photo.data) {
      await this.savePhoto(userAccountId, photo.data);
    }
  }

  private async savePhoto(userAccountId: number, photo: string): Promise<void> {
    const photoFields = { portraitSource: photo, hasProfileImage: true, localPortraitSource: undefined };
    this.account.updateWithNewPortrait({ ...this.account.getCurrentUser(), ...photoFields });
    const contact = this.addressBook.getLoadedContact(userAccountId);
    if (contact) {
      await this.addressBook.profilePictureUpdate({ ...contact, ...photoFields });
    }
  }

  protected explainWhy(field: string, audience = ''): void {
    void this.explainWhyService.explainWhy(field, audience);
  }

  /** Opens a list when its field gets the focus for the first time, so that people only have to choose. */
  protected openIfNotValid(event: Event, list: IonSelect, fieldName: 'gender'): void {
    const field = this.form.controls[fieldName];
    const isFirstVisit = field.untouched && field.pristine;
    const hasSpace = window.innerWidth >= MIN_WIDTH_FOR_OPEN_LIST;
    if (!isFirstVisit || !hasSpace) return;

    // When the list closes, the focus returns to its field. Because the field is marked as touched, the list doesn't
    // open again.
    field.markAsTouched();
    void list.open(event as UIEvent);
  }

  protected scrollDown(content: IonContent): void {
    setTimeout(() => void content.scrollToBottom(300), 400);
  }

  /** The email address may belong to another account. With its password, the two accounts are merged. */
  private async requirePassword(
    email: string,
    userAccountId = this.user()?.userAccountId ?? 0,
  ): Promise<void> {
    const proof = await this.modals.open(emailPassword, { email, userAccountId, why: '' }, noBackdropDismiss);
    if (proof) {
      await this.continue(proof);
    }
  }

  private async continue(proof?: PasswordProof): Promise<void> {
    const user = this.user();
    if (!user || this.form.invalid) return;

    const enteredValues = this.form.getRawValue();
    const enteredName = splitFullName(enteredValues.fullName, user.firstName);
    // A parent may have replaced the child's name by their own. Other people only correct theirs. In a family, first names
    // often begin in the same way.
    const isCorrected = this.mayBeChild()
      ? isShortForm(user, enteredName)
      : hasSimilarFirstName(user, enteredName);
    const { firstName, lastName } = isCorrected ? user : enteredName;
    const ownDetails = { firstName, lastName, dob: isoDateToBirthday(enteredValues.dob) };
    const whoItIs = this.whoItIs() ?? (await this.enteredPerson.askWhoItIs(user, ownDetails));
    if (whoItIs === 'later') return this.close();

    this.whoItIs.set(whoItIs);
    const profile = await this.createProfileUpdate(user, enteredValues, proof);
    profile.answersForEnteredPerson = whoItIs === 'guardian';
    const result = await this.addressBook.updateProfile(profile);
    const belongsToOtherAccount = typeof result === 'object';
    if (belongsToOtherAccount) {
      await this.requirePassword(profile.email, result.existingUserId);
    } else if (result === 'unknownError') {
      this.unableToSave.set(true);
    } else {
      this.userActions.record('hasCompletedProfile');
      await this.close();
    }
  }

  private async createProfileUpdate(
    user: CurrentUser,
    { fullName, email, gender, dob, countryId }: ReturnType<typeof this.form.getRawValue>,
    proof: PasswordProof | undefined,
  ): Promise<ProfileUpdate> {
    const profile: ProfileUpdate = {
      ...splitFullName(fullName, user.firstName),
      email: email.trim(),
      gender,
      dob: isoDateToBirthday(dob) || null,
      occupation: user.occupation,
      ...toProofFields(proof),
      sendConfirmationEmail: false,
      targetUserAccountId: user.userAccountId,
    };
    // The member's complete `address` is sent. Load it again first, because another device may have changed it.
    const latestContact = await this.addressBook.requestContact(user.userAccountId);
    const address = latestContact?.address ?? user.address;
    if (address) {
      profile.address = { ...address, contactAccount: false };
    }
    if (countryId && this.form.controls.countryId.enabled) {
      profile.countryId = countryId;
    }
    return profile;
  }

  protected retrySaving(): void {
    this.unableToSave.set(false);
    void this.save.run();
  }

  protected postpone(): void {
    void this.close();
  }
}

/** Sets the value of a field, unless the person has already changed it. */
function setIfUnchanged<Value>(control: FormControl<Value>, value: Value): void {
  if (control.pristine) {
    control.setValue(value);
  }
}

/** Splits a full name. If the previous first name consists of several words, they are kept together. */
function splitFullName(fullName: string, previousFirstName: string): { firstName: string; lastName: string } {
  const name = fullName.trim().replace(/\s+/g, ' ');
  const [firstWord = ''] = name.split(' ');
  const isFirstNameSame = !!previousFirstName && name.startsWith(`${previousFirstName} `);
  const firstName = isFirstNameSame ? previousFirstName : firstWord;
  return { firstName, lastName: name.slice(firstName.length).trim() };
}
