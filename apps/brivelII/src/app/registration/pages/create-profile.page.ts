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
import type { OpenClub, RegistrationLabel, RegistrationPerson } from '@common/wire/registration';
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
import { JoiningSteps, type Kind } from '../data/joining-steps';
import { KeptRegistrationService } from '../data/kept-registration.service';
import type { PersonForm } from '../data/person-form';
import { ProvePersonService } from '../data/prove-person.service';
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
  private readonly after = inject(AfterRegistrationService);
  private readonly register = inject(ClubRegisterService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly feedback = inject(FeedbackService);
  private readonly injector = inject(Injector);
  private readonly kept = inject(KeptRegistrationService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly people = inject(ProvePersonService);
  private readonly preview = inject(ClubRegisterPreviewService);
  private readonly router = inject(Router);

  readonly clubShortcode = input('');

  private readonly content = viewChild(IonContent);
  private readonly fields = viewChild(PersonFieldsComponent);
  protected readonly voucher = signal<OpenClub | undefined>(undefined);
  protected readonly registrationLabels = signal<RegistrationLabel[]>([]);
  protected readonly joining = signal<JoiningSteps | undefined>(undefined);

  private saved = false;

  protected readonly isCurrentFormValid = toSignal(
    toObservable(computed(() => this.joining()?.shownForm())).pipe(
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
  protected readonly title = computed(() => {
    const steps = this.joining();
    const slide = steps?.currentSlide() ?? 0;
    if (slide === 2 && steps?.adds() === 'guardians') return 'addRelative.guardianFor';
    if (slide === 2 && steps?.isDependant() && steps.guardians().length) return 'clubRegPage4.title.more';

    const second = steps?.isDependant() ? 'titleSlide2Guardian' : 'titleSlide2Guard';
    return `createProfilePage.header.${['titleSlide1', 'titleSlide2', second, 'titleSlide3'][slide]}`;
  });
  /** The first name of the person who is being edited from the last step. */
  protected readonly edited = computed(() => {
    const steps = this.joining();
    const editing = steps?.editing();
    return editing && steps?.[editing.type]()[editing.index]?.firstName;
  });

  protected readonly next = new Task(() => this.nextStep());
  protected readonly saving = new Task(() => this.confirm());

  constructor() {
    this.preview.fromParent
      .pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe((message) => this.writeSample(message));
  }

  /** Restores this page when the person returns to it. */
  async ionViewWillEnter(): Promise<void> {
    const { steps: before } = this.kept.typed;
    this.kept.follow(() => ({ steps: this.joining()?.draft() ?? before }));
    if (this.joining()) return;

    const code = this.clubShortcode();
    const club = await this.kept.club(code);
    const regObj = this.register.getRegObj();
    if (!club || !regObj) {
      await this.navigation.navigateRoot(this.register.startPage(code), { replaceUrl: true });
      return;
    }

    this.registrationLabels.set(this.register.offered());
    // The club's country isn't in the list, so it can't be selected for new members. This reports the problem.
    if (!countryByCode(club.countryCode ?? '')) {
      this.feedback.sendFeedback('RegForm Country Error', JSON.stringify(club));
    }
    const steps = new JoiningSteps(
      club,
      this.registrationLabels,
      this.register.regGroup?.contactLabelId,
      regObj,
      () => this.register.newPerson(),
      {
        isGuardian: () => this.openGuardianModal(),
        prove: (person) => this.people.check(person, club),
        isThem: (person, owner) => this.people.isThem(person, owner),
        isOne: (person) => this.people.isOne(person),
        refuseContact: ({ firstName: name, email, mobileNumber }, mayHaveNone) => {
          const needs = mayHaveNone ? 'needsOwnOrNone' : email || mobileNumber ? 'needsOwn' : 'needsAny';
          throw new RequestError(this.language.text(`createProfilePage.owner.${needs}`, { name }));
        },
        withOwnContact: (child) => this.people.withOwnContact(child),
        knownChild: (names) => this.showDepAlert(names),
        needsCode: (childId) => this.entrance.needsCode(childId, club),
        goesWithout: (child) => this.people.goesWithout(child),
        refuseTwice: (name) => {
          throw new RequestError(this.language.text('clubRegPage5.twice', { name }));
        },
      },
    );
    const known = this.signedIn();
    if (known) {
      steps.prefill(known);
    }
    if (regObj.addRelative) {
      steps.startFamily();
    }
    if (this.kept.typed.steps) {
      steps.resume(this.kept.typed.steps);
    }
    this.joining.set(steps);
    this.voucher.set(club);
    if (steps.adds()) return;

    const text = (part: string) => `createProfilePage.earlier.${part}`;
    const earlier = await this.kept.takeEarlier(code, () =>
      this.alerts.confirm(text('header'), text('message'), text('yes'), text('no')),
    );
    this.registrationLabels.set(this.register.offered());
    if (earlier) {
      steps.resume(earlier);
    }
    if (steps.currentSlide() !== 2 || steps.dependantDetailsForm().dirty) return;

    this.shown();
    await steps.offerChild();
  }

  ionViewWillLeave(): void {
    this.kept.leave();
    // When somebody is added to a known family, the person was already asked whether to discard the details.
    if (this.joining()?.adds()) {
      this.kept.typed = {};
    }
  }

  /** The details of a signed-in person, who doesn't have to enter them again. */
  private signedIn(): Partial<RegistrationPerson> | undefined {
    const { userAccountId, userHash, address, ...user } = this.account.getCurrentUser();
    if (!userAccountId) return undefined;
    const { address1 = '', address2 = '', city = '', state = '', postCode = '' } = address ?? {};
    return {
      userAccountId,
      userHash,
      firstName: user.firstName,
      lastName: user.lastName,
      email: user.email,
      mobileNumber: user.mobiles?.[0]?.number ?? '',
      gender: parseGender(user.gender),
      dateOfBirth: user.dob ?? '',
      countryId: user.countryId,
      address: {
        ...this.register.newPerson().address,
        address1,
        address2,
        city,
        state,
        postCode,
        occupation: user.occupation ?? '',
      },
    };
  }

  /** Makes the browser's back button return to the previous step. */
  async canDeactivate(): Promise<boolean> {
    const steps = this.joining();
    if (!steps || this.saved || this.router.currentNavigation()?.trigger !== 'popstate') return true;
    if (steps.isFirstStep()) return this.canLeave(steps);
    this.stepBack(steps);
    return false;
  }

  protected async back(): Promise<void> {
    const steps = this.joining();
    if (steps && !steps.isFirstStep()) return this.stepBack(steps);
    if (steps && !(await this.canLeave(steps))) return;
    const { fromPath } = this.register.getRegObj() ?? {};
    await this.navigation.navigateBack(fromPath ?? ['/club/register', this.clubShortcode(), 'page1']);
  }

  private stepBack(steps: JoiningSteps): void {
    steps.stepBack();
    this.shown();
  }

  private async canLeave(steps: JoiningSteps): Promise<boolean> {
    const isWritten = steps.currentSlide() === 3 || steps.dependantDetailsForm().dirty;
    return (
      !steps.adds() ||
      !isWritten ||
      this.alerts.confirm('addRelative.leave', 'addRelative.leaveText', 'addRelative.leaveYes')
    );
  }

  /** Fills in sample data from the preview. It can only change the forms of this page. */
  private writeSample({ theForm, theControl = '', theString = '' }: ParentMessage): void {
    const steps = this.joining();
    if (!steps) return;

    const forms: Record<string, PersonForm> = {
      profileForm: steps.profileForm(),
      myDetailsForm: steps.myDetailsForm(),
      dependantDetailsForm: steps.dependantDetailsForm(),
    };
    // For a junior, the guardian is entered as the second person.
    const isSecond = steps.currentSlide() === 2 && steps.isDependant();
    const name = isSecond && theForm === 'myDetailsForm' ? 'dependantDetailsForm' : theForm;
    const form = name && Object.hasOwn(forms, name) ? forms[name] : undefined;
    const isAsked = form && Object.hasOwn(form.controls, theControl);
    if (isAsked) {
      (form.get(theControl) as FormControl<unknown>).setValue(theString);
    }
  }

  /** Reports the new step to the preview, and scrolls to its top. */
  private shown(): void {
    const steps = this.joining();
    if (!steps) return;
    const told = [
      `/club/register/${this.clubShortcode()}/profile`,
      steps.isGuardian() ? 'AdultDetails' : 'PlayerDetailsOver18',
      steps.isDependant() ? 'GuardianDetails' : 'DependantDetails',
      'ConfirmDetails',
    ];
    this.preview.regEventBehaviour.next(told[steps.currentSlide()] ?? '');
    void this.content()?.scrollToTop();
  }

  /** A click on a disabled button only reaches the toolbar. It then shows which fields are missing. */
  protected showMissing(): void {
    if (!this.isCurrentFormValid()) {
      void this.fields()?.showMissing();
    }
  }

  private async nextStep(): Promise<void> {
    const steps = this.joining();
    const before = steps?.currentSlide();
    await steps?.next();
    if (steps?.currentSlide() !== before) {
      this.shown();
    }
  }

  private async openGuardianModal(): Promise<boolean | undefined> {
    this.preview.regEventBehaviour.next('GuardianModal');
    const answer = await this.modals.open(guardianQuestion, {}, { cssClass: 'full-screen-modal' });
    if (!answer) {
      this.shown();
    }
    return answer?.isGuardian;
  }

  /** Offers the person's children from their other club. */
  private async showDepAlert(names: string[]): Promise<Partial<RegistrationPerson> | undefined> {
    const user = this.account.getCurrentUser();
    if (!user.userAccountId) return undefined;
    const { KnownChildrenService } = await import('../data/known-children.service');
    return this.injector.get(KnownChildrenService).choose(user, names);
  }

  /** Edits the person with this index, or adds a new one if it is -1. */
  protected async editUser(type: Kind, index: number): Promise<void> {
    const steps = this.joining();
    this.saving.showError('');
    steps?.editUser(type, index);
    this.shown();
    if (type === 'players' && index < 0) {
      await steps?.offerChild();
    }
  }

  protected addGuardian(): void {
    void this.editUser('guardians', -1);
  }

  protected answers(player: RegistrationPerson): void {
    this.joining()?.answers(player);
    this.shown();
  }

  protected async remove(type: Kind, index: number, { firstName: name }: RegistrationPerson): Promise<void> {
    const header = this.language.text('createProfilePage.removeAsk', { name });
    if (await this.alerts.confirm(header, 'createProfilePage.removeText', 'createProfilePage.removeYes')) {
      this.joining()?.remove(type, index);
    }
  }

  protected async privacyInfo(): Promise<void> {
    const steps = this.joining();
    await this.modals.open(privacyInfo, {
      slide: steps?.currentSlide() ?? 0,
      isGuardian: !!steps?.isGuardian() || !!steps?.isDependant(),
      isDependant: !!steps?.isDependant(),
      postcodeRequired: !!this.voucher()?.registrationSettings?.postcodeRequired,
    });
  }

  protected about(person: RegistrationPerson, type: Kind): string {
    const { dateOfBirth, gender, relationshipToPlayer, registrationLabelIds } = person;
    const groups = this.registrationLabels().filter((label) =>
      registrationLabelIds.includes(label.contactLabelId),
    );
    return [
      type === 'guardians' && relationshipToPlayer,
      dateOfBirth,
      gender && this.language.text(`clubRegPage3.gender.${gender}Text`),
      ...groups.map(({ name }) => name),
    ]
      .filter(Boolean)
      .join(' · ');
  }

  private async confirm(): Promise<void> {
    const [club, steps] = [this.voucher(), this.joining()];
    if (!club || !steps || this.saved) return;

    const regObj = this.register.getRegObj();
    if (!regObj || !(await steps.proveAll())) return;

    const { players, guardians } = steps.registration();
    this.register.extendRegObject({ players, guardians });
    const { uuid, registered } = regObj;
    const request = { uuid, club: club.club, registered, players, guardians };
    const reply = await this.entrance.save(request).catch(async (error: unknown) => {
      if (!(error instanceof GroupGoneError)) throw error;
      await this.errorAssigningRegGroup(steps);
      return undefined;
    });
    if (!reply) return;

    this.saved = true;
    this.kept.end();
    await this.after.afterSaved(reply, club);
  }

  /** The chosen group is gone. The person keeps everything else, and chooses from the club's current groups. */
  private async errorAssigningRegGroup(steps: JoiningSteps): Promise<void> {
    await this.alerts.showMessage(
      'clubRegPage5.errorAssigningGroup',
      'clubRegPage5.errorAssigningGroupMsg',
      'Ok',
      {
        backdropDismiss: false,
      },
    );
    const { fromPath } = this.register.getRegObj() ?? {};
    if (fromPath) {
      await this.navigation.navigateRoot(fromPath);
      return;
    }

    this.register.regGroup = undefined;
    await this.entrance.loadClub(this.clubShortcode());
    this.registrationLabels.set(this.register.offered());
    steps.beginAgain();
    this.shown();
  }
}
