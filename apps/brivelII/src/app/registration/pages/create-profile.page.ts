import { Component, computed, inject, Injector, input, type OnInit, signal, viewChild } from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { type FormControl, FormGroup } from '@angular/forms';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import type { AsksBeforeLeaving } from '@app/shared/can-deactivate.guard';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { stays, userCheck } from '@app/sign-up/sign-up.screens';
import { countries } from '@common/countries';
import { ageOf, isAdult } from '@common/members';
import type { RegistrationLabel, RegistrationObject, RegistrationPerson } from '@common/wire/registration';
import type { OpenClub } from '@common/wire/registration';
import { IonContent } from '@ionic/angular/ion-content';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, startWith, switchMap } from 'rxjs';
import { PersonFieldsComponent } from '../components/person-fields.component';
import { WearsClubDirective } from '../components/wears-club.directive';
import { AfterRegistrationService } from '../data/after-registration.service';
import { ClubEntranceService } from '../data/club-entrance.service';
import { ClubRegisterPreviewService, type ParentMessage } from '../data/club-register-preview.service';
import { ClubRegisterService } from '../data/club-register.service';
import {
  detailControls,
  fillForm,
  nameControls,
  type PersonForm,
  relationControl,
  toPerson,
} from '../data/person-form';
import { ownContacts, ProvePersonService, unreached } from '../data/prove-person.service';
import { guardianQuestion, privacyInfo } from '../registration.screens';

type Kind = 'players' | 'guardians';
type Proof = Pick<RegistrationPerson, 'userAccountId' | 'userHash'>;

const empty = () => new FormGroup({}) as PersonForm;

/** Takes the details of everybody who joins a club together, and shows them once more before they are sent. */
@Component({
  selector: 'app-create-profile',
  imports: [ionic, ClubCrestComponent, PersonFieldsComponent, TranslatePipe, WearsClubDirective],
  templateUrl: './create-profile.page.html',
  styleUrl: './create-profile.page.css',
})
export class CreateProfilePage implements OnInit, AsksBeforeLeaving {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly after = inject(AfterRegistrationService);
  private readonly clubRegService = inject(ClubRegisterService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly injector = inject(Injector);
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

  /** The person who registers, and their own details. */
  protected readonly profileForm = signal(empty());
  protected readonly myDetailsForm = signal(empty());
  /** The second person: a child, or the guardian of a junior. */
  protected readonly dependantDetailsForm = signal(empty());

  protected readonly isGuardian = signal(false);
  protected readonly isDependant = signal(false);
  /** Who is in the club already adds somebody of their family: the one of both who is new. */
  protected readonly adds = signal<Kind | undefined>(undefined);
  /** 0 the name, 1 the details, 2 the second person, 3 everybody once more. */
  protected readonly currentSlide = signal(0);
  /** Who is changed, or added, from the last step. */
  private readonly editing = signal<{ type: Kind; index: number } | undefined>(undefined);

  protected readonly players = signal<RegistrationPerson[]>([]);
  protected readonly guardians = signal<RegistrationPerson[]>([]);
  private readonly proofs = new Map<string, Proof>();
  /** Accounts of the person's own children, by name. */
  private readonly knownChildren = new Map<string, number>();
  private readonly uuid = crypto.randomUUID();
  private saved = false;

  private readonly shownForm = computed(
    () => [this.profileForm(), this.myDetailsForm(), this.dependantDetailsForm()][this.currentSlide()],
  );
  protected readonly isCurrentFormValid = toSignal(
    toObservable(this.shownForm).pipe(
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
  protected readonly steps = computed(() => {
    if (this.adds()) return [2, 3];
    return this.isGuardian() || this.editing() ? [0, 1, 2, 3] : [0, 1, 3];
  });
  protected readonly title = computed(() => {
    const slide = this.currentSlide();
    if (slide === 2 && this.adds() === 'guardians') return 'addRelative.guardianFor';
    const second = this.isDependant() ? 'titleSlide2Guardian' : 'titleSlide2Guard';
    return `createProfilePage.header.${['titleSlide1', 'titleSlide2', second, 'titleSlide3'][slide]}`;
  });
  /** Who is changed from the last step. */
  protected readonly edited = computed(() => {
    const editing = this.editing();
    return (
      editing && (editing.type === 'guardians' ? this.guardians() : this.players())[editing.index]?.firstName
    );
  });
  protected readonly needGuardians = computed(
    () => !this.guardians().length && this.players().some((player) => !isAdult(ageOf(player.dateOfBirth))),
  );

  protected readonly next = new Task(() => this.nextStep());
  protected readonly saving = new Task(() => this.confirm());

  constructor() {
    this.preview.fromParent
      .pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe((message) => this.writeSample(message));
  }

  async ngOnInit(): Promise<void> {
    const code = this.clubShortcode();
    const club = this.entrance.held(code);
    const regObj = this.clubRegService.getRegObj();
    if (!club || !regObj) {
      await this.navigation.navigateRoot(['/club/register', code]);
      return;
    }
    this.registrationLabels.set(this.offered());
    this.isGuardian.set(regObj.registered === 'other');
    this.voucher.set(club);
    this.profileForm.set(new FormGroup(nameControls(true)) as PersonForm);
    this.myDetailsForm.set(this.detailsFor(this.isGuardian() ? 'guardian' : 'player'));
    this.dependantDetailsForm.set(this.secondPerson('player'));
    this.prefill();
    if (regObj.addRelative) this.startFamily(regObj);
  }

  /** The family is known but for one of them. */
  private startFamily({ addUser, players }: RegistrationObject): void {
    this.adds.set(addUser ? 'guardians' : 'players');
    this.players.set(players);
    if (!addUser) this.keepRegistrant();
    this.editUser(addUser ? 'guardians' : 'players', -1);
  }

  /** The team whose link was followed, or else the groups that are open to newcomers. */
  private offered(): RegistrationLabel[] {
    const { regGroup } = this.clubRegService;
    return regGroup ? [regGroup] : (this.clubRegService.getClubData()?.registrationLabels ?? []);
  }

  private detailsFor(role: 'player' | 'guardian'): PersonForm {
    const form = new FormGroup(
      detailControls(
        role,
        !!this.voucher()?.registrationSettings?.postcodeRequired,
        this.registrationLabels().length > 1,
      ),
    ) as PersonForm;
    const country = countries.find(({ code }) => code === this.voucher()?.countryCode?.toUpperCase());
    form.controls.countryId?.setValue(country?.id ?? null);
    return form;
  }

  private secondPerson(role: 'player' | 'guardian'): PersonForm {
    const names = nameControls(role === 'guardian');
    return new FormGroup({ ...names, ...this.detailsFor(role).controls }) as PersonForm;
  }

  /** A member of another club has told all that before. */
  private prefill(): void {
    const { userAccountId, userHash, address, ...user } = this.account.getCurrentUser();
    if (!userAccountId) return;
    const { address1 = '', address2 = '', city = '', state = '', postCode = '' } = address ?? {};
    const known = {
      firstName: user.firstName,
      lastName: user.lastName,
      email: user.email,
      mobileNumber: user.mobiles?.[0]?.number ?? '',
      gender: user.gender,
      dateOfBirth: user.dob ?? '',
      address: {
        ...{ ...this.clubRegService.newPerson().address, address1, address2, city, state, postCode },
        occupation: user.occupation ?? '',
      },
    };
    fillForm(this.profileForm(), known);
    fillForm(this.myDetailsForm(), known);
    this.proofs.set(contactOf(this.person([this.profileForm()])), { userAccountId, userHash });
  }

  /** The browser's way back leads through the steps, too. */
  async canDeactivate(): Promise<boolean> {
    if (this.router.currentNavigation()?.trigger !== 'popstate') return true;
    if (this.isFirstStep()) return this.mayLeave();
    this.stepBack();
    return false;
  }

  protected async back(): Promise<void> {
    if (!this.isFirstStep()) return this.stepBack();
    if (!(await this.mayLeave())) return;
    const { fromPath } = this.clubRegService.getRegObj() ?? {};
    await this.navigation.navigateBack(fromPath ?? ['/club/register', this.clubShortcode(), 'page1']);
  }

  private isFirstStep(): boolean {
    const slide = this.currentSlide();
    if (!this.adds()) return slide === 0 && !this.editing();
    return slide === 3 || this.players().length + this.guardians().length < 2;
  }

  private stepBack(): void {
    const slide = this.currentSlide();
    if (this.editing()) return this.show(3);
    const before = this.steps()[this.steps().indexOf(slide) - 1] ?? 0;
    if (before === 2) this.openSecond('players', 0);
    this.show(before);
  }

  private async mayLeave(): Promise<boolean> {
    const isWritten = this.currentSlide() === 3 || this.dependantDetailsForm().dirty;
    return (
      !this.adds() ||
      !isWritten ||
      this.alerts.confirm('addRelative.leave', 'addRelative.leaveText', 'addRelative.leaveYes')
    );
  }

  /** Only the forms of this page, and what they ask for. */
  private writeSample({ theForm, theControl = '', theString = '' }: ParentMessage): void {
    const forms: Record<string, PersonForm> = {
      profileForm: this.profileForm(),
      myDetailsForm: this.myDetailsForm(),
      dependantDetailsForm: this.dependantDetailsForm(),
    };
    const form = theForm && Object.hasOwn(forms, theForm) ? forms[theForm] : undefined;
    const isAsked = form && Object.hasOwn(form.controls, theControl);
    if (isAsked) (form.get(theControl) as FormControl<unknown>).setValue(theString);
  }

  private show(slide: number): void {
    if (slide === 2) this.preview.regEventBehaviour.next('DependantDetails');
    if (slide === 3) this.preview.regEventBehaviour.next('ConfirmDetails');
    if (slide === 3) this.editing.set(undefined);
    this.currentSlide.set(slide);
    void this.content()?.scrollToTop();
  }

  /** A press on "Next" before it can be pressed lands beside it. */
  protected showMissing(): void {
    if (!this.isCurrentFormValid()) void this.fields()?.showMissing();
  }

  private async nextStep(): Promise<void> {
    const slide = this.currentSlide();
    if (slide === 0 && !(await this.checkUser(this.person([this.profileForm()])))) return;
    if (slide === 0 && this.clubRegService.getRegObj()?.registered !== 'other' && !this.editing()) {
      this.preview.regEventBehaviour.next('GuardianModal');
      const answer = await this.modals.open(guardianQuestion, {}, { cssClass: 'full-screen-modal' });
      if (!answer) return;
      this.preview.regEventBehaviour.next(answer.isGuardian ? 'AdultDetails' : 'PlayerDetailsOver18');
      this.setGuardian(answer.isGuardian);
    }
    if (slide === 1) this.keepRegistrant();
    if (slide === 2) {
      const typed = this.person([this.dependantDetailsForm()]);
      const userAccountId = this.isDependant() ? undefined : this.knownChildren.get(typed.fullName);
      const person = this.isDependant() || userAccountId ? typed : await this.withOwnContact(typed);
      if (!person) return;
      if (!userAccountId && !(await this.checkUser(person))) return;
      this.keepSecond({ ...person, userAccountId });
    }
    const toChild = slide === 1 && this.isGuardian() && !this.players().length;
    this.show(slide === 0 ? 1 : toChild ? 2 : 3);
    if (toChild) await this.showDepAlert();
  }

  /** A member's children are known to their other club. */
  private async showDepAlert(): Promise<void> {
    const user = this.account.getCurrentUser();
    if (!user.userAccountId) return;
    const { KnownChildrenService } = await import('../data/known-children.service');
    const child = await this.injector.get(KnownChildrenService).choose(user);
    if (!child) return;
    const { firstName, lastName, email, gender, dob, mobiles } = child;
    this.knownChildren.set(`${firstName} ${lastName}`, child.userAccountId);
    const known = { firstName, lastName, email, gender, dateOfBirth: dob ?? '' };
    fillForm(this.dependantDetailsForm(), { ...known, mobileNumber: mobiles[0]?.number ?? '' });
  }

  private setGuardian(isGuardian: boolean): void {
    if (isGuardian === this.isGuardian()) return;
    this.isGuardian.set(isGuardian);
    if (isGuardian) this.clubRegService.extendRegObject({ registered: 'other' });
    const before = this.person([this.myDetailsForm()]);
    this.myDetailsForm.set(this.detailsFor(isGuardian ? 'guardian' : 'player'));
    fillForm(this.myDetailsForm(), before);
  }

  private keepRegistrant(): void {
    const registrant = this.person([this.profileForm(), this.myDetailsForm()]);
    const kept = this.isGuardian() ? this.guardians : this.players;
    kept.update((people) => [registrant, ...people.slice(1)]);
  }

  private keepSecond(person: RegistrationPerson): void {
    const type: Kind = this.isDependant() ? 'guardians' : 'players';
    const people = type === 'guardians' ? this.guardians : this.players;
    const index = this.editing()?.index ?? 0;
    people.update((known) => [...known.slice(0, index), person, ...known.slice(index + 1)]);
  }

  /** Parents give a child a number of the family, which must not make the child its owner. */
  private async withOwnContact(child: RegistrationPerson): Promise<RegistrationPerson | undefined> {
    const key = contactOf(child);
    const before = this.players()[this.editing()?.index ?? 0];
    const settled = [unreached, this.person([this.profileForm()]), ...(before ? [before] : [])];
    if (settled.some((person) => contactOf(person) === key)) return child;
    return this.people.withOwnContact(child);
  }

  /** Whoever has an account already shows that it is theirs. */
  private async checkUser(person: RegistrationPerson): Promise<boolean> {
    const key = contactOf(person);
    const registrant = contactOf(this.person([this.profileForm()]));
    const isSecond = this.currentSlide() === 2;
    if (key === contactOf(unreached) || (isSecond && key === registrant)) return true;
    if (this.proofs.has(key)) return true;
    const result = await this.modals.open(
      userCheck,
      {
        mobileNumberObj: person.mobileObj,
        email: person.email,
        addressBookId: this.voucher()?.addressBookId ?? -1,
        sendSMS: true,
      },
      stays,
    );
    if (!result || result.result === 'notValid') return false;
    const isKnown = result.result === 'existingUser';
    this.proofs.set(key, isKnown ? { userAccountId: result.userAccountId, userHash: result.userHash } : {});
    return true;
  }

  private person(forms: PersonForm[]): RegistrationPerson {
    const person = toPerson(forms, this.clubRegService.newPerson());
    const labels = this.registrationLabels();
    if (labels.length !== 1 || !forms.some(({ controls }) => controls.registrationLabelIds)) return person;
    const only = labels[0]?.contactLabelId ?? 0;
    return { ...person, registrationLabelIds: [only], registrationLabelId: only };
  }

  /** `index` -1 adds somebody. */
  protected editUser(type: Kind, index: number): void {
    const isRegistrant = !this.adds() && index === 0 && (type === 'guardians') === this.isGuardian();
    if (isRegistrant) return this.show(0);
    const people = type === 'guardians' ? this.guardians() : this.players();
    this.openSecond(type, index);
    this.editing.set({ type, index: index < 0 ? people.length : index });
    this.currentSlide.set(2);
    void this.content()?.scrollToTop();
  }

  private openSecond(type: Kind, index: number): void {
    this.isDependant.set(type === 'guardians');
    const { controls } = this.secondPerson(type === 'guardians' ? 'guardian' : 'player');
    // Else the guardian's own details tell it, which nobody is asked for here.
    const asksRelation = type === 'players' && this.adds() === 'players';
    const form = new FormGroup({ ...controls, ...(asksRelation && relationControl()) }) as PersonForm;
    const known = (type === 'guardians' ? this.guardians() : this.players())[index];
    if (known) fillForm(form, known);
    this.dependantDetailsForm.set(form);
  }

  protected addGuardian(): void {
    this.editUser('guardians', -1);
  }

  protected remove(type: Kind, index: number): void {
    const people = type === 'guardians' ? this.guardians : this.players;
    people.update((known) => known.filter((_, place) => place !== index));
  }

  protected async privacyInfo(): Promise<void> {
    await this.modals.open(privacyInfo, {
      slide: this.currentSlide(),
      isGuardian: this.isGuardian() || this.isDependant(),
      isDependant: this.isDependant(),
      postcodeRequired: !!this.voucher()?.registrationSettings?.postcodeRequired,
    });
  }

  private async confirm(): Promise<void> {
    const club = this.voucher();
    if (!club || this.saved) return;
    const family = this.isGuardian()
      ? [...this.guardians(), ...this.players()]
      : [...this.players(), ...this.guardians()];
    const [registrant] = family;
    const own = ownContacts(family);
    const proven = (people: RegistrationPerson[]) =>
      people.map((person) => {
        const key = contactOf(person);
        // It proves who the registrant is, not a child who is reached by the same number.
        const isShared = !!registrant && person !== registrant && key === contactOf(registrant);
        return { ...own(person), ...(!isShared && this.proofs.get(key)) };
      });
    const players = proven(this.players());
    const relationships = players.map(({ relationshipToPlayer = '' }) => relationshipToPlayer);
    const guardians = proven(this.guardians()).map((guardian) =>
      guardian.relationshipToPlayer ? guardian : { ...guardian, relationships },
    );
    this.clubRegService.extendRegObject({ players, guardians });
    const reply = await this.entrance.save({ uuid: this.uuid, club: club.club, players, guardians });
    this.saved = true;
    await this.after.afterSaved(reply, club);
  }
}

/** People are told apart by how they are reached. */
function contactOf({ email, mobileNumber }: Pick<RegistrationPerson, 'email' | 'mobileNumber'>): string {
  return `${email} ${mobileNumber}`;
}
