/*
 * Leads through the slides on which a joining family is entered, and sends the result from the
 * summary. `JoiningSteps` holds the forms, the family and the current slide, while this page
 * supplies the dialogs, the navigation and the reports to the preview. On entering, the club and
 * the started registration are loaded first, then the steps are created and filled with known
 * details or a draft. `next` moves through the slides, and `saving` proves the accounts before it
 * sends anything. Leaving the page keeps a draft, which a later visit can restore.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, Injector, input, signal, viewChild } from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import type { FormControl } from '@angular/forms';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import type { AsksBeforeLeaving } from '@app/shared/can-deactivate.guard';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { FeedbackService } from '@app/shared/data/feedback.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { PhonePipe } from '@app/shared/pipes/phone.pipe';
import { Task } from '@app/shared/task';
import { countryByCode } from '@common/countries';
import { parseGender } from '@common/members';
import type {
  OpenClub,
  RegistrationLabel,
  RegistrationObject,
  RegistrationPerson,
} from '@common/wire/registration';
import type { ViewWillEnter, ViewWillLeave } from '@ionic/angular';
import { IonContent } from '@ionic/angular/ion-content';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, startWith, switchMap } from 'rxjs';
import { PersonFieldsComponent } from '../components/person-fields.component';
import { WearsClubDirective } from '../components/wears-club.directive';
import { AfterRegistrationService } from '../data/after-registration.service';
import { ClubEntranceService, GroupGoneError } from '../data/club-entrance.service';
import { ClubRegisterPreviewService, type ParentMessage } from '../data/club-register-preview.service';
import { ClubRegisterService } from '../data/club-register.service';
import { type FamilyRole, NEW_PERSON } from '../data/joining-family';
import type { JoiningQuestions } from '../data/joining-questions';
import { JoiningSteps, Slides } from '../data/joining-steps';
import type { PersonForm } from '../data/person-form';
import { ProvePersonService } from '../data/prove-person.service';
import { RegistrationDraftService } from '../data/registration-draft.service';
import { StepPaths } from '../data/step-paths';
import { guardianQuestion, privacyInfo } from '../registration.screens';

/** Asks for the details of everybody who joins the club together, and shows them again before they are sent. */
@Component({
  selector: 'app-create-profile',
  imports: [
    ionic,
    ClubCrestComponent,
    NgTemplateOutlet,
    PersonFieldsComponent,
    PhonePipe,
    TranslatePipe,
    WearsClubDirective,
  ],
  templateUrl: './create-profile.page.html',
  styleUrl: './create-profile.page.css',
})
export class CreateProfilePage implements ViewWillEnter, ViewWillLeave, AsksBeforeLeaving {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly afterRegistration = inject(AfterRegistrationService);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly feedback = inject(FeedbackService);
  private readonly injector = inject(Injector);
  private readonly registrationDraft = inject(RegistrationDraftService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly personProof = inject(ProvePersonService);
  private readonly preview = inject(ClubRegisterPreviewService);
  private readonly router = inject(Router);

  readonly clubShortcode = input('');

  private readonly content = viewChild(IonContent);
  private readonly fields = viewChild(PersonFieldsComponent);
  protected readonly voucher = signal<OpenClub | undefined>(undefined);
  /**
   * The signal itself is handed to `JoiningSteps`, so a later `set` also reaches steps that
   * already exist.
   */
  protected readonly registrationLabels = signal<RegistrationLabel[]>([]);
  /**
   * Undefined until the club and the registration are loaded. Methods that the template or the
   * preview can call earlier have to allow for this.
   */
  protected readonly joiningSteps = signal<JoiningSteps | undefined>(undefined);

  /**
   * Set once the registration is saved. From then on `confirm` does nothing, and the browser's
   * back button no longer moves between the slides.
   */
  private isSaved = false;

  /**
   * The validity of a form isn't a signal, so it is read again after each status change.
   * `startWith` gives a value as soon as another form opens, and `switchMap` drops the previous
   * form. Without a current form the result is true, so that nothing is blocked where there is
   * nothing to fill in.
   */
  protected readonly isCurrentFormValid = toSignal(
    toObservable(computed(() => this.joiningSteps()?.currentForm())).pipe(
      switchMap((form) =>
        form
          ? form.statusChanges.pipe(
              startWith(''),
              map(() => form.valid),
            )
          : [true],
      ),
    ),
    { initialValue: false },
  );
  /**
   * The special cases for the second person come first, because the list below has only one title
   * for each slide. Adding a guardian to a known family comes before the case of a dependant who
   * already has a guardian.
   */
  protected readonly title = computed(() => {
    const steps = this.joiningSteps();
    const slide = steps?.currentSlide() ?? Slides.name;
    const isSecondPerson = slide === Slides.secondPerson;
    if (isSecondPerson && steps?.family.addedRole() === 'guardians') return 'addRelative.guardianFor';
    if (isSecondPerson && steps?.isDependant() && steps.family.guardians().length)
      return 'clubRegPage4.title.more';

    const secondPersonTitle = steps?.isDependant() ? 'titleSlide2Guardian' : 'titleSlide2Guard';
    // The slide is the index, so the order must match `Slides`. Index 0 gives
    // `createProfilePage.header.titleSlide1`, for example.
    const titles = ['titleSlide1', 'titleSlide2', secondPersonTitle, 'titleSlide3'];
    return `createProfilePage.header.${titles[slide]}`;
  });
  /** The first name of the person who is being edited. Undefined while people are entered for the first time. */
  protected readonly editedPersonName = computed(() => {
    const steps = this.joiningSteps();
    const editedPerson = steps?.editing();
    if (!steps || !editedPerson) return undefined;

    // `type` is the name of a list in the family, such as `players`. If nobody is at the index,
    // the result is undefined.
    const people = steps.family[editedPerson.type]();
    return people[editedPerson.index]?.firstName;
  });

  protected readonly next = new Task(() => this.nextStep());
  protected readonly saving = new Task(() => this.confirm());

  constructor() {
    // Empty values are filtered out, because `fillInSampleData` takes the message apart at once.
    this.preview.fromParent
      .pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe((message) => this.fillInSampleData(message));
  }

  /** Restores this page when the person returns to it. */
  async ionViewWillEnter(): Promise<void> {
    // Read before the reader is set. Until the steps exist, the reader returns this earlier draft,
    // so somebody who leaves while the club is still loading doesn't lose it.
    const { steps: previousDraft } = this.registrationDraft.lastPageDraft;
    this.registrationDraft.setOpenPageReader(() => ({
      steps: this.joiningSteps()?.createDraft() ?? previousDraft,
    }));
    // Ionic can return to a page that it has kept. The steps are then still there with their
    // entries, and only the reader had to be set again.
    if (this.joiningSteps()) return;

    const clubCode = this.clubShortcode();
    const club = await this.registrationDraft.loadClub(clubCode);
    const regObj = this.clubRegister.getRegObj();
    if (!club || !regObj) {
      // Without a club or a started registration there is nothing to fill in. `replaceUrl` keeps
      // this address out of the history, so the back button doesn't lead here again.
      const page = this.clubRegister.pageWithoutRegistration(clubCode);
      await this.navigation.navigateRoot(page, { replaceUrl: true });
      return;
    }

    const steps = this.createJoiningSteps(club, regObj);
    this.joiningSteps.set(steps);
    this.voucher.set(club);
    // Somebody who is added to a known family gets neither the offer of an earlier registration
    // nor that of a known child from here.
    if (steps.family.addedRole()) return;

    await this.offerEarlierRegistration(steps);
    // Checked after the offer above, since a restored draft can change the slide. A form that was
    // already edited is left alone, so a known child can't replace typed details.
    const isSecondPersonNext = steps.currentSlide() === Slides.secondPerson;
    const isFormUntouched = !steps.dependantDetailsForm().dirty;
    if (isSecondPersonNext && isFormUntouched) {
      this.reportStep();
      await steps.offerKnownChild();
    }
  }

  /** Prepares the steps, with the details that are already known. */
  private createJoiningSteps(club: OpenClub, regObj: RegistrationObject): JoiningSteps {
    // The groups are set before the steps are created, because the steps receive this signal.
    this.registrationLabels.set(this.clubRegister.getSelectableGroups());
    const isCountryMissing = !countryByCode(club.countryCode ?? '');
    if (isCountryMissing) {
      // The club's country isn't in the list, so it can't be selected for new members. This reports the problem.
      this.feedback.sendFeedback('RegForm Country Error', JSON.stringify(club));
    }
    const steps = new JoiningSteps(
      club,
      this.registrationLabels,
      this.clubRegister.regGroup?.contactLabelId,
      regObj,
      () => this.clubRegister.newPerson(),
      this.createQuestions(club),
    );
    // The order matters from here on: the account's details come first and the draft last. What
    // the person entered earlier is therefore not replaced by the details of their account.
    const user = this.detailsOfUser();
    if (user) {
      steps.fillInOwnDetails(user);
    }
    if (regObj.addRelative) {
      steps.addToExistingFamily();
    }
    const draft = this.registrationDraft.lastPageDraft.steps;
    if (draft) {
      steps.restoreDraft(draft);
    }
    return steps;
  }

  /** The questions and error messages that can appear during the steps. */
  private createQuestions(club: OpenClub): JoiningQuestions {
    // Through these functions `JoiningSteps` can ask questions without knowing the dialogs or
    // services. The last two don't return: they throw a `RequestError` with a translated text,
    // which ends the step that called them.
    return {
      askIfGuardian: () => this.openGuardianModal(),
      proveAccount: (person) => this.personProof.findAndProveAccount(person, club),
      askIfAccountOwner: (person, owner) => this.personProof.askIfAccountOwner(person, owner),
      askIfGuardianPlays: (person) => this.personProof.askIfGuardianPlays(person),
      askWhoseContactDetails: (child) => this.personProof.askWhoseContactDetails(child),
      askForKnownChild: (enteredNames) => this.showDepAlert(enteredNames),
      needsCodeForChild: (childId) => this.entrance.needsCodeForChild(childId, club),
      confirmNewAccount: (child) => this.personProof.confirmNewAccount(child),
      throwContactError: (person, mayHaveNone) => this.throwContactError(person, mayHaveNone),
      throwDuplicateError: (name) => {
        throw new RequestError(this.language.text('clubRegPage5.twice', { name }));
      },
    };
  }

  private async openGuardianModal(): Promise<boolean | undefined> {
    this.preview.regEventBehaviour.next('GuardianModal');
    const answer = await this.modals.open(guardianQuestion, {}, { cssClass: 'full-screen-modal' });
    // Closing the dialog without an answer gives undefined, which differs from a "no". The person
    // is then still on the same slide, so the preview is told about it again after
    // `GuardianModal`.
    if (!answer) {
      this.reportStep();
    }
    return answer?.isGuardian;
  }

  /** Offers the person's children from their other club. */
  private async showDepAlert(enteredNames: string[]): Promise<Partial<RegistrationPerson> | undefined> {
    const user = this.account.getCurrentUser();
    if (!user.userAccountId) return undefined;

    // The service is loaded only when a signed-in person gets here. After an `await`, `inject` no
    // longer works, so the stored injector has to create it.
    const { KnownChildrenService } = await import('../data/known-children.service');
    return this.injector.get(KnownChildrenService).askForKnownChild(user, enteredNames);
  }

  /** Tells the person that they need a phone number or email address that nobody else in the family has. */
  private throwContactError(person: RegistrationPerson, mayHaveNone = false): never {
    const { firstName: name, email, mobileNumber } = person;
    const hasContactDetails = !!email || !!mobileNumber;
    // A person with only an email address gets `needsOwn`, and one without any contact details
    // gets `needsAny`. `mayHaveNone` replaces either of them with `needsOwnOrNone`.
    let textName = hasContactDetails ? 'needsOwn' : 'needsAny';
    if (mayHaveNone) {
      textName = 'needsOwnOrNone';
    }
    throw new RequestError(this.language.text(`createProfilePage.owner.${textName}`, { name }));
  }

  /** Offers to continue an unfinished registration from an earlier visit. */
  private async offerEarlierRegistration(steps: JoiningSteps): Promise<void> {
    const text = (part: string) => `createProfilePage.earlier.${part}`;
    const askIfTheirs = () => this.alerts.confirm(text('header'), text('message'), text('yes'), text('no'));
    const draft = await this.registrationDraft.offerEarlierRegistration(this.clubShortcode(), askIfTheirs);
    // Read again after the offer, whether or not it was accepted, and before the draft is
    // restored. `restoreDraft` thus works with the current groups.
    this.registrationLabels.set(this.clubRegister.getSelectableGroups());
    if (draft) {
      steps.restoreDraft(draft);
    }
  }

  ionViewWillLeave(): void {
    this.registrationDraft.keepOpenPage();
    // When somebody is added to a known family, the person was already asked whether to discard the details.
    if (this.joiningSteps()?.family.addedRole()) {
      // Must follow `keepOpenPage`, so that the empty draft is the one that remains.
      this.registrationDraft.lastPageDraft = {};
    }
  }

  /** The details of a signed-in person, who doesn't have to enter them again. */
  private detailsOfUser(): Partial<RegistrationPerson> | undefined {
    const user = this.account.getCurrentUser();
    if (!user.userAccountId) return undefined;

    // Only the first mobile number is used. The empty list covers an account without any, whose
    // number then becomes an empty text.
    const [firstMobile] = user.mobiles ?? [];
    return {
      userAccountId: user.userAccountId,
      userHash: user.userHash,
      firstName: user.firstName,
      lastName: user.lastName,
      email: user.email,
      mobileNumber: firstMobile?.number ?? '',
      gender: parseGender(user.gender),
      dateOfBirth: user.dob ?? '',
      countryId: user.countryId,
      address: {
        addressBookId: this.clubRegister.newPerson().address.addressBookId,
        address1: user.address?.address1 ?? '',
        address2: user.address?.address2 ?? '',
        city: user.address?.city ?? '',
        state: user.address?.state ?? '',
        postCode: user.address?.postCode ?? '',
        occupation: user.occupation ?? '',
      },
    };
  }

  /** Makes the browser's back button return to the previous step. */
  async canDeactivate(): Promise<boolean> {
    const steps = this.joiningSteps();
    // Only the browser's own back and forward buttons have the trigger `popstate`. Navigation that
    // the app starts passes without a question, which `back` and `confirm` rely on.
    const isBrowserBack = this.router.currentNavigation()?.trigger === 'popstate';
    if (!steps || this.isSaved || !isBrowserBack) return true;
    if (steps.isFirstStep()) return this.canLeave(steps);

    this.stepBack(steps);
    // Returning false cancels the navigation, so the address stays the same while the slide
    // changes.
    return false;
  }

  protected async back(): Promise<void> {
    const steps = this.joiningSteps();
    if (steps && !steps.isFirstStep()) {
      this.stepBack(steps);
      return;
    }

    // The question has to be asked here, because `canDeactivate` lets the navigation below pass
    // without one.
    const canLeave = steps ? await this.canLeave(steps) : true;
    if (!canLeave) return;

    const { fromPath } = this.clubRegister.getRegObj() ?? {};
    // Returns to the page that started the registration if it left its path. Otherwise the choice
    // of who joins opens.
    await this.navigation.navigateBack(
      fromPath ?? ['/club/register', this.clubShortcode(), StepPaths.whoJoins],
    );
  }

  private stepBack(steps: JoiningSteps): void {
    // The step has to change first, since `reportStep` reads the current slide.
    steps.stepBack();
    this.reportStep();
  }

  /** While somebody is added to an existing family, asks before the entered details are lost. */
  private async canLeave(steps: JoiningSteps): Promise<boolean> {
    // On the summary the details count as entered even if the form is untouched. Before that, only
    // a changed form counts. An ordinary registration is left without a question, because its
    // draft is kept.
    const hasDetails = steps.currentSlide() === Slides.summary || steps.dependantDetailsForm().dirty;
    const losesDetails = !!steps.family.addedRole() && hasDetails;
    if (!losesDetails) return true;

    return this.alerts.confirm('addRelative.leave', 'addRelative.leaveText', 'addRelative.leaveYes');
  }

  /** Fills in sample data from the preview. It can only change the forms of this page. */
  private fillInSampleData({ theForm, theControl = '', theString = '' }: ParentMessage): void {
    // Sample data that arrives before the steps exist is dropped.
    const steps = this.joiningSteps();
    if (!steps) return;

    const formsByName = new Map<string | undefined, PersonForm>([
      ['profileForm', steps.profileForm()],
      ['myDetailsForm', steps.myDetailsForm()],
      ['dependantDetailsForm', steps.dependantDetailsForm()],
    ]);
    // For a junior, the guardian is entered as the second person.
    const isGuardianNext = steps.currentSlide() === Slides.secondPerson && steps.isDependant();
    // The preview sends a guardian's details under the name `myDetailsForm`, but on this slide
    // they belong in the form of the second person. For an adult player the name stays as it is.
    const formName = isGuardianNext && theForm === 'myDetailsForm' ? 'dependantDetailsForm' : theForm;
    const form = formsByName.get(formName);
    // An unknown form or field is ignored. `Object.hasOwn` also rules out inherited names such as
    // `constructor`, which are not controls.
    const hasField = form && Object.hasOwn(form.controls, theControl);
    if (hasField) {
      (form.get(theControl) as FormControl<unknown>).setValue(theString);
    }
  }

  /** Reports the new step to the preview, and scrolls to its top. */
  private reportStep(): void {
    const steps = this.joiningSteps();
    if (!steps) return;

    // The slide is the index here, too, so the order must match `Slides`. With a dependant, the
    // third name is `GuardianDetails`, and otherwise it is `DependantDetails`.
    const stepNames = [
      `/club/register/${this.clubShortcode()}/profile`,
      steps.family.isGuardian() ? 'AdultDetails' : 'PlayerDetailsOver18',
      steps.isDependant() ? 'GuardianDetails' : 'DependantDetails',
      'ConfirmDetails',
    ];
    this.preview.regEventBehaviour.next(stepNames[steps.currentSlide()] ?? '');
    void this.content()?.scrollToTop();
  }

  /** A click on a disabled button only reaches the toolbar. It then shows which fields are missing. */
  protected showMissing(): void {
    if (!this.isCurrentFormValid()) {
      void this.fields()?.showMissing();
    }
  }

  private async nextStep(): Promise<void> {
    const steps = this.joiningSteps();
    const previousSlide = steps?.currentSlide();
    await steps?.goToNextStep();
    // `goToNextStep` can end without moving, for example after an open question. Reporting and
    // scrolling only follow a real change, and if it throws, neither happens and the error goes to
    // the `next` task.
    const hasChanged = steps?.currentSlide() !== previousSlide;
    if (hasChanged) {
      this.reportStep();
    }
  }

  /** Edits the person with this index, or adds a new one if it is `NEW_PERSON`. */
  protected async editUser(role: FamilyRole, index: number): Promise<void> {
    const steps = this.joiningSteps();
    // An error from an earlier attempt to send no longer applies once somebody is edited.
    this.saving.showError('');
    steps?.editUser(role, index);
    this.reportStep();
    const isNewPlayer = role === 'players' && index === NEW_PERSON;
    if (isNewPlayer) {
      // Only a new player can be a known child. This comes after the slide has been opened and
      // reported, so the question appears above the right form.
      await steps?.offerKnownChild();
    }
  }

  protected addGuardian(): void {
    void this.editUser('guardians', NEW_PERSON);
  }

  protected addPlayerAsGuardian(player: RegistrationPerson): void {
    this.joiningSteps()?.addPlayerAsGuardian(player);
    this.reportStep();
  }

  protected async remove(
    role: FamilyRole,
    index: number,
    { firstName: name }: RegistrationPerson,
  ): Promise<void> {
    // The header is translated here because it contains the name. The other texts are passed on as
    // keys.
    const isConfirmed = await this.alerts.confirm(
      this.language.text('createProfilePage.removeAsk', { name }),
      'createProfilePage.removeText',
      'createProfilePage.removeYes',
    );
    if (isConfirmed) {
      this.joiningSteps()?.family.removePerson(role, index);
    }
  }

  protected async privacyInfo(): Promise<void> {
    const steps = this.joiningSteps();
    // `isGuardian` is also true when a dependant joins, since a guardian's details are then asked
    // for as well.
    await this.modals.open(privacyInfo, {
      slide: steps?.currentSlide() ?? 0,
      isGuardian: !!steps?.family.isGuardian() || !!steps?.isDependant(),
      isDependant: !!steps?.isDependant(),
      postcodeRequired: !!this.voucher()?.registrationSettings?.postcodeRequired,
    });
  }

  /** For example "5/1/2015 · Girl · Under 12 Otters". */
  protected describePerson(person: RegistrationPerson, role: FamilyRole): string {
    const { dateOfBirth, gender, relationshipToPlayer, registrationLabelIds } = person;
    const relationship = role === 'guardians' ? relationshipToPlayer : '';
    const genderText = gender ? this.language.text(`clubRegPage3.gender.${gender}Text`) : '';
    const groupNames = this.registrationLabels()
      .filter(({ contactLabelId }) => registrationLabelIds.includes(contactLabelId))
      .map(({ name }) => name);
    // Empty parts are dropped, so no separator is left over. A guardian with the relationship
    // "Mother" and no other details becomes just "Mother". The groups follow the order of the
    // club's list, not that of the person's choices.
    const details = [relationship, dateOfBirth, genderText, ...groupNames];
    return details.filter(Boolean).join(' · ');
  }

  /** Sends the registration, and opens the next page. */
  private async confirm(): Promise<void> {
    const club = this.voucher();
    const steps = this.joiningSteps();
    const regObj = this.clubRegister.getRegObj();
    // `isSaved` stops a second registration if this runs again after a success.
    if (!club || !steps || !regObj || this.isSaved) return;

    const isProven = await steps.accounts.proveAllAccounts();
    // Nothing has been sent or stored at this point, so the person stays on the summary and can
    // try again.
    if (!isProven) return;

    const family = steps.accounts.createRegistration();
    // The family is also written to the stored registration before the request, so it is there
    // even if sending fails.
    this.clubRegister.extendRegObject(family);
    const { uuid, registered } = regObj;
    const request = { uuid, club: club.club, registered, ...family };
    // Only a missing group is dealt with here. Other errors are thrown again and reach the
    // `saving` task. After a missing group the result is undefined and `isSaved` stays false, so
    // the person can send again with another group.
    const result = await this.entrance.saveRegistration(request).catch(async (error: unknown) => {
      if (!(error instanceof GroupGoneError)) throw error;

      await this.errorAssigningRegGroup(steps);
      return undefined;
    });
    if (!result) return;

    // Set before the next page opens, because that takes time and the back button must not return
    // to a slide meanwhile. The draft is discarded for the same reason: its details have been
    // sent.
    this.isSaved = true;
    this.registrationDraft.discardPageDraft();
    await this.afterRegistration.continueAfterSaving(result, club);
  }

  /** The chosen group is gone. The person keeps everything else, and chooses from the club's current groups. */
  private async errorAssigningRegGroup(steps: JoiningSteps): Promise<void> {
    await this.alerts.showMessage(
      'clubRegPage5.errorAssigningGroup',
      'clubRegPage5.errorAssigningGroupMsg',
      'Ok',
      { backdropDismiss: false },
    );
    // A registration that was started from another page returns there, and the steps below don't
    // run. Otherwise the person stays on this page.
    const { fromPath } = this.clubRegister.getRegObj() ?? {};
    if (fromPath) {
      await this.navigation.navigateRoot(fromPath);
      return;
    }

    // The old group is removed and the club loaded again before the groups are read, so the list
    // doesn't rest on the outdated choice. The steps return to the start last, when the new groups
    // are in place.
    this.clubRegister.regGroup = undefined;
    await this.entrance.loadClub(this.clubShortcode());
    this.registrationLabels.set(this.clubRegister.getSelectableGroups());
    steps.returnToFirstStep();
    this.reportStep();
  }
}
