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
  detailControls,
  fillForm,
  nameControls,
  type PersonForm,
  relationControl,
  toPerson,
} from './person-form';
import { containsDuplicates, isJunior, isNamesake, isSame, unreached } from './prove-person.service';

export type Kind = 'players' | 'guardians';
type Proof = Pick<RegistrationPerson, 'userAccountId' | 'userHash'>;
type Named = Partial<Pick<RegistrationPerson, 'firstName' | 'lastName'>>;
type Contact = 'mobileNumber' | 'email';

/** Questions and messages that appear during the steps. The questions return undefined if the person cancels. */
export interface JoiningQuestions {
  isGuardian(): Promise<boolean | undefined>;
  /**
   * If the person already has an account, asks for a code to prove it. `by` tells whether the account was found by its
   * phone number or email address.
   */
  prove(person: RegistrationPerson): Promise<(Proof & Named & { by?: 'mobile' | 'email' }) | undefined>;
  /**
   * Asks whether the person is the owner of an account that has the same phone number or email address, but another
   * name.
   */
  isThem(person: RegistrationPerson, owner: Named): Promise<boolean | undefined>;
  /** Asks whether a player and a guardian with the same name are the same person. */
  isOne(person: RegistrationPerson): Promise<boolean | undefined>;
  /**
   * Throws an error, because the person needs their own phone number or email address. With `mayHaveNone`, it says that
   * both can also be left empty.
   */
  refuseContact(person: RegistrationPerson, mayHaveNone?: boolean): never;
  /**
   * If a child's phone number or email address already belongs to an account, asks whose account that is. A parent's
   * account must not become the child's.
   */
  withOwnContact(child: RegistrationPerson): Promise<RegistrationPerson | undefined>;
  /** Offers the person's children from their other club. `names` contains those who are already entered. */
  knownChild(names: string[]): Promise<Partial<RegistrationPerson> | undefined>;
  /**
   * Whether a code has to be sent to the child's own phone number or email address before their existing account can be
   * used.
   */
  needsCode(childId: number): Promise<boolean>;
  /** Asks whether to create a new account for the child, because nobody has this code. */
  goesWithout(child: RegistrationPerson): Promise<boolean>;
  /** Throws an error, because a person with this name is already entered. */
  refuseTwice(name: string): never;
}

/** The steps: 0 asks for the name, 1 for the details and 2 for the second person. Step 3 shows everybody again. */
export type Slide = 0 | 1 | 2 | 3;

/** Everything that a family has typed, but no proof of who they are. */
export interface JoiningDraft {
  /** The id of the registration to which this draft belongs. */
  uuid: string;
  isGuardian: boolean;
  adds?: Kind;
  slide: Slide;
  editing?: { type: Kind; index: number };
  registrant: RegistrationPerson;
  /** The contents of the form for the second person. */
  second?: { type: Kind; person: RegistrationPerson; isTyped: boolean };
  /** People whose details were started, but not finished. */
  begun: [Kind, RegistrationPerson][];
  players: RegistrationPerson[];
  guardians: RegistrationPerson[];
}

const empty = () => new FormGroup({}) as PersonForm;
const contacts: Contact[] = ['mobileNumber', 'email'];

/**
 * The steps of a family's registration. The registrant first enters their own details, and then those of a child or
 * guardian. The last step shows everybody, to edit, add and remove people.
 */
export class JoiningSteps {
  /** The name and the details of the person who registers. */
  readonly profileForm = signal(empty());
  readonly myDetailsForm = signal(empty());
  /** The details of the second person: a child, or a junior's guardian. */
  readonly dependantDetailsForm = signal(empty());

  readonly isGuardian = signal(false);
  readonly isDependant = signal(false);
  /**
   * Whether a player or a guardian is being added to a family that is already in the club. Undefined in other
   * registrations.
   */
  readonly adds = signal<Kind | undefined>(undefined);
  readonly currentSlide = signal<Slide>(0);
  /** The person who is being edited or added from the last step. */
  readonly editing = signal<{ type: Kind; index: number } | undefined>(undefined);
  readonly players = signal<RegistrationPerson[]>([]);
  readonly guardians = signal<RegistrationPerson[]>([]);

  /**
   * The accounts that were found by phone number or email address. The entry is empty if nobody has such an account.
   */
  private readonly proofs = new Map<string, Proof & Named>();
  /**
   * Accounts of other people that have the same phone number or email address. Clubs often store a parent's contact
   * details for a child.
   */
  private readonly lent: (Proof & { firstName: string; contact: string })[] = [];
  /** The ids of the person's own children, by name. */
  private readonly knownChildren = new Map<string, number>();
  /** People whose details were started, but not finished. The next person to be added starts with these. */
  private readonly begun = new Map<Kind, RegistrationPerson>();
  /**
   * The draft from before the person changed their answer to whether they are a guardian. It is restored if they change
   * it back.
   */
  private other?: JoiningDraft;

  readonly shownForm = computed(
    () => [this.profileForm(), this.myDetailsForm(), this.dependantDetailsForm()][this.currentSlide()],
  );
  readonly steps = computed((): Slide[] => {
    const editing = this.editing();
    if (this.adds()) return [2, 3];
    if (editing) return this.isRegistrant(editing) ? [0, 1, 3] : [2, 3];
    return this.isGuardian() ? [0, 1, 2, 3] : [0, 1, 3];
  });
  readonly needGuardianFromGroup = computed(() => {
    const strict = new Set(
      this.labels().flatMap((label) => (label.requiresGuardian ? label.contactLabelId : [])),
    );
    return this.players().some(({ registrationLabelIds }) =>
      registrationLabelIds.some((id) => strict.has(id)),
    );
  });
  readonly needGuardians = computed(
    () => !this.guardians().length && (this.needGuardianFromGroup() || this.players().some(isJunior)),
  );
  /** The adult players who can be the guardian of the others. */
  readonly couldAnswer = computed(() =>
    this.adds() || !this.needGuardians()
      ? []
      : this.players().filter((player) => !isJunior(player) && this.players().length > 1),
  );
  /** The players who still have to choose a group. */
  readonly unplaced = computed(() => {
    const offered = new Set(this.labels().map(({ contactLabelId }) => contactLabelId));
    return this.adds() === 'guardians' || !offered.size
      ? []
      : this.players().filter(
          ({ registrationLabelIds: ids }) => !ids.length || ids.some((id) => !offered.has(id)),
        );
  });

  constructor(
    private readonly club: OpenClub,
    /** The groups that accept new members. */
    readonly labels: () => RegistrationLabel[],
    /** The id of the group whose link the person has followed. */
    private readonly preferred: number | undefined,
    private readonly regObj: RegistrationObject,
    private readonly newPerson: () => RegistrationPerson,
    private readonly ask: JoiningQuestions,
  ) {
    this.isGuardian.set(regObj.registered === 'other');
    this.profileForm.set(new FormGroup(nameControls(true)) as PersonForm);
    this.myDetailsForm.set(this.detailsFor(this.isGuardian() ? 'guardian' : 'player'));
    this.dependantDetailsForm.set(this.secondPerson('player'));
  }

  /**
   * Fills in the details of a signed-in person. They can then begin with the next step: their group in this club, or a
   * child.
   */
  prefill(known: Partial<RegistrationPerson>): void {
    fillForm(this.profileForm(), known);
    fillForm(this.myDetailsForm(), known);
    const { email, mobileNumber } = this.person([this.profileForm()]);
    const { userAccountId, userHash, firstName, lastName } = known;
    for (const contact of [email, mobileNumber]) {
      if (contact) {
        this.proofs.set(contact, { userAccountId, userHash, firstName, lastName });
      }
    }
    if (this.profileForm().invalid || this.regObj.addRelative) return;

    if (this.isGuardian()) {
      this.keepRegistrant();
      this.openSecond('players', -1);
    }
    this.currentSlide.set(this.isGuardian() ? 2 : 1);
  }

  draft(): JoiningDraft {
    const [slide, form] = [this.currentSlide(), this.dependantDetailsForm()];
    const type: Kind = this.isDependant() ? 'guardians' : 'players';
    return {
      uuid: this.regObj.uuid,
      isGuardian: this.isGuardian(),
      adds: this.adds(),
      slide,
      editing: this.editing(),
      registrant: this.person([this.profileForm(), this.myDetailsForm()]),
      ...((slide === 2 || form.dirty) && {
        second: { type, person: this.person([form]), isTyped: form.dirty },
      }),
      begun: [...this.begun],
      players: this.players(),
      guardians: this.guardians(),
    };
  }

  /**
   * Restores a draft. In the same registration, the person continues where they were. In a new one, the fields are only
   * filled in.
   */
  resume(draft: JoiningDraft): void {
    const { uuid, adds, isGuardian, registrant, editing, slide } = draft;
    if (adds !== this.adds()) return;

    if (!adds) {
      for (const form of [this.profileForm(), this.myDetailsForm()]) {
        this.fill(form, registrant);
      }
    }
    if (isGuardian !== this.isGuardian()) {
      this.other = draft;
      return;
    }

    const isSame = uuid === this.regObj.uuid;
    this.takeFamily(draft, isSame);
    if (!isSame) return;

    this.editing.set(editing);
    this.currentSlide.set(slide);
  }

  private takeFamily({ players, guardians, begun, second, editing }: JoiningDraft, isSame: boolean): void {
    this.players.set(players);
    this.guardians.set(guardians);
    for (const [type, person] of begun) {
      this.begun.set(type, person);
    }
    if (!second) return;

    const { type, person, isTyped } = second;
    if (isSame || (!editing && isTyped)) {
      this.openSecond(type, editing?.index ?? 0);
      this.fill(this.dependantDetailsForm(), person);
      if (isTyped) {
        this.dependantDetailsForm().markAsDirty();
      }
    } else if (editing && isTyped && !this[type]()[editing.index]) {
      this.begun.set(type, person);
    }
  }

  /** Begins with a family that is already in the club, to add one person. */
  startFamily(): void {
    const { addUser, players } = this.regObj;
    this.adds.set(addUser ? 'guardians' : 'players');
    this.players.set(players);
    if (addUser) {
      this.lendOwnAccount();
    } else {
      this.keepRegistrant();
    }
    this.editUser(addUser ? 'guardians' : 'players', -1);
  }

  /**
   * The signed-in parent isn't part of this registration. If the other parent has the same email address, they must not
   * get this account.
   */
  private lendOwnAccount(): void {
    for (const [contact, { firstName = '', ...proof }] of this.proofs) {
      if (proof.userAccountId) {
        this.lent.push({ ...proof, firstName, contact });
      }
      this.proofs.set(contact, {});
    }
  }

  isFirstStep(): boolean {
    const slide = this.currentSlide();
    if (!this.adds()) return slide === 0 && !this.editing();
    return slide === 3 || this.players().length + this.guardians().length < 2;
  }

  stepBack(): void {
    const slide = this.currentSlide();
    const before = this.steps()[this.steps().indexOf(slide) - 1];
    if (this.editing() && before === undefined) return this.cancel();
    if (before === 2) {
      this.openSecond('players', 0);
    }
    this.currentSlide.set(before ?? 0);
  }

  async next(): Promise<void> {
    const slide = this.currentSlide();
    if (slide === 0) return this.afterName();
    if (slide === 1) return this.afterDetails();
    if (slide === 2) return this.afterSecond();
  }

  private async afterName(): Promise<void> {
    const registrant = this.person([this.profileForm()]);
    const others = this.editing() ? this.family().filter((_, place) => place > 0) : [];
    const proven = await this.checkUser(registrant, others);
    const checked = proven && (await this.asKnown(proven));
    if (!checked) return;

    this.correct(this.profileForm(), registrant, checked);
    if (this.regObj.registered !== 'other' && !this.editing()) {
      const isGuardian = await this.ask.isGuardian();
      if (isGuardian === undefined) return;
      this.setGuardian(isGuardian);
    }
    this.currentSlide.set(1);
  }

  private async afterDetails(): Promise<void> {
    this.keepRegistrant();
    const [registrant] = this.players();
    if (!this.isGuardian() && registrant && this.isLockedOut(registrant)) {
      this.currentSlide.set(0);
      this.ask.refuseContact(registrant);
    }
    const isBegun = this.dependantDetailsForm().dirty;
    const isNext = this.isGuardian() && !this.editing() && (isBegun || !this.players().length);
    if (!isNext) return this.summary();

    this.isDependant.set(false);
    this.currentSlide.set(2);
    if (!isBegun) {
      await this.offerChild();
    }
  }

  private async afterSecond(): Promise<void> {
    const type: Kind = this.isDependant() ? 'guardians' : 'players';
    const typed = await this.joined(type, this.person([this.dependantDetailsForm()]));
    if (!typed) return;

    const index = this.editing()?.index ?? 0;
    const before = this[type]()[index];
    const others = this.family().filter((person) => person !== before);
    const sameKind = this[type]().filter((person) => person !== before);
    const isTwice =
      type === 'players'
        ? containsDuplicates([...sameKind, typed]) >= 0
        : sameKind.some((other) => isSame(other, typed));
    if (isTwice) {
      this.ask.refuseTwice(typed.fullName);
    }
    if (type === 'guardians') {
      this.completePlayer(typed);
    }

    const userAccountId = type === 'players' ? this.knownChildren.get(typed.fullName) : undefined;
    const person = type === 'guardians' || userAccountId ? typed : await this.withOwnContact(typed, others);
    if (!person) return;

    const checked = userAccountId
      ? await this.checkKnown({ ...person, userAccountId }, others)
      : await this.checkUser(person, others);
    if (!checked) return;

    this.correct(this.dependantDetailsForm(), person, checked);
    const known = this[type]();
    this[type].set([...known.slice(0, index), checked, ...known.slice(index + 1)]);
    if (this.isLockedOut(checked)) {
      this[type].set(known);
      this.ask.refuseContact(checked, type === 'players' && this.isGuardian());
    }
    this.summary();
  }

  /**
   * If the name differs from that of the proven account, asks whether this is the same person. Anybody else has to use
   * their own contact details.
   */
  private async asKnown(person: RegistrationPerson): Promise<RegistrationPerson | undefined> {
    const own = contacts.map((name) => this.proofs.get(person[name])).find((proof) => proof?.userAccountId);
    const { firstName = '', lastName = '' } = own ?? {};
    if (!firstName || firstWord(firstName) === firstWord(person.firstName)) return person;

    const isThem = await this.ask.isThem(person, { firstName, lastName });
    if (isThem === false) {
      this.ask.refuseContact(person);
    }
    return isThem
      ? { ...person, firstName, lastName, fullName: fullName({ firstName, lastName }) }
      : undefined;
  }

  /**
   * Updates the form after the account was checked. A phone number or email address that belongs to somebody else is
   * removed.
   */
  private correct(form: PersonForm, typed: RegistrationPerson, checked: RegistrationPerson): void {
    const { firstName, lastName, email, phone } = form.controls;
    if (typed.fullName !== checked.fullName) {
      firstName?.setValue(checked.firstName);
      lastName?.setValue(checked.lastName);
    }
    const lost = contacts.filter((name) => typed[name] && !checked[name]);
    if (lost.includes('email')) {
      email?.setValue('');
    }
    if (lost.includes('mobileNumber')) {
      phone?.setValue(null);
    }
    if (lost.length && form.invalid) {
      this.ask.refuseContact(typed);
    }
  }

  /**
   * Asks whether an adult player and a guardian with the same name are the same person. Their contact details then only
   * have to be entered once.
   */
  private async joined(type: Kind, typed: RegistrationPerson): Promise<RegistrationPerson | undefined> {
    const pairs =
      type === 'players'
        ? this.guardians().map((guardian) => ({ player: typed, guardian }))
        : this.players().map((player) => ({ player, guardian: typed }));
    const pair = pairs.find(
      ({ player, guardian }) =>
        !isJunior(player) && !contacts.some((name) => player[name]) && isNamesake(player, guardian),
    );
    if (!pair || this.adds()) return typed;

    const isOne = await this.ask.isOne(typed);
    if (!isOne) return isOne === false ? typed : undefined;

    const { email, mobileNumber, mobileObj, gender, address } = pair.guardian;
    const { player } = pair;
    const occupation = player.address.occupation || address.occupation;
    const whole = {
      ...player,
      email,
      mobileNumber,
      mobileObj,
      gender: player.gender || gender,
      address: { ...player.address, occupation },
    };
    if (type === 'players') return whole;

    this.players.update((players) => players.map((one) => (one === player ? whole : one)));
    return typed;
  }

  /** Copies missing contact details from a guardian to their own entry as a player. */
  private completePlayer(guardian: RegistrationPerson): void {
    this.players.update((players) =>
      players.map((player) => {
        if (isJunior(player) || !isSame(player, guardian)) return player;
        const { email, mobileNumber, mobileObj } = guardian;
        return {
          ...player,
          ...(!player.email && { email }),
          ...(!player.mobileNumber && { mobileNumber, mobileObj }),
        };
      }),
    );
  }

  /** Offers the person's children from their other club, so that their details don't have to be typed again. */
  async offerChild(): Promise<void> {
    if (this.adds()) return;

    const names = this.players().map(({ firstName }) => firstName);
    const child = await this.ask.knownChild(names);
    if (!child) return;

    this.knownChildren.set(fullName(child), child.userAccountId ?? 0);
    fillForm(this.dependantDetailsForm(), child);
  }

  /**
   * Changes whether the person registers as a guardian. What they have entered so far is kept, in case they change it
   * back.
   */
  private setGuardian(isGuardian: boolean): void {
    if (isGuardian) {
      this.regObj.registered = 'other';
    }
    if (isGuardian === this.isGuardian()) return;

    const [before, other] = [this.draft(), this.other];
    this.other = before;
    this.isGuardian.set(isGuardian);
    this.players.set([]);
    this.guardians.set([]);
    this.myDetailsForm.set(this.detailsFor(isGuardian ? 'guardian' : 'player'));
    fillForm(this.myDetailsForm(), before.registrant);
    if (other?.isGuardian !== isGuardian) return;

    fillForm(this.myDetailsForm(), other.registrant);
    this.takeFamily(other, false);
  }

  private keepRegistrant(): void {
    const registrant = this.person([this.profileForm(), this.myDetailsForm()]);
    const kept = this.isGuardian() ? this.guardians : this.players;
    kept.update((people) => [registrant, ...people.slice(1)]);
  }

  private summary(): void {
    this.editing.set(undefined);
    this.dependantDetailsForm().markAsPristine();
    this.currentSlide.set(3);
  }

  /** Discards the changes to a person. The details of a new person are kept for later. */
  private cancel(): void {
    const editing = this.editing();
    const form = this.dependantDetailsForm();
    if (editing && this.isRegistrant(editing)) {
      this.showRegistrant();
    } else if (editing && form.dirty && !this[editing.type]()[editing.index]) {
      this.begun.set(editing.type, this.person([form]));
    }
    this.summary();
  }

  /** Edits the person with this index, or adds a new one if it is -1. */
  editUser(type: Kind, index: number): void {
    const editing = { type, index: index < 0 ? this[type]().length : index };
    this.editing.set(editing);
    if (this.isRegistrant(editing)) {
      this.showRegistrant();
      this.currentSlide.set(0);
      return;
    }
    this.openSecond(type, index);
    this.currentSlide.set(2);
  }

  /** Adds an adult player as the guardian of the others. Only the relationship is still missing. */
  answers(player: RegistrationPerson): void {
    this.begun.delete('guardians');
    this.editUser('guardians', -1);
    fillForm(this.dependantDetailsForm(), player);
  }

  /** Whether a person can be edited. People who are already in the club can't. */
  mayEdit(type: Kind, index: number): boolean {
    const adds = this.adds();
    if (adds === 'guardians') return type === 'guardians';
    return adds !== 'players' || type === 'players' || index > 0;
  }

  mayRemove(type: Kind, index: number): boolean {
    return this.mayEdit(type, index) && !this.isRegistrant({ type, index });
  }

  remove(type: Kind, index: number): void {
    this[type].update((known) => known.filter((_, place) => place !== index));
  }

  private isRegistrant({ type, index }: { type: Kind; index: number }): boolean {
    return !this.adds() && index === 0 && (type === 'guardians') === this.isGuardian();
  }

  private showRegistrant(): void {
    const [registrant] = this.family();
    const [name, details] = [
      new FormGroup(nameControls(true)) as PersonForm,
      this.detailsFor(this.isGuardian() ? 'guardian' : 'player'),
    ];
    if (registrant) {
      for (const form of [name, details]) {
        this.fill(form, registrant);
      }
    }
    this.profileForm.set(name);
    this.myDetailsForm.set(details);
  }

  private openSecond(type: Kind, index: number): void {
    this.isDependant.set(type === 'guardians');
    const { controls } = this.secondPerson(type === 'guardians' ? 'guardian' : 'player');
    // A guardian who was already known hasn't entered their relationship to the child. So the child's form asks for it.
    const [first, guardian] = [this.players()[0], this.guardians()[0]];
    const asksRelation = type === 'players' && !!guardian && !guardian.relationshipToPlayer;
    const form = new FormGroup({ ...controls, ...(asksRelation && relationControl()) }) as PersonForm;
    const known = this[type]()[index];
    // Brothers and sisters usually have the same last name, even in countries where people have two.
    const sibling = known || type === 'guardians' ? undefined : this.players().filter(isJunior).at(-1);
    if (sibling) {
      form.controls.lastName?.setValue(sibling.lastName);
    }
    if (known) {
      this.fill(form, known);
    } else if (type === 'guardians' && first?.countryId) {
      form.controls.countryId?.setValue(first.countryId);
    }
    const begun = known ? undefined : this.begun.get(type);
    if (begun) {
      this.fill(form, begun);
      form.markAsDirty();
      this.begun.delete(type);
    }
    this.dependantDetailsForm.set(form);
  }

  private detailsFor(role: 'player' | 'guardian'): PersonForm {
    const { registrationSettings, countryCode } = this.club;
    const form = new FormGroup(
      detailControls(role, !!registrationSettings?.postcodeRequired, this.labels().length > 1),
    ) as PersonForm;
    const country = countries.find(({ code }) => code === countryCode?.toUpperCase());
    form.controls.countryId?.setValue(country?.id ?? null);
    // Selects the group whose link the person has followed. They can choose another one.
    if (this.preferred) {
      form.controls.registrationLabelIds?.setValue([this.preferred]);
    }
    return form;
  }

  /** Fills in a form. Groups that are no longer offered are left out, and have to be chosen again. */
  private fill(form: PersonForm, person: RegistrationPerson): void {
    const offered = new Set(this.labels().map(({ contactLabelId }) => contactLabelId));
    fillForm(form, person);
    form.controls.registrationLabelIds?.setValue(person.registrationLabelIds.filter((id) => offered.has(id)));
  }

  private secondPerson(role: 'player' | 'guardian'): PersonForm {
    const isGuardian = role === 'guardian';
    const names = nameControls(isGuardian, isGuardian);
    return new FormGroup({ ...names, ...this.detailsFor(role).controls }) as PersonForm;
  }

  private person(forms: PersonForm[]): RegistrationPerson {
    const person = toPerson(forms, this.newPerson());
    const [only, ...more] = this.labels();
    if (!only || more.length || !forms.some(({ controls }) => controls.registrationLabelIds)) return person;
    const { contactLabelId } = only;
    return { ...person, registrationLabelIds: [contactLabelId], registrationLabelId: contactLabelId };
  }

  private async withOwnContact(
    child: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    const before = this.players()[this.editing()?.index ?? 0];
    const isSettled = (name: Contact) =>
      !child[name] || child[name] === before?.[name] || others.some((other) => other[name] === child[name]);
    return contacts.every(isSettled) ? child : this.ask.withOwnContact(child);
  }

  /**
   * Checks a child whom another club already knows. That club may have entered the parent's address for the child,
   * which doesn't prove anything. So the server can require a code.
   */
  private async checkKnown(
    child: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    const { userAccountId = 0 } = child;
    const isOpen =
      contacts.some((name) => child[name]) && !contacts.some((name) => this.accountBy(name, child));
    if (!isOpen || !(await this.ask.needsCode(userAccountId))) return child;

    const proven = await this.checkUser(child, others);
    if (proven) return { ...proven, userAccountId };
    if (!(await this.ask.goesWithout(child))) return undefined;

    // This also applies if the child is edited later.
    this.knownChildren.delete(child.fullName);
    return { ...child, ...unreached, userAccountId: 0 };
  }

  /**
   * Looks for an existing account, and has the person prove that it is theirs. Contact details that another member of
   * the family has already proven are skipped. Returns the person with the name from their account.
   */
  private async checkUser(
    person: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    const { mobileNumber, email } = person;
    if (contacts.some((name) => this.accountBy(name, person))) return person;

    const isOpen = (name: Contact) =>
      !!person[name] &&
      !this.proofs.has(person[name]) &&
      !others.some((other) => other[name] === person[name]);
    const asked = {
      ...person,
      ...(!isOpen('email') && { email: '' }),
      ...(!isOpen('mobileNumber') && { mobileNumber: '', mobileObj: {} }),
    };
    if (!asked.email && !asked.mobileNumber) return person;

    const proof = await this.ask.prove(asked);
    if (!proof) return undefined;

    const { by, userAccountId, userHash, firstName = '', lastName = '' } = proof;
    const isNamed = !firstName || firstWord(firstName) === firstWord(person.firstName);
    const isThem = isNamed || (await this.ask.isThem(person, { firstName, lastName }));
    if (isThem === undefined) return undefined;
    if (!isThem) {
      const isMobile = by === 'mobile';
      this.lent.push({ userAccountId, userHash, firstName, contact: isMobile ? '' : email });
      if (isMobile) return this.checkUser({ ...person, mobileNumber: '', mobileObj: {} }, others);
      this.proofs.set(email, {});
      return person;
    }

    // The search begins with the phone number. If that finds an account, the email address wasn't checked.
    const known = { userAccountId, userHash, firstName, lastName };
    if (asked.mobileNumber) {
      this.proofs.set(mobileNumber, by === 'email' ? {} : known);
    }
    if (asked.email && by !== 'mobile') {
      this.proofs.set(email, known);
    }
    if (isNamed) return person;
    return { ...person, firstName, lastName, fullName: fullName({ firstName, lastName }) };
  }

  /** The proven account with this phone number or email address, unless it belongs to somebody else in the family. */
  private accountBy(name: Contact, person: RegistrationPerson): (Proof & Named) | undefined {
    const known = this.proofs.get(person[name]);
    if (!known?.userAccountId) return undefined;
    const isChilds = this.players().some(
      (player) => player !== person && isJunior(player) && player.userAccountId === known.userAccountId,
    );
    const isNamesakes = this.family().some(
      (other) => other !== person && isNamed(other, known) && !isNamed(other, person),
    );
    return isChilds || isNamesakes ? undefined : known;
  }

  /** Checks all accounts before the registration is sent. After a reload, people have to prove again who they are. */
  async proveAll(): Promise<boolean> {
    const family = this.family();
    for (const [place, person] of family.entries()) {
      const others = family.slice(0, place);
      const checked = await (person.userAccountId
        ? this.checkKnown(person, others)
        : this.checkUser(person, others));
      if (!checked) return false;
      for (const people of [this.players, this.guardians]) {
        people.update((known) => known.map((one) => (one === person ? checked : one)));
      }
    }
    const lockedOut = this.family().find((person) => this.isLockedOut(person));
    if (lockedOut) {
      this.ask.refuseContact(lockedOut, this.isGuardian() && this.players().includes(lockedOut));
    }
    return true;
  }

  /**
   * Whether an adult couldn't sign in, because they only have the contact details of somebody else. If they have none
   * at all, they need a guardian.
   */
  private isLockedOut(person: RegistrationPerson): boolean {
    const { own, through } = this.reached(person);
    const isInCare = this.guardians().length > 0 || this.needGuardians();
    return !isJunior(person) && !own.length && (!!through || !isInCare);
  }

  /**
   * The first name of the person whose account has this phone number or email address, if they aren't part of the
   * registration.
   */
  private lenderOf(contact: string): string | undefined {
    const lender = contact ? this.lent.find((known) => known.contact === contact) : undefined;
    return this.family().some((person) => isNamed(person, lender)) ? undefined : lender?.firstName;
  }

  /** Everybody in the registration, beginning with the person who registers. */
  private family(): RegistrationPerson[] {
    return this.isGuardian()
      ? [...this.guardians(), ...this.players()]
      : [...this.players(), ...this.guardians()];
  }

  /**
   * The person to whom a phone number or email address belongs if several members of the family have entered it.
   * Guardians and adults come first.
   */
  private owner(name: Contact, value: string): RegistrationPerson | undefined {
    if (!value || this.lenderOf(value)) return undefined;
    const [registrant] = this.family();
    const first =
      registrant && !(this.players().includes(registrant) && isJunior(registrant)) ? [registrant] : [];
    const grownUp = this.players().filter((player) => !isJunior(player));
    return [...first, ...this.guardians(), ...grownUp, ...this.players()].find(
      (person) => person[name] === value,
    );
  }

  /**
   * The person's own contact details. If they have none, `through` is the first name of the person who has the same
   * ones.
   */
  reached(person: RegistrationPerson): { own: string[]; through?: string } {
    const own: string[] = [];
    let through: string | undefined;
    for (const name of contacts) {
      const owner = this.owner(name, person[name]);
      if (owner && (owner === person || isSame(owner, person))) {
        own.push(person[name]);
      } else {
        through ??= owner?.firstName ?? this.lenderOf(person[name]);
      }
    }
    return own.length ? { own } : { own, through };
  }

  /** The registration as it is sent. Each person has their proven account and only their own contact details. */
  registration(): Record<Kind, RegistrationPerson[]> {
    const [players, guardians] = [this.players(), this.guardians()];
    const keep = (person: RegistrationPerson): RegistrationPerson => {
      const isOwn = (name: Contact) => {
        const owner = this.owner(name, person[name]);
        return owner === person || (!!owner && !isJunior(person) && isSame(owner, person));
      };
      // If the club has stored a parent's email address for a child, the child keeps the account and the parent gets
      // the address.
      const proof =
        contacts
          .map((name) => ({ isOwn: isOwn(name), known: this.accountBy(name, person) }))
          .find(({ isOwn, known }) => known && (isOwn || isNamed(person, known)))?.known ??
        this.lent.find((known) => isNamed(person, known));
      return {
        ...person,
        ...(!isOwn('email') && { email: '' }),
        ...(!isOwn('mobileNumber') && { mobileNumber: '', mobileObj: {} }),
        ...(proof && { userAccountId: proof.userAccountId, userHash: proof.userHash }),
      };
    };
    const relationships = players.map(({ relationshipToPlayer = '' }) => relationshipToPlayer);
    return {
      players: players.map(keep),
      guardians: guardians.map((guardian) => {
        const plays = players.findIndex((player) => !isJunior(player) && isSame(player, guardian));
        return {
          ...keep(guardian),
          ...(plays >= 0 && { plays }),
          ...(!guardian.relationshipToPlayer && { relationships }),
        };
      }),
    };
  }

  /** Returns to the first step, because the club's groups have changed. */
  beginAgain(): void {
    this.editing.set(undefined);
    this.showRegistrant();
    this.currentSlide.set(0);
  }
}

/** The first word of a name, to compare people who don't always use all of their first names. */
const firstWord = (name: string) => normaliseForSearch(name.trim().split(/\s/)[0]!);

const isNamed = ({ firstName }: RegistrationPerson, other?: Named) =>
  !!other?.firstName && firstWord(other.firstName) === firstWord(firstName);
