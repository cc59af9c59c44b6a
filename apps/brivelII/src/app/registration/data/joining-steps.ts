import { computed, signal } from '@angular/core';
import { FormGroup } from '@angular/forms';
import type {
  OpenClub,
  RegistrationLabel,
  RegistrationObject,
  RegistrationPerson,
} from '@common/wire/registration';
import { FamilyAccounts } from './family-accounts';
import { FamilyForms } from './family-forms';
import { type EditedPerson, type FamilyRole, JoiningFamily, NEW_PERSON } from './joining-family';
import type { JoiningQuestions } from './joining-questions';
import { fillForm, type PersonForm } from './person-form';
import { CONTACT_FIELDS, type ContactField, containsDuplicates, isSamePerson } from './prove-person.service';

/** The steps of the registration, by their place in it. The second person is a child, or the guardian of a junior. */
export const Slides = { name: 0, details: 1, secondPerson: 2, summary: 3 } as const;
export type Slide = (typeof Slides)[keyof typeof Slides];

/** Everything that a family has typed, but no proof of who they are. */
export interface JoiningDraft {
  /** The id of the registration to which this draft belongs. */
  uuid: string;
  isGuardian: boolean;
  adds?: FamilyRole;
  slide: Slide;
  editing?: EditedPerson;
  registrant: RegistrationPerson;
  /** The contents of the form for the second person. */
  second?: SecondPersonDraft;
  /** People whose details were started, but not finished. */
  begun: [FamilyRole, RegistrationPerson][];
  players: RegistrationPerson[];
  guardians: RegistrationPerson[];
}

interface SecondPersonDraft {
  type: FamilyRole;
  person: RegistrationPerson;
  /** False if the form only contains what was filled in automatically. */
  isTyped: boolean;
}

const createEmptyForm = () => new FormGroup({}) as PersonForm;

/**
 * The steps of a family's registration. The registrant first enters their own details, and then those of a child or
 * guardian. The last step shows everybody, to edit, add and remove people.
 */
export class JoiningSteps {
  readonly family: JoiningFamily;
  readonly accounts: FamilyAccounts;
  private readonly forms: FamilyForms;

  /** The name and contact details of the person who registers. */
  readonly profileForm = signal(createEmptyForm());
  /** Further details of the person who registers, such as their address. */
  readonly myDetailsForm = signal(createEmptyForm());
  /** The details of the second person: a child, or a junior's guardian. */
  readonly dependantDetailsForm = signal(createEmptyForm());
  /** Whether the form for the second person asks for a guardian, and not for a player. */
  readonly isDependant = signal(false);
  readonly currentSlide = signal<Slide>(Slides.name);
  /** The person who is being edited or added from the last step. */
  readonly editing = signal<EditedPerson | undefined>(undefined);
  /** People whose details were started, but not finished. The next person to be added starts with these details. */
  private readonly unfinishedPeople = new Map<FamilyRole, RegistrationPerson>();
  /**
   * The draft from before the person changed their answer to whether they are a guardian. It is restored if they change
   * the answer back.
   */
  private otherDraft?: JoiningDraft;

  readonly currentForm = computed(() => {
    const formsBySlide = [this.profileForm(), this.myDetailsForm(), this.dependantDetailsForm()];
    return formsBySlide[this.currentSlide()];
  });
  /** The steps that are needed for the people who are being entered or edited. */
  readonly steps = computed((): Slide[] => {
    const registrantSlides: Slide[] = [Slides.name, Slides.details, Slides.summary];
    const secondPersonSlides: Slide[] = [Slides.secondPerson, Slides.summary];
    const allSlides: Slide[] = [Slides.name, Slides.details, Slides.secondPerson, Slides.summary];

    const editedPerson = this.editing();
    if (this.family.addedRole()) return secondPersonSlides;
    if (editedPerson) return this.family.isRegistrant(editedPerson) ? registrantSlides : secondPersonSlides;
    return this.family.isGuardian() ? allSlides : registrantSlides;
  });

  constructor(
    club: OpenClub,
    labels: () => RegistrationLabel[],
    preselectedGroupId: number | undefined,
    private readonly regObj: RegistrationObject,
    newPerson: () => RegistrationPerson,
    private readonly questions: JoiningQuestions,
  ) {
    this.family = new JoiningFamily(labels);
    this.accounts = new FamilyAccounts(this.family, questions);
    this.forms = new FamilyForms(this.family, club, preselectedGroupId, newPerson);
    this.family.isGuardian.set(regObj.registered === 'other');
    this.profileForm.set(this.forms.createRegistrantNameForm());
    this.myDetailsForm.set(this.forms.createRegistrantDetailsForm());
    this.dependantDetailsForm.set(this.forms.createSecondPersonForm('players'));
  }

  /**
   * Fills in the details of a signed-in person. They can then begin with the next step: their group in this club, or a
   * child.
   */
  fillInOwnDetails(user: Partial<RegistrationPerson>): void {
    fillForm(this.profileForm(), user);
    fillForm(this.myDetailsForm(), user);
    this.accounts.addOwnAccount(user, this.forms.readPersonFromForms([this.profileForm()]));
    if (this.profileForm().invalid || this.regObj.addRelative) return;

    if (this.family.isGuardian()) {
      this.updateRegistrant();
      this.prepareSecondPersonForm('players', NEW_PERSON);
      this.currentSlide.set(Slides.secondPerson);
    } else {
      this.currentSlide.set(Slides.details);
    }
  }

  createDraft(): JoiningDraft {
    const draft: JoiningDraft = {
      uuid: this.regObj.uuid,
      isGuardian: this.family.isGuardian(),
      adds: this.family.addedRole(),
      slide: this.currentSlide(),
      editing: this.editing(),
      registrant: this.forms.readPersonFromForms([this.profileForm(), this.myDetailsForm()]),
      begun: [...this.unfinishedPeople],
      players: this.family.players(),
      guardians: this.family.guardians(),
    };
    const secondForm = this.dependantDetailsForm();
    if (draft.slide === Slides.secondPerson || secondForm.dirty) {
      draft.second = {
        type: this.secondPersonRole(),
        person: this.forms.readPersonFromForms([secondForm]),
        isTyped: secondForm.dirty,
      };
    }
    return draft;
  }

  /**
   * Restores a draft. In the same registration, the person continues where they were. In a new one, the fields are only
   * filled in.
   */
  restoreDraft(draft: JoiningDraft): void {
    if (draft.adds !== this.family.addedRole()) return;

    if (!draft.adds) {
      this.forms.fillPersonForm(this.profileForm(), draft.registrant);
      this.forms.fillPersonForm(this.myDetailsForm(), draft.registrant);
    }
    if (draft.isGuardian !== this.family.isGuardian()) {
      this.otherDraft = draft;
      return;
    }

    const isSameRegistration = draft.uuid === this.regObj.uuid;
    this.restoreFamily(draft, { isSameRegistration });
    if (isSameRegistration) {
      this.editing.set(draft.editing);
      this.currentSlide.set(draft.slide);
    }
  }

  private restoreFamily(draft: JoiningDraft, { isSameRegistration }: { isSameRegistration: boolean }): void {
    this.family.players.set(draft.players);
    this.family.guardians.set(draft.guardians);
    for (const [role, person] of draft.begun) {
      this.unfinishedPeople.set(role, person);
    }
    if (draft.second) {
      this.restoreSecondPerson(draft.second, draft.editing, isSameRegistration);
    }
  }

  private restoreSecondPerson(
    { type: role, person, isTyped }: SecondPersonDraft,
    editedPerson: EditedPerson | undefined,
    isSameRegistration: boolean,
  ): void {
    const isFirstChild = isTyped && !editedPerson;
    if (isSameRegistration || isFirstChild) {
      this.prepareSecondPersonForm(role, editedPerson?.index ?? 0);
      this.forms.fillPersonForm(this.dependantDetailsForm(), person);
      if (isTyped) {
        this.dependantDetailsForm().markAsDirty();
      }
      return;
    }

    const isNewPerson = !!editedPerson && !this.family[role]()[editedPerson.index];
    if (isNewPerson && isTyped) {
      this.unfinishedPeople.set(role, person);
    }
  }

  /** Starts with a family that is already in the club, to add one person. */
  addToExistingFamily(): void {
    const { addUser: addsGuardian, players } = this.regObj;
    const addedRole: FamilyRole = addsGuardian ? 'guardians' : 'players';
    this.family.addedRole.set(addedRole);
    this.family.players.set(players);
    if (addsGuardian) {
      this.accounts.excludeOwnAccount();
    } else {
      this.updateRegistrant();
    }
    this.editUser(addedRole, NEW_PERSON);
  }

  isFirstStep(): boolean {
    const slide = this.currentSlide();
    if (!this.family.addedRole()) return slide === Slides.name && !this.editing();

    const peopleCount = this.family.players().length + this.family.guardians().length;
    return slide === Slides.summary || peopleCount < 2;
  }

  stepBack(): void {
    const slides = this.steps();
    const previousSlide = slides[slides.indexOf(this.currentSlide()) - 1];
    if (this.editing() && previousSlide === undefined) {
      this.cancelEditing();
      return;
    }

    if (previousSlide === Slides.secondPerson) {
      this.prepareSecondPersonForm('players', 0);
    }
    this.currentSlide.set(previousSlide ?? Slides.name);
  }

  /** Discards the changes to a person. The details of a new person are kept for later. */
  private cancelEditing(): void {
    const editedPerson = this.editing();
    if (editedPerson && this.family.isRegistrant(editedPerson)) {
      this.fillRegistrantForms();
    } else if (editedPerson) {
      const { type: role, index } = editedPerson;
      const form = this.dependantDetailsForm();
      const isNewPerson = !this.family[role]()[index];
      if (isNewPerson && form.dirty) {
        this.unfinishedPeople.set(role, this.forms.readPersonFromForms([form]));
      }
    }
    this.showSummary();
  }

  /** Checks the current step, and opens the next one if everything is right. */
  async goToNextStep(): Promise<void> {
    const slide = this.currentSlide();
    if (slide === Slides.name) {
      await this.finishNameStep();
    } else if (slide === Slides.details) {
      await this.finishDetailsStep();
    } else if (slide === Slides.secondPerson) {
      await this.finishSecondPersonStep();
    }
  }

  private async finishNameStep(): Promise<void> {
    const registrant = this.forms.readPersonFromForms([this.profileForm()]);
    const others = this.editing() ? this.family.everybody().slice(1) : [];
    const provenPerson = await this.accounts.proveAccount(registrant, others);
    if (!provenPerson) return;

    const accountOwner = await this.accounts.confirmAccountOwner(provenPerson);
    if (!accountOwner) return;

    this.updateCheckedForm(this.profileForm(), registrant, accountOwner);
    const mustAskIfGuardian = this.regObj.registered !== 'other' && !this.editing();
    if (mustAskIfGuardian) {
      const isGuardian = await this.questions.askIfGuardian();
      if (isGuardian === undefined) return;

      this.changeIsGuardian(isGuardian);
    }
    this.currentSlide.set(Slides.details);
  }

  /**
   * Changes whether the person registers as a guardian. The details that they have entered so far are kept, in case
   * they change their answer back.
   */
  private changeIsGuardian(isGuardian: boolean): void {
    if (isGuardian) {
      this.regObj.registered = 'other';
    }
    if (isGuardian === this.family.isGuardian()) return;

    const { otherDraft } = this;
    const currentDraft = this.createDraft();
    this.otherDraft = currentDraft;
    this.family.isGuardian.set(isGuardian);
    this.family.players.set([]);
    this.family.guardians.set([]);
    this.myDetailsForm.set(this.forms.createRegistrantDetailsForm());
    fillForm(this.myDetailsForm(), currentDraft.registrant);
    if (otherDraft?.isGuardian === isGuardian) {
      fillForm(this.myDetailsForm(), otherDraft.registrant);
      this.restoreFamily(otherDraft, { isSameRegistration: false });
    }
  }

  private async finishDetailsStep(): Promise<void> {
    this.updateRegistrant();
    const [firstPlayer] = this.family.players();
    if (!this.family.isGuardian() && firstPlayer && this.accounts.lacksOwnContactDetails(firstPlayer)) {
      this.currentSlide.set(Slides.name);
      this.questions.throwContactError(firstPlayer);
    }

    const isChildStarted = this.dependantDetailsForm().dirty;
    const isChildMissing = isChildStarted || !this.family.players().length;
    const isChildNext = this.family.isGuardian() && !this.editing() && isChildMissing;
    if (!isChildNext) {
      this.showSummary();
      return;
    }

    this.isDependant.set(false);
    this.currentSlide.set(Slides.secondPerson);
    if (!isChildStarted) {
      await this.offerKnownChild();
    }
  }

  private async finishSecondPersonStep(): Promise<void> {
    const role = this.secondPersonRole();
    const enteredPerson = this.forms.readPersonFromForms([this.dependantDetailsForm()]);
    const person = await this.mergeWithSamePerson(role, enteredPerson);
    if (!person) return;

    const index = this.editing()?.index ?? 0;
    const previousEntry = this.family[role]()[index];
    const others = this.family.everybody().filter((other) => other !== previousEntry);
    this.refuseDuplicate(role, person, previousEntry);
    if (role === 'guardians') {
      this.family.copyContactDetailsToPlayer(person);
    }
    const checkedPerson = await this.checkSecondPerson(role, person, others);
    if (!checkedPerson) return;

    this.saveSecondPerson(role, index, checkedPerson);
    this.showSummary();
  }

  /**
   * Asks whether an adult player and a guardian with the same name are the same person. Their contact details then only
   * have to be entered once. Returns undefined if the person cancels.
   */
  private async mergeWithSamePerson(
    role: FamilyRole,
    person: RegistrationPerson,
  ): Promise<RegistrationPerson | undefined> {
    const namesakes = this.family.findGuardianAmongPlayers(role, person);
    if (!namesakes || this.family.addedRole()) return person;

    const isSame = await this.questions.askIfGuardianPlays(person);
    if (isSame === undefined) return undefined;
    if (!isSame) return person;

    const completedPlayer = withGuardianDetails(namesakes.player, namesakes.guardian);
    if (role === 'players') return completedPlayer;

    this.family.players.update((players) =>
      players.map((player) => (player === namesakes.player ? completedPlayer : player)),
    );
    return person;
  }

  /** Adds a person to the list, or replaces the one with this index. Throws an error if they couldn't sign in. */
  private saveSecondPerson(role: FamilyRole, index: number, person: RegistrationPerson): void {
    const previousPeople = this.family[role]();
    this.family[role].set([...previousPeople.slice(0, index), person, ...previousPeople.slice(index + 1)]);
    if (this.accounts.lacksOwnContactDetails(person)) {
      this.family[role].set(previousPeople);
      const mayHaveNone = role === 'players' && this.family.isGuardian();
      this.questions.throwContactError(person, mayHaveNone);
    }
  }

  /** Throws an error if the list already contains this person. */
  private refuseDuplicate(
    role: FamilyRole,
    person: RegistrationPerson,
    previousEntry: RegistrationPerson | undefined,
  ): void {
    const others = this.family[role]().filter((other) => other !== previousEntry);
    const isDuplicate =
      role === 'players'
        ? containsDuplicates([...others, person]) >= 0
        : others.some((other) => isSamePerson(other, person));
    if (isDuplicate) {
      this.questions.throwDuplicateError(person.fullName);
    }
  }

  /** Checks the account of the second person, and updates their form. Returns undefined if the person cancels. */
  private async checkSecondPerson(
    role: FamilyRole,
    enteredPerson: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    const knownChildId = role === 'players' ? this.accounts.findKnownChildId(enteredPerson) : undefined;
    const isNewChild = role === 'players' && !knownChildId;
    const person = isNewChild ? await this.checkChildContactDetails(enteredPerson, others) : enteredPerson;
    if (!person) return undefined;

    const checkedPerson = knownChildId
      ? await this.accounts.proveKnownChild({ ...person, userAccountId: knownChildId }, others)
      : await this.accounts.proveAccount(person, others);
    if (checkedPerson) {
      this.updateCheckedForm(this.dependantDetailsForm(), person, checkedPerson);
    }
    return checkedPerson;
  }

  /**
   * If a child has new contact details, asks whose they are. Details that somebody else in the family has, too, are
   * fine. Returns undefined if the person cancels.
   */
  private async checkChildContactDetails(
    child: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    const previousEntry = this.family.players()[this.editing()?.index ?? 0];
    const needsNoCheck = (field: ContactField) => {
      const contact = child[field];
      const isUnchanged = contact === previousEntry?.[field];
      const isShared = others.some((other) => other[field] === contact);
      return !contact || isUnchanged || isShared;
    };
    return CONTACT_FIELDS.every(needsNoCheck) ? child : this.questions.askWhoseContactDetails(child);
  }

  /**
   * Updates the form after the account was checked. A phone number or email address that belongs to somebody else is
   * removed.
   */
  private updateCheckedForm(
    form: PersonForm,
    enteredPerson: RegistrationPerson,
    checkedPerson: RegistrationPerson,
  ): void {
    const { firstName, lastName, email, phone } = form.controls;
    if (enteredPerson.fullName !== checkedPerson.fullName) {
      firstName?.setValue(checkedPerson.firstName);
      lastName?.setValue(checkedPerson.lastName);
    }
    const removedFields = CONTACT_FIELDS.filter((field) => enteredPerson[field] && !checkedPerson[field]);
    if (removedFields.includes('email')) {
      email?.setValue('');
    }
    if (removedFields.includes('mobileNumber')) {
      phone?.setValue(null);
    }
    if (removedFields.length && form.invalid) {
      this.questions.throwContactError(enteredPerson);
    }
  }

  /** Offers the person's children from their other club, so that their details don't have to be typed again. */
  async offerKnownChild(): Promise<void> {
    if (this.family.addedRole()) return;

    const enteredNames = this.family.players().map(({ firstName }) => firstName);
    const child = await this.questions.askForKnownChild(enteredNames);
    if (!child) return;

    this.accounts.addKnownChild(child);
    fillForm(this.dependantDetailsForm(), child);
  }

  /** Stores the details of the person who registers as the first player or guardian. */
  private updateRegistrant(): void {
    const registrant = this.forms.readPersonFromForms([this.profileForm(), this.myDetailsForm()]);
    const people = this.family.isGuardian() ? this.family.guardians : this.family.players;
    people.update(([, ...others]) => [registrant, ...others]);
  }

  private showSummary(): void {
    this.editing.set(undefined);
    this.dependantDetailsForm().markAsPristine();
    this.currentSlide.set(Slides.summary);
  }

  /** Edits the person with this index, or adds a new one if it is `NEW_PERSON`. */
  editUser(role: FamilyRole, index: number): void {
    const isNewPerson = index < 0;
    const editedPerson = { type: role, index: isNewPerson ? this.family[role]().length : index };
    this.editing.set(editedPerson);
    if (this.family.isRegistrant(editedPerson)) {
      this.fillRegistrantForms();
      this.currentSlide.set(Slides.name);
    } else {
      this.prepareSecondPersonForm(role, index);
      this.currentSlide.set(Slides.secondPerson);
    }
  }

  /** Adds an adult player as the guardian of the other players. Only the relationship is still missing. */
  addPlayerAsGuardian(player: RegistrationPerson): void {
    this.unfinishedPeople.delete('guardians');
    this.editUser('guardians', NEW_PERSON);
    fillForm(this.dependantDetailsForm(), player);
  }

  private fillRegistrantForms(): void {
    const nameForm = this.forms.createRegistrantNameForm();
    const detailsForm = this.forms.createRegistrantDetailsForm();
    const [registrant] = this.family.everybody();
    if (registrant) {
      this.forms.fillPersonForm(nameForm, registrant);
      this.forms.fillPersonForm(detailsForm, registrant);
    }
    this.profileForm.set(nameForm);
    this.myDetailsForm.set(detailsForm);
  }

  private secondPersonRole(): FamilyRole {
    return this.isDependant() ? 'guardians' : 'players';
  }

  /** Creates the form for the second person, with the details of the player or guardian who has this index. */
  private prepareSecondPersonForm(role: FamilyRole, index: number): void {
    this.isDependant.set(role === 'guardians');
    const form = this.forms.createSecondPersonForm(role);
    const enteredPerson = this.family[role]()[index];
    if (enteredPerson) {
      this.forms.fillPersonForm(form, enteredPerson);
    } else {
      this.forms.fillInFamilyDetails(form, role);
      this.fillInUnfinishedPerson(form, role);
    }
    this.dependantDetailsForm.set(form);
  }

  private fillInUnfinishedPerson(form: PersonForm, role: FamilyRole): void {
    const unfinishedPerson = this.unfinishedPeople.get(role);
    if (!unfinishedPerson) return;

    this.forms.fillPersonForm(form, unfinishedPerson);
    form.markAsDirty();
    this.unfinishedPeople.delete(role);
  }

  /** Returns to the first step, because the club's groups have changed. */
  returnToFirstStep(): void {
    this.editing.set(undefined);
    this.fillRegistrantForms();
    this.currentSlide.set(Slides.name);
  }
}

/** Completes a player with the details that they have already entered as a guardian. */
function withGuardianDetails(player: RegistrationPerson, guardian: RegistrationPerson): RegistrationPerson {
  const { email, mobileNumber, mobileObj } = guardian;
  const gender = player.gender || guardian.gender;
  const occupation = player.address.occupation || guardian.address.occupation;
  const address = { ...player.address, occupation };
  return { ...player, email, mobileNumber, mobileObj, gender, address };
}
