import { computed, signal } from '@angular/core';
import { FormGroup } from '@angular/forms';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { countries } from '@common/countries';
import { fullName } from '@common/members';
import type {
  OpenClub,
  RegistrationLabel,
  RegistrationObject,
  RegistrationPerson,
} from '@common/wire/registration';
import {
  createDetailControls,
  createNameControls,
  createRelationshipControl,
  fillForm,
  type PersonControls,
  type PersonForm,
  readPerson,
} from './person-form';
import {
  type ContactField,
  containsDuplicates,
  filterContactDetails,
  hasSameName,
  isJunior,
  isSamePerson,
  NO_CONTACT_DETAILS,
} from './prove-person.service';

export type FamilyRole = 'players' | 'guardians';
type ProvenAccount = Pick<RegistrationPerson, 'userAccountId' | 'userHash'>;
type PersonName = Partial<Pick<RegistrationPerson, 'firstName' | 'lastName'>>;
/** An account that was found for somebody, and whether it was found by their phone number or email address. */
type FoundAccount = ProvenAccount & PersonName & { by?: 'mobile' | 'email' };

/** Questions and messages that appear during the steps. The questions return undefined if the person cancels. */
export interface JoiningQuestions {
  askIfGuardian(): Promise<boolean | undefined>;
  /** If the person already has an account, asks for a code to prove that it is theirs. */
  proveAccount(person: RegistrationPerson): Promise<FoundAccount | undefined>;
  /**
   * Asks whether the person is the owner of an account that has the same phone number or email address, but another
   * name.
   */
  askIfAccountOwner(person: RegistrationPerson, owner: PersonName): Promise<boolean | undefined>;
  /** Asks whether a player and a guardian with the same name are the same person. */
  askIfGuardianPlays(person: RegistrationPerson): Promise<boolean | undefined>;
  /**
   * Throws an error, because the person needs their own phone number or email address. With `mayHaveNone`, it says that
   * the fields can also be left empty.
   */
  throwContactError(person: RegistrationPerson, mayHaveNone?: boolean): never;
  /**
   * If a child's phone number or email address already belongs to an account, asks whose account that is. A parent's
   * account must not become the child's.
   */
  askWhoseContactDetails(child: RegistrationPerson): Promise<RegistrationPerson | undefined>;
  /** Offers the person's children from their other club, except for those whose names are already entered. */
  askForKnownChild(enteredNames: string[]): Promise<Partial<RegistrationPerson> | undefined>;
  /**
   * Whether a code has to be sent to the child's own phone number or email address before their existing account can be
   * used.
   */
  needsCodeForChild(childId: number): Promise<boolean>;
  /** Asks whether to create a new account for the child, because nobody has the code for the existing one. */
  confirmNewAccount(child: RegistrationPerson): Promise<boolean>;
  /** Throws an error, because a person with this name is already entered. */
  throwDuplicateError(name: string): never;
}

/** The steps of the registration, by their place in it. The second person is a child, or the guardian of a junior. */
export const Slides = { name: 0, details: 1, secondPerson: 2, summary: 3 } as const;
export type Slide = (typeof Slides)[keyof typeof Slides];

/** The index with which `editUser()` adds a new person. */
export const NEW_PERSON = -1;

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

/** The place of a person in the list of players or guardians. */
interface EditedPerson {
  type: FamilyRole;
  index: number;
}

const createEmptyForm = () => new FormGroup({}) as PersonForm;
const CONTACT_FIELDS: ContactField[] = ['mobileNumber', 'email'];

/**
 * The steps of a family's registration. The registrant first enters their own details, and then those of a child or
 * guardian. The last step shows everybody, to edit, add and remove people.
 */
export class JoiningSteps {
  /** The name and contact details of the person who registers. */
  readonly profileForm = signal(createEmptyForm());
  /** Further details of the person who registers, such as their address. */
  readonly myDetailsForm = signal(createEmptyForm());
  /** The details of the second person: a child, or a junior's guardian. */
  readonly dependantDetailsForm = signal(createEmptyForm());

  /** Whether the person who registers is the guardian of the players. */
  readonly isGuardian = signal(false);
  /** Whether the form for the second person asks for a guardian, and not for a player. */
  readonly isDependant = signal(false);
  /**
   * Whether a player or a guardian is being added to a family that is already in the club. Undefined in other
   * registrations.
   */
  readonly addedRole = signal<FamilyRole | undefined>(undefined);
  readonly currentSlide = signal<Slide>(Slides.name);
  /** The person who is being edited or added from the last step. */
  readonly editing = signal<EditedPerson | undefined>(undefined);
  readonly players = signal<RegistrationPerson[]>([]);
  readonly guardians = signal<RegistrationPerson[]>([]);

  /**
   * The accounts that were found by phone number or email address. The entry is empty if nobody has such an account.
   */
  private readonly accountsByContact = new Map<string, ProvenAccount & PersonName>();
  /**
   * Accounts of other people that have the same phone number or email address. Clubs often store a parent's contact
   * details for a child.
   */
  private readonly accountsOfOthers: (ProvenAccount & { firstName: string; contact: string })[] = [];
  /** The account ids of the children whom the person has chosen from their other club, by name. */
  private readonly knownChildIds = new Map<string, number>();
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
    if (this.addedRole()) return secondPersonSlides;
    if (editedPerson) return this.isRegistrant(editedPerson) ? registrantSlides : secondPersonSlides;
    return this.isGuardian() ? allSlides : registrantSlides;
  });
  /** Whether a player has chosen a group in which even adults have to name a guardian. */
  readonly needGuardianFromGroup = computed(() => {
    const groupsWithGuardians = this.labels().filter(({ requiresGuardian }) => requiresGuardian);
    const groupIds = new Set(groupsWithGuardians.map(({ contactLabelId }) => contactLabelId));
    return this.players().some((player) => player.registrationLabelIds.some((id) => groupIds.has(id)));
  });
  readonly needGuardians = computed(() => {
    const hasGuardian = this.guardians().length > 0;
    return !hasGuardian && (this.needGuardianFromGroup() || this.players().some(isJunior));
  });
  /** The adult players who can be the guardian of the other players. */
  readonly possibleGuardians = computed(() => {
    const isGuardianMissing = !this.addedRole() && this.needGuardians();
    const hasSeveralPlayers = this.players().length > 1;
    if (!isGuardianMissing || !hasSeveralPlayers) return [];

    return this.players().filter((player) => !isJunior(player));
  });
  /** The players who still have to choose a group. */
  readonly playersWithoutGroup = computed(() => {
    const selectableIds = this.selectableGroupIds();
    if (this.addedRole() === 'guardians' || !selectableIds.size) return [];

    return this.players().filter(({ registrationLabelIds }) => {
      const isGroupGone = registrationLabelIds.some((id) => !selectableIds.has(id));
      return !registrationLabelIds.length || isGroupGone;
    });
  });

  constructor(
    private readonly club: OpenClub,
    /** The groups that accept new members. */
    readonly labels: () => RegistrationLabel[],
    /** The id of the group whose link the person has followed. */
    private readonly preselectedGroupId: number | undefined,
    private readonly regObj: RegistrationObject,
    private readonly newPerson: () => RegistrationPerson,
    private readonly questions: JoiningQuestions,
  ) {
    this.isGuardian.set(regObj.registered === 'other');
    this.profileForm.set(createRegistrantNameForm());
    this.myDetailsForm.set(this.createRegistrantDetailsForm());
    this.dependantDetailsForm.set(this.createSecondPersonForm('players'));
  }

  /**
   * Fills in the details of a signed-in person. They can then begin with the next step: their group in this club, or a
   * child.
   */
  prefill(user: Partial<RegistrationPerson>): void {
    fillForm(this.profileForm(), user);
    fillForm(this.myDetailsForm(), user);
    const { userAccountId, userHash, firstName, lastName } = user;
    const { email, mobileNumber } = this.readPersonFromForms([this.profileForm()]);
    for (const contact of [email, mobileNumber]) {
      if (contact) {
        this.accountsByContact.set(contact, { userAccountId, userHash, firstName, lastName });
      }
    }
    if (this.profileForm().invalid || this.regObj.addRelative) return;

    if (this.isGuardian()) {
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
      isGuardian: this.isGuardian(),
      adds: this.addedRole(),
      slide: this.currentSlide(),
      editing: this.editing(),
      registrant: this.readPersonFromForms([this.profileForm(), this.myDetailsForm()]),
      begun: [...this.unfinishedPeople],
      players: this.players(),
      guardians: this.guardians(),
    };
    const secondForm = this.dependantDetailsForm();
    if (draft.slide === Slides.secondPerson || secondForm.dirty) {
      draft.second = {
        type: this.secondPersonRole(),
        person: this.readPersonFromForms([secondForm]),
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
    if (draft.adds !== this.addedRole()) return;

    if (!draft.adds) {
      this.fillPersonForm(this.profileForm(), draft.registrant);
      this.fillPersonForm(this.myDetailsForm(), draft.registrant);
    }
    if (draft.isGuardian !== this.isGuardian()) {
      this.otherDraft = draft;
      return;
    }

    const isSameRegistration = draft.uuid === this.regObj.uuid;
    this.restoreFamily(draft, isSameRegistration);
    if (isSameRegistration) {
      this.editing.set(draft.editing);
      this.currentSlide.set(draft.slide);
    }
  }

  private restoreFamily(draft: JoiningDraft, isSameRegistration: boolean): void {
    this.players.set(draft.players);
    this.guardians.set(draft.guardians);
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
      this.fillPersonForm(this.dependantDetailsForm(), person);
      if (isTyped) {
        this.dependantDetailsForm().markAsDirty();
      }
      return;
    }

    const isNewPerson = !!editedPerson && !this[role]()[editedPerson.index];
    if (isNewPerson && isTyped) {
      this.unfinishedPeople.set(role, person);
    }
  }

  /** Starts with a family that is already in the club, to add one person. */
  addToExistingFamily(): void {
    const { addUser: addsGuardian, players } = this.regObj;
    const addedRole: FamilyRole = addsGuardian ? 'guardians' : 'players';
    this.addedRole.set(addedRole);
    this.players.set(players);
    if (addsGuardian) {
      this.excludeOwnAccount();
    } else {
      this.updateRegistrant();
    }
    this.editUser(addedRole, NEW_PERSON);
  }

  /**
   * The signed-in parent isn't part of this registration. If the other parent has the same email address, they must not
   * get this account.
   */
  private excludeOwnAccount(): void {
    for (const [contact, account] of this.accountsByContact) {
      const { userAccountId, userHash, firstName = '' } = account;
      if (userAccountId) {
        this.accountsOfOthers.push({ userAccountId, userHash, firstName, contact });
      }
      this.accountsByContact.set(contact, {});
    }
  }

  isFirstStep(): boolean {
    const slide = this.currentSlide();
    if (!this.addedRole()) return slide === Slides.name && !this.editing();

    const peopleCount = this.players().length + this.guardians().length;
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
    if (editedPerson && this.isRegistrant(editedPerson)) {
      this.fillRegistrantForms();
    } else if (editedPerson) {
      const { type: role, index } = editedPerson;
      const form = this.dependantDetailsForm();
      const isNewPerson = !this[role]()[index];
      if (isNewPerson && form.dirty) {
        this.unfinishedPeople.set(role, this.readPersonFromForms([form]));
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
    const registrant = this.readPersonFromForms([this.profileForm()]);
    const others = this.editing() ? this.everybody().slice(1) : [];
    const provenPerson = await this.checkAccount(registrant, others);
    if (!provenPerson) return;

    const accountOwner = await this.confirmAccountOwner(provenPerson);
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
   * If the name differs from that of the proven account, asks whether this is the same person. Anybody else has to use
   * their own contact details.
   */
  private async confirmAccountOwner(person: RegistrationPerson): Promise<RegistrationPerson | undefined> {
    const accounts = CONTACT_FIELDS.map((field) => this.accountsByContact.get(person[field]));
    const provenAccount = accounts.find((account) => account?.userAccountId);
    const { firstName = '', lastName = '' } = provenAccount ?? {};
    if (!firstName || firstGivenName(firstName) === firstGivenName(person.firstName)) return person;

    const isOwner = await this.questions.askIfAccountOwner(person, { firstName, lastName });
    if (isOwner === undefined) return undefined;
    if (!isOwner) {
      this.questions.throwContactError(person);
    }
    return withName(person, firstName, lastName);
  }

  /**
   * Changes whether the person registers as a guardian. The details that they have entered so far are kept, in case
   * they change their answer back.
   */
  private changeIsGuardian(isGuardian: boolean): void {
    if (isGuardian) {
      this.regObj.registered = 'other';
    }
    if (isGuardian === this.isGuardian()) return;

    const { otherDraft } = this;
    const currentDraft = this.createDraft();
    this.otherDraft = currentDraft;
    this.isGuardian.set(isGuardian);
    this.players.set([]);
    this.guardians.set([]);
    this.myDetailsForm.set(this.createRegistrantDetailsForm());
    fillForm(this.myDetailsForm(), currentDraft.registrant);
    if (otherDraft?.isGuardian === isGuardian) {
      fillForm(this.myDetailsForm(), otherDraft.registrant);
      const isSameRegistration = false;
      this.restoreFamily(otherDraft, isSameRegistration);
    }
  }

  private async finishDetailsStep(): Promise<void> {
    this.updateRegistrant();
    const [firstPlayer] = this.players();
    if (!this.isGuardian() && firstPlayer && this.lacksOwnContactDetails(firstPlayer)) {
      this.currentSlide.set(Slides.name);
      this.questions.throwContactError(firstPlayer);
    }

    const isChildStarted = this.dependantDetailsForm().dirty;
    const isChildMissing = isChildStarted || !this.players().length;
    const isChildNext = this.isGuardian() && !this.editing() && isChildMissing;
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
    const enteredPerson = this.readPersonFromForms([this.dependantDetailsForm()]);
    const person = await this.mergeWithSamePerson(role, enteredPerson);
    if (!person) return;

    const index = this.editing()?.index ?? 0;
    const previousEntry = this[role]()[index];
    const others = this.everybody().filter((other) => other !== previousEntry);
    this.refuseDuplicate(role, person, previousEntry);
    if (role === 'guardians') {
      this.copyContactDetailsToPlayer(person);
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
    const namesakes = this.findGuardianAmongPlayers(role, person);
    if (!namesakes || this.addedRole()) return person;

    const isSame = await this.questions.askIfGuardianPlays(person);
    if (isSame === undefined) return undefined;
    if (!isSame) return person;

    const completedPlayer = withGuardianDetails(namesakes.player, namesakes.guardian);
    if (role === 'players') return completedPlayer;

    this.players.update((players) =>
      players.map((player) => (player === namesakes.player ? completedPlayer : player)),
    );
    return person;
  }

  /** Adds a person to the list, or replaces the one with this index. Throws an error if they couldn't sign in. */
  private saveSecondPerson(role: FamilyRole, index: number, person: RegistrationPerson): void {
    const previousPeople = this[role]();
    this[role].set([...previousPeople.slice(0, index), person, ...previousPeople.slice(index + 1)]);
    if (this.lacksOwnContactDetails(person)) {
      this[role].set(previousPeople);
      const mayHaveNone = role === 'players' && this.isGuardian();
      this.questions.throwContactError(person, mayHaveNone);
    }
  }

  /**
   * Finds an adult player who has the same name as a guardian. One of them is the person who was just entered, and the
   * other was entered earlier.
   */
  private findGuardianAmongPlayers(
    role: FamilyRole,
    person: RegistrationPerson,
  ): { player: RegistrationPerson; guardian: RegistrationPerson } | undefined {
    const pairs =
      role === 'players'
        ? this.guardians().map((guardian) => ({ player: person, guardian }))
        : this.players().map((player) => ({ player, guardian: person }));
    return pairs.find(({ player, guardian }) => {
      const hasContactDetails = CONTACT_FIELDS.some((field) => player[field]);
      return !isJunior(player) && !hasContactDetails && hasSameName(player, guardian);
    });
  }

  /** Throws an error if the list already contains this person. */
  private refuseDuplicate(
    role: FamilyRole,
    person: RegistrationPerson,
    previousEntry: RegistrationPerson | undefined,
  ): void {
    const others = this[role]().filter((other) => other !== previousEntry);
    const isDuplicate =
      role === 'players'
        ? containsDuplicates([...others, person]) >= 0
        : others.some((other) => isSamePerson(other, person));
    if (isDuplicate) {
      this.questions.throwDuplicateError(person.fullName);
    }
  }

  /** Copies missing contact details from a guardian to their own entry as a player. */
  private copyContactDetailsToPlayer(guardian: RegistrationPerson): void {
    const completePlayer = (player: RegistrationPerson): RegistrationPerson => {
      if (isJunior(player) || !isSamePerson(player, guardian)) return player;

      const completedPlayer = { ...player };
      if (!player.email) {
        completedPlayer.email = guardian.email;
      }
      if (!player.mobileNumber) {
        completedPlayer.mobileNumber = guardian.mobileNumber;
        completedPlayer.mobileObj = guardian.mobileObj;
      }
      return completedPlayer;
    };
    this.players.update((players) => players.map(completePlayer));
  }

  /** Checks the account of the second person, and updates their form. Returns undefined if the person cancels. */
  private async checkSecondPerson(
    role: FamilyRole,
    enteredPerson: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    const knownChildId = role === 'players' ? this.knownChildIds.get(enteredPerson.fullName) : undefined;
    const isNewChild = role === 'players' && !knownChildId;
    const person = isNewChild ? await this.checkChildContactDetails(enteredPerson, others) : enteredPerson;
    if (!person) return undefined;

    const checkedPerson = knownChildId
      ? await this.checkKnownChild({ ...person, userAccountId: knownChildId }, others)
      : await this.checkAccount(person, others);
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
    const previousEntry = this.players()[this.editing()?.index ?? 0];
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
    if (this.addedRole()) return;

    const enteredNames = this.players().map(({ firstName }) => firstName);
    const child = await this.questions.askForKnownChild(enteredNames);
    if (!child) return;

    this.knownChildIds.set(fullName(child), child.userAccountId ?? 0);
    fillForm(this.dependantDetailsForm(), child);
  }

  /** Stores the details of the person who registers as the first player or guardian. */
  private updateRegistrant(): void {
    const registrant = this.readPersonFromForms([this.profileForm(), this.myDetailsForm()]);
    const people = this.isGuardian() ? this.guardians : this.players;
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
    const editedPerson = { type: role, index: isNewPerson ? this[role]().length : index };
    this.editing.set(editedPerson);
    if (this.isRegistrant(editedPerson)) {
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

  /** Whether a person can be edited. People who are already in the club can't. */
  canEdit(role: FamilyRole, index: number): boolean {
    const addedRole = this.addedRole();
    if (addedRole === 'guardians') return role === 'guardians';
    if (addedRole === 'players') return role === 'players' || index > 0;
    return true;
  }

  canRemove(role: FamilyRole, index: number): boolean {
    return this.canEdit(role, index) && !this.isRegistrant({ type: role, index });
  }

  removePerson(role: FamilyRole, index: number): void {
    this[role].update((people) => people.filter((_, otherIndex) => otherIndex !== index));
  }

  private isRegistrant({ type: role, index }: EditedPerson): boolean {
    const registrantRole: FamilyRole = this.isGuardian() ? 'guardians' : 'players';
    return !this.addedRole() && index === 0 && role === registrantRole;
  }

  private fillRegistrantForms(): void {
    const nameForm = createRegistrantNameForm();
    const detailsForm = this.createRegistrantDetailsForm();
    const [registrant] = this.everybody();
    if (registrant) {
      this.fillPersonForm(nameForm, registrant);
      this.fillPersonForm(detailsForm, registrant);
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
    const form = this.createSecondPersonForm(role);
    const enteredPerson = this[role]()[index];
    if (enteredPerson) {
      this.fillPersonForm(form, enteredPerson);
    } else {
      this.fillInFamilyDetails(form, role);
      this.fillInUnfinishedPerson(form, role);
    }
    this.dependantDetailsForm.set(form);
  }

  /** Fills in what a new person probably has in common with their family. */
  private fillInFamilyDetails(form: PersonForm, role: FamilyRole): void {
    const players = this.players();
    if (role === 'guardians') {
      const countryId = players[0]?.countryId;
      if (countryId) {
        form.controls.countryId?.setValue(countryId);
      }
      return;
    }

    // Brothers and sisters usually have the same last name, even in countries where people have two.
    const sibling = players.filter(isJunior).at(-1);
    if (sibling) {
      form.controls.lastName?.setValue(sibling.lastName);
    }
  }

  private fillInUnfinishedPerson(form: PersonForm, role: FamilyRole): void {
    const unfinishedPerson = this.unfinishedPeople.get(role);
    if (!unfinishedPerson) return;

    this.fillPersonForm(form, unfinishedPerson);
    form.markAsDirty();
    this.unfinishedPeople.delete(role);
  }

  private createSecondPersonForm(role: FamilyRole): PersonForm {
    const isGuardian = role === 'guardians';
    const controls: PersonControls = {
      ...createNameControls(isGuardian, isGuardian),
      ...this.createDetailsForm(isGuardian ? 'guardian' : 'player').controls,
    };
    // A guardian who was already known hasn't entered their relationship to the child. So the child's form asks for it.
    const [guardian] = this.guardians();
    const isRelationshipMissing = !!guardian && !guardian.relationshipToPlayer;
    if (role === 'players' && isRelationshipMissing) {
      Object.assign(controls, createRelationshipControl());
    }
    return new FormGroup(controls) as PersonForm;
  }

  private createRegistrantDetailsForm(): PersonForm {
    return this.createDetailsForm(this.isGuardian() ? 'guardian' : 'player');
  }

  private createDetailsForm(role: 'player' | 'guardian'): PersonForm {
    const { registrationSettings, countryCode } = this.club;
    const isPostcodeRequired = !!registrationSettings?.postcodeRequired;
    const mustChooseGroup = this.labels().length > 1;
    const form = new FormGroup(createDetailControls(role, isPostcodeRequired, mustChooseGroup)) as PersonForm;
    const clubCountry = countries.find(({ code }) => code === countryCode?.toUpperCase());
    form.controls.countryId?.setValue(clubCountry?.id ?? null);
    // Selects the group whose link the person has followed. They can choose another one.
    if (this.preselectedGroupId) {
      form.controls.registrationLabelIds?.setValue([this.preselectedGroupId]);
    }
    return form;
  }

  private selectableGroupIds(): Set<number> {
    return new Set(this.labels().map(({ contactLabelId }) => contactLabelId));
  }

  /** Fills in a form. Groups that no longer accept new members are left out, and have to be chosen again. */
  private fillPersonForm(form: PersonForm, person: RegistrationPerson): void {
    const selectableIds = this.selectableGroupIds();
    const groupIds = person.registrationLabelIds.filter((id) => selectableIds.has(id));
    fillForm(form, person);
    form.controls.registrationLabelIds?.setValue(groupIds);
  }

  private readPersonFromForms(forms: PersonForm[]): RegistrationPerson {
    const person = readPerson(forms, this.newPerson());
    const hasGroupField = forms.some(({ controls }) => controls.registrationLabelIds);
    const [firstGroup, ...otherGroups] = this.labels();
    if (!hasGroupField || !firstGroup || otherGroups.length) return person;

    // If the club has only one group, everybody joins it.
    const { contactLabelId } = firstGroup;
    return { ...person, registrationLabelIds: [contactLabelId], registrationLabelId: contactLabelId };
  }

  /**
   * Checks a child whom another club already knows. That club may have entered the parent's address for the child,
   * which doesn't prove anything. So the server can require a code.
   */
  private async checkKnownChild(
    child: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    const { userAccountId = 0 } = child;
    const hasContactDetails = CONTACT_FIELDS.some((field) => child[field]);
    const isProven = CONTACT_FIELDS.some((field) => this.findProvenAccount(field, child));
    if (!hasContactDetails || isProven) return child;

    const needsCode = await this.questions.needsCodeForChild(userAccountId);
    if (!needsCode) return child;

    const provenChild = await this.checkAccount(child, others);
    if (provenChild) return { ...provenChild, userAccountId };

    const createsNewAccount = await this.questions.confirmNewAccount(child);
    if (!createsNewAccount) return undefined;

    // The child also gets a new account if their details are edited later.
    this.knownChildIds.delete(child.fullName);
    return { ...child, ...NO_CONTACT_DETAILS, userAccountId: 0 };
  }

  /**
   * Looks for an existing account, and has the person prove that it is theirs. Contact details that another member of
   * the family has already proven are skipped. Returns the person with the name from their account.
   */
  private async checkAccount(
    person: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    const isProven = CONTACT_FIELDS.some((field) => this.findProvenAccount(field, person));
    if (isProven) return person;

    const uncheckedPerson = this.withUncheckedContactDetails(person, others);
    if (!uncheckedPerson.email && !uncheckedPerson.mobileNumber) return person;

    const account = await this.questions.proveAccount(uncheckedPerson);
    if (!account) return undefined;

    const { firstName = '', lastName = '' } = account;
    if (!firstName || firstGivenName(firstName) === firstGivenName(person.firstName)) {
      this.storeProvenAccount(account, uncheckedPerson);
      return person;
    }

    const isOwner = await this.questions.askIfAccountOwner(person, { firstName, lastName });
    if (isOwner === undefined) return undefined;
    if (!isOwner) return this.continueWithoutAccount(account, person, others);

    this.storeProvenAccount(account, uncheckedPerson);
    return withName(person, firstName, lastName);
  }

  /** Returns a copy of the person with only those contact details for which no account was searched yet. */
  private withUncheckedContactDetails(
    person: RegistrationPerson,
    others: RegistrationPerson[],
  ): RegistrationPerson {
    return filterContactDetails(person, (field) => {
      const contact = person[field];
      const isShared = others.some((other) => other[field] === contact);
      return !!contact && !this.accountsByContact.has(contact) && !isShared;
    });
  }

  private storeProvenAccount(foundAccount: FoundAccount, { mobileNumber, email }: RegistrationPerson): void {
    const { by: foundBy, userAccountId, userHash, firstName = '', lastName = '' } = foundAccount;
    const account = { userAccountId, userHash, firstName, lastName };
    // The search begins with the phone number. If that finds an account, the email address wasn't checked.
    if (mobileNumber) {
      this.accountsByContact.set(mobileNumber, foundBy === 'email' ? {} : account);
    }
    if (email && foundBy !== 'mobile') {
      this.accountsByContact.set(email, account);
    }
  }

  /** The account that was found belongs to somebody else, so the check continues without it. */
  private async continueWithoutAccount(
    { by: foundBy, userAccountId, userHash, firstName = '' }: FoundAccount,
    person: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    if (foundBy === 'mobile') {
      this.accountsOfOthers.push({ userAccountId, userHash, firstName, contact: '' });
      const personWithoutPhone = { ...person, mobileNumber: '', mobileObj: {} };
      return this.checkAccount(personWithoutPhone, others);
    }

    this.accountsOfOthers.push({ userAccountId, userHash, firstName, contact: person.email });
    this.accountsByContact.set(person.email, {});
    return person;
  }

  /** The proven account with this phone number or email address, unless it belongs to somebody else in the family. */
  private findProvenAccount(
    field: ContactField,
    person: RegistrationPerson,
  ): (ProvenAccount & PersonName) | undefined {
    const account = this.accountsByContact.get(person[field]);
    if (!account?.userAccountId) return undefined;

    const otherJuniors = this.players().filter((player) => player !== person && isJunior(player));
    const belongsToChild = otherJuniors.some(({ userAccountId }) => userAccountId === account.userAccountId);
    const belongsToRelative = this.everybody().some(
      (other) => other !== person && hasSameFirstName(other, account) && !hasSameFirstName(other, person),
    );
    return belongsToChild || belongsToRelative ? undefined : account;
  }

  /** Checks all accounts before the registration is sent. After a reload, people have to prove again who they are. */
  async proveAllAccounts(): Promise<boolean> {
    const family = this.everybody();
    for (const [index, person] of family.entries()) {
      const previousPeople = family.slice(0, index);
      const checkedPerson = person.userAccountId
        ? await this.checkKnownChild(person, previousPeople)
        : await this.checkAccount(person, previousPeople);
      if (!checkedPerson) return false;

      this.replacePerson(person, checkedPerson);
    }
    this.requireOwnContactDetails();
    return true;
  }

  private replacePerson(previousEntry: RegistrationPerson, newEntry: RegistrationPerson): void {
    for (const people of [this.players, this.guardians]) {
      people.update((entries) => entries.map((entry) => (entry === previousEntry ? newEntry : entry)));
    }
  }

  /** Throws an error if an adult in the family has no contact details of their own, and couldn't sign in. */
  private requireOwnContactDetails(): void {
    const person = this.everybody().find((member) => this.lacksOwnContactDetails(member));
    if (person) {
      const mayHaveNone = this.isGuardian() && this.players().includes(person);
      this.questions.throwContactError(person, mayHaveNone);
    }
  }

  /**
   * Whether an adult couldn't sign in, because they only have the contact details of somebody else. If they have none
   * at all, they need a guardian.
   */
  private lacksOwnContactDetails(person: RegistrationPerson): boolean {
    const { ownContacts, sharedWith } = this.contactDetailsOf(person);
    const hasGuardian = this.guardians().length > 0 || this.needGuardians();
    if (isJunior(person) || ownContacts.length) return false;
    return !!sharedWith || !hasGuardian;
  }

  /**
   * The first name of the person whose account has this phone number or email address, if they aren't part of the
   * registration.
   */
  private findOutsideOwnerName(contact: string): string | undefined {
    if (!contact) return undefined;

    const account = this.accountsOfOthers.find((other) => other.contact === contact);
    const isInFamily = this.everybody().some((person) => hasSameFirstName(person, account));
    return isInFamily ? undefined : account?.firstName;
  }

  /** Everybody in the registration, beginning with the person who registers. */
  private everybody(): RegistrationPerson[] {
    return this.isGuardian()
      ? [...this.guardians(), ...this.players()]
      : [...this.players(), ...this.guardians()];
  }

  /**
   * The person to whom a phone number or email address belongs if several members of the family have entered it.
   * Guardians and adults come first.
   */
  private findContactOwner(field: ContactField, contact: string): RegistrationPerson | undefined {
    if (!contact || this.findOutsideOwnerName(contact)) return undefined;

    const players = this.players();
    const adultPlayers = players.filter((player) => !isJunior(player));
    const peopleByPriority = [...this.guardians(), ...adultPlayers, ...players];
    const [registrant] = this.everybody();
    const isRegistrantJunior = !!registrant && players.includes(registrant) && isJunior(registrant);
    if (registrant && !isRegistrantJunior) {
      peopleByPriority.unshift(registrant);
    }
    return peopleByPriority.find((person) => person[field] === contact);
  }

  /**
   * The person's own contact details. If they have none, `sharedWith` is the first name of somebody who has the same
   * phone number or email address.
   */
  contactDetailsOf(person: RegistrationPerson): { ownContacts: string[]; sharedWith?: string } {
    const ownContacts: string[] = [];
    let sharedWith: string | undefined;
    for (const field of CONTACT_FIELDS) {
      const contact = person[field];
      const owner = this.findContactOwner(field, contact);
      if (owner && (owner === person || isSamePerson(owner, person))) {
        ownContacts.push(contact);
      } else {
        sharedWith ??= owner?.firstName ?? this.findOutsideOwnerName(contact);
      }
    }
    return ownContacts.length ? { ownContacts } : { ownContacts, sharedWith };
  }

  /** The registration as it is sent. Each person has their proven account and only their own contact details. */
  createRegistration(): Record<FamilyRole, RegistrationPerson[]> {
    return {
      players: this.players().map((player) => this.withOwnAccount(player)),
      guardians: this.guardians().map((guardian) => this.prepareGuardian(guardian)),
    };
  }

  /** Adds a guardian's relationship to each player, and their own place in the list if they play, too. */
  private prepareGuardian(guardian: RegistrationPerson): RegistrationPerson {
    const players = this.players();
    const preparedGuardian = this.withOwnAccount(guardian);
    const playerIndex = players.findIndex((player) => !isJunior(player) && isSamePerson(player, guardian));
    if (playerIndex >= 0) {
      preparedGuardian.plays = playerIndex;
    }
    if (!guardian.relationshipToPlayer) {
      preparedGuardian.relationships = players.map(({ relationshipToPlayer = '' }) => relationshipToPlayer);
    }
    return preparedGuardian;
  }

  /** Returns a copy of the person with their account, and without contact details that belong to somebody else. */
  private withOwnAccount(person: RegistrationPerson): RegistrationPerson {
    const isOwnContact = (field: ContactField) => {
      const owner = this.findContactOwner(field, person[field]);
      const isOwnOtherEntry = !!owner && !isJunior(person) && isSamePerson(owner, person);
      return owner === person || isOwnOtherEntry;
    };
    const preparedPerson = filterContactDetails(person, isOwnContact);
    const account = this.findAccountOf(person, isOwnContact);
    if (account) {
      preparedPerson.userAccountId = account.userAccountId;
      preparedPerson.userHash = account.userHash;
    }
    return preparedPerson;
  }

  /**
   * If the club has stored a parent's email address for a child, the child keeps the account and the parent gets the
   * address.
   */
  private findAccountOf(
    person: RegistrationPerson,
    isOwnContact: (field: ContactField) => boolean,
  ): ProvenAccount | undefined {
    for (const field of CONTACT_FIELDS) {
      const account = this.findProvenAccount(field, person);
      if (account && (isOwnContact(field) || hasSameFirstName(person, account))) return account;
    }
    return this.accountsOfOthers.find((account) => hasSameFirstName(person, account));
  }

  /** Returns to the first step, because the club's groups have changed. */
  returnToFirstStep(): void {
    this.editing.set(undefined);
    this.fillRegistrantForms();
    this.currentSlide.set(Slides.name);
  }
}

function createRegistrantNameForm(): PersonForm {
  const needsEmail = true;
  return new FormGroup(createNameControls(needsEmail)) as PersonForm;
}

function withName(person: RegistrationPerson, firstName: string, lastName: string): RegistrationPerson {
  return { ...person, firstName, lastName, fullName: fullName({ firstName, lastName }) };
}

/** Completes a player with the details that they have already entered as a guardian. */
function withGuardianDetails(player: RegistrationPerson, guardian: RegistrationPerson): RegistrationPerson {
  const { email, mobileNumber, mobileObj } = guardian;
  const gender = player.gender || guardian.gender;
  const occupation = player.address.occupation || guardian.address.occupation;
  const address = { ...player.address, occupation };
  return { ...player, email, mobileNumber, mobileObj, gender, address };
}

/** The first word of a name, to compare people who don't always use all of their first names. */
function firstGivenName(name: string): string {
  const [firstWord = ''] = name.trim().split(/\s/);
  return normaliseForSearch(firstWord);
}

function hasSameFirstName({ firstName }: PersonName, other?: PersonName): boolean {
  if (!firstName || !other?.firstName) return false;
  return firstGivenName(other.firstName) === firstGivenName(firstName);
}
