/*
 * Runs whole registrations through JoiningSteps, with stubs answering the questions, and checks
 * what would be sent at the end. Each test gets fresh steps from begin() and then calls type(),
 * which fills in the form of the current step and continues, so the order of the calls decides
 * which form the answers land in. Slides 0 and 1 hold the name and details of the person who
 * registers, slide 2 another person, and slide 3 follows when the entries are complete.
 * Expectations on `family` look at the entries themselves, while createRegistration() shows who
 * ends up with which account and contact details.
 */
import { parsePhone } from '@app/shared/data/phone-value';
import type {
  OpenClub,
  RegistrationLabel,
  RegistrationObject,
  RegistrationPerson,
} from '@common/wire/registration';
import { expect, it, vi } from 'vitest';
import type { JoiningQuestions } from './joining-questions';
import { JoiningSteps } from './joining-steps';
import type { PersonForm } from './person-form';

/**
 * Two groups, so that a group has to be chosen: with only one, everybody would be put in it.
 * Neither requires a guardian, so by default only juniors need one.
 */
const [otters, seniors] = [
  { contactLabelId: 7, name: 'Under 12 Otters', depthIndex: 0 },
  { contactLabelId: 8, name: 'Seniors', depthIndex: 0 },
];
/**
 * begin() hands out this same object for every new person. Code that wrote into it instead of
 * copying it would carry one person's answers over to the next, and into other tests.
 */
const nobody = { address: { addressBookId: 1 } } as RegistrationPerson;
/**
 * Birth dates count back from the current year, so that the child stays a child whenever the tests
 * run. Depending on whether 7 March has passed, the child is 10 or 11 and the adult 39 or 40.
 */
const year = new Date().getFullYear();
const [child, adult] = [`${year - 11}-3-7`, `${year - 40}-3-7`];

/**
 * Starts a registration with answers that let it run through without conflicts. Options that
 * aren't named here are collected in `answers` and replace the stub of the same name. The stubs
 * are made anew on each call, so their call counts start at zero unless a test passes in its own
 * spy.
 */
function begin({
  registered = 'other' as 'other' | 'myself',
  labels = [otters, seniors] as RegistrationLabel[],
  uuid = 'here',
  family = {} as Partial<RegistrationObject>,
  ...answers
}: Partial<JoiningQuestions> & {
  /**
   * With 'other', the first person becomes a guardian. With 'myself' they become a player, unless
   * `askIfGuardian` answers true.
   */
  registered?: 'other' | 'myself';
  labels?: RegistrationLabel[];
  /**
   * Identifies the registration. A draft that is restored under the same value continues where it
   * stopped; under another value it only fills in the earlier answers, and the steps start from
   * the beginning.
   */
  uuid?: string;
  family?: Partial<RegistrationObject>;
} = {}) {
  // An empty object from `proveAccount` means that no account was found. That differs from
  // undefined, which stands for a person who cancelled.
  const ask = {
    askIfGuardian: vi.fn(async () => false),
    proveAccount: vi.fn<JoiningQuestions['proveAccount']>(async () => ({})),
    askWhoseContactDetails: vi.fn(async (person: RegistrationPerson) => person),
    // No child is known from another club, so children have to be typed in unless a test replaces
    // this.
    askForKnownChild: async () => undefined,
    needsCodeForChild: async () => false,
    // Matters only when a code was needed for a child's existing account and nobody entered it.
    confirmNewAccount: async () => true,
    askIfAccountOwner: vi.fn(async () => true),
    askIfGuardianPlays: vi.fn(async () => true),
    // The ending tells the two cases apart: 'Joe needs their own' if contact details are required,
    // and 'Joe needs their own, or none' if the fields may stay empty. Tests that match /own$/
    // therefore also check that `mayHaveNone` wasn't set.
    throwContactError: ({ firstName }: RegistrationPerson, mayHaveNone?: boolean) => {
      throw new Error(`${firstName} needs their own${mayHaveNone ? ', or none' : ''}`);
    },
    throwDuplicateError: (name: string) => {
      throw new Error(name);
    },
    ...answers,
  };
  // The lower case is deliberate enough to work: the country lookup converts the code to upper
  // case. Without registration settings, the postcode stays optional.
  const club = { countryCode: 'gb' } as OpenClub;
  // `family` is spread last, so that it can replace the empty lists, for example with a child who
  // is already in the club.
  const regObj = { uuid, registered, players: [], guardians: [], playerGuardianIndex: 0, ...family };
  const steps = new JoiningSteps(
    club,
    () => labels,
    undefined,
    regObj,
    () => nobody,
    ask,
  );
  return { steps, ask };
}

/** Fills in the current step and continues. */
async function type(steps: JoiningSteps, typed: Record<string, unknown>): Promise<void> {
  const form = steps.currentForm() as PersonForm;
  // Phone numbers are typed the British way, so '07700 900123' is registered as '+447700900123'.
  // If none is typed, null goes into the form, so an edit that needs the number has to pass it
  // again.
  const phone = typeof typed['phone'] === 'string' ? parsePhone(typed['phone'], 'GB') : null;
  // patchValue() skips keys for which the form has no control. That is why the last name and phone
  // can be passed at every step, even where only details are asked. The parsed phone comes last to
  // replace the raw text.
  form.patchValue({ lastName: 'Ruiz', ...typed, phone });
  // patchValue() leaves a form pristine, whereas a person's typing makes it dirty, so this has to
  // be set by hand.
  form.markAsDirty();
  // Errors from the steps reject this promise, which lets tests expect them from type() itself.
  await steps.goToNextStep();
}

const email = 'family@people.example';
const names = (people: RegistrationPerson[]) => people.map(({ firstName }) => firstName);
/**
 * Reduces people to their name, email address and phone number. In a created registration, contact
 * details that went to somebody else show up as empty strings.
 */
const reached = (people: RegistrationPerson[]) =>
  people.map((person) => [person.firstName, person.email, person.mobileNumber]);

it('registers a family of four who share one email address, go back and change their answers', async () => {
  const { steps } = begin();
  await type(steps, { firstName: 'Ana', email });
  await type(steps, { relationshipToPlayer: 'Mother' });
  await type(steps, { firstName: 'Leo', email, dob: child, registrationLabelIds: [7] });
  expect(steps.currentSlide()).toBe(3);
  // Going back passes through each slide in turn, and none of the answers is lost on the way.
  for (const slide of [2, 1, 0]) {
    steps.stepBack();
    expect(steps.currentSlide()).toBe(slide);
  }
  await type(steps, { email });
  // Two moves lead from slide 0 to slide 3, by way of the details on slide 1. Slide 2 is skipped
  // because Leo has already been entered, and he must not be added a second time.
  await steps.goToNextStep();
  expect([steps.currentSlide(), ...names(steps.family.players())]).toEqual([3, 'Leo']);

  steps.editUser('players', -1);
  // Has to be checked before type(), which would fill in the same last name itself. Here it comes
  // from Leo, the last junior in the list.
  expect(steps.currentForm()?.value.lastName).toBe('Ruiz');
  await type(steps, { firstName: 'Mia', email, dob: child, registrationLabelIds: [8] });
  steps.editUser('players', -1);
  await type(steps, { firstName: 'Neighbour', email, dob: child, registrationLabelIds: [8] });
  // The players are Leo (0), Mia (1) and the neighbour (2) at this point.
  steps.family.removePerson('players', 2);
  steps.editUser('guardians', -1);
  await type(steps, { firstName: 'Joe', email, phone: '07700 900123', relationshipToPlayer: 'Father' });

  const { players, guardians } = steps.accounts.createRegistration();
  // Ana was first with the email address and keeps it. Joe typed it too, but is left with his own
  // phone number, and the children with nothing.
  expect(reached([...guardians, ...players])).toEqual([
    ['Ana', email, ''],
    ['Joe', '', '+447700900123'],
    ['Leo', '', ''],
    ['Mia', '', ''],
  ]);
  expect(players.map(({ registrationLabelIds }) => registrationLabelIds)).toEqual([[7], [8]]);
  // Leo's form contained the email address, but it counts as Ana's, so he has no contact details
  // of his own.
  expect(steps.accounts.contactDetailsOf(steps.family.players()[0]!)).toEqual({
    ownContacts: [],
    sharedWith: 'Ana',
  });
  // Ana registers the family as its first guardian, and the registrant can't be removed. Joe, at
  // index 1, can.
  expect([steps.family.canRemove('guardians', 0), steps.family.canRemove('guardians', 1)]).toEqual([
    false,
    true,
  ]);
});

it('restores what was typed when the page was closed, and asks the parent for a new code', async () => {
  const before = begin().steps;
  await type(before, { firstName: 'Ana', email, phone: '07700 900123' });
  await type(before, { relationshipToPlayer: 'Mother' });
  const form = before.currentForm() as PersonForm;
  // Patched without continuing, so Leo exists only in the open form and not yet among the players.
  // His last name is still missing.
  form.patchValue({ firstName: 'Leo', dob: child, registrationLabelIds: [7] });
  form.markAsDirty();

  const { steps, ask } = begin({ uuid: 'begun anew' });
  // Drafts are stored as JSON, so the round trip makes sure that nothing in them depends on
  // surviving as a live object.
  steps.restoreDraft(JSON.parse(JSON.stringify(before.createDraft())));
  await steps.goToNextStep();
  // `ask` belongs to the second registration, so this one call shows that the proof from before
  // wasn't simply reused.
  expect(ask.proveAccount).toHaveBeenCalledOnce();
  await steps.goToNextStep();
  expect(steps.currentForm()?.value).toMatchObject({ firstName: 'Leo', registrationLabelIds: [7] });
  await type(steps, { lastName: 'Ruiz' });
  expect([steps.currentSlide(), ...names(steps.family.players())]).toEqual([3, 'Leo']);

  // Leo's group 7 no longer accepts members here. He is still restored as a player, but has to
  // choose a group again.
  const again = begin({ labels: [seniors], uuid: 'once more' }).steps;
  again.restoreDraft(JSON.parse(JSON.stringify(steps.createDraft())));
  await again.goToNextStep();
  await again.goToNextStep();
  expect([
    again.currentSlide(),
    ...names(again.family.players()),
    again.family.playersWithoutGroup().length,
  ]).toEqual([3, 'Leo', 1]);
  expect(reached(again.family.guardians())).toEqual([['Ana', email, '+447700900123']]);
});

it('continues with the second child after a reload, and checks the account again before sending', async () => {
  const hers = { by: 'email' as const, userAccountId: 5, userHash: 'hers', firstName: 'Ana' };
  // Finds the account by email address only, so the children, who are entered without one, never
  // match it.
  const prove = vi.fn(async (person: RegistrationPerson) => (person.email ? hers : {}));
  const before = begin({ registered: 'myself', askIfGuardian: async () => true, proveAccount: prove }).steps;
  await type(before, { firstName: 'Ana', email });
  await type(before, { relationshipToPlayer: 'Mother' });
  await type(before, { firstName: 'Leo', dob: child, registrationLabelIds: [7] });
  before.editUser('players', -1);
  before.currentForm()?.patchValue({ firstName: 'Mia' });
  before.currentForm()?.markAsDirty();
  const draft = JSON.parse(JSON.stringify(before.createDraft()));

  // The uuid is the same as before, so the draft continues at Mia's form. `registered` is left at
  // its default, and Ana still comes back as the guardian.
  const { steps } = begin({ proveAccount: prove });
  steps.restoreDraft(draft);
  expect([steps.currentSlide(), steps.currentForm()?.value.firstName]).toEqual([2, 'Mia']);
  // Her unfinished entry is still there after going back to the others.
  steps.stepBack();
  expect([steps.currentSlide(), ...names(steps.family.players())]).toEqual([3, 'Leo']);
  // Adding a new person opens Mia's unfinished entry again. Her first name isn't typed below, so
  // it can only come from there.
  steps.editUser('players', -1);
  await type(steps, { dob: child, registrationLabelIds: [7] });
  expect(names(steps.family.players())).toEqual(['Leo', 'Mia']);
  // The elements are evaluated in order, so the accounts have been proven before the registration
  // is created from them.
  expect([
    await steps.accounts.proveAllAccounts(),
    steps.accounts.createRegistration().guardians[0]?.userAccountId,
  ]).toEqual([true, 5]);

  // In a new registration, the earlier answers are filled in.
  const anew = begin({
    registered: 'myself',
    askIfGuardian: async () => true,
    uuid: 'anew',
    proveAccount: prove,
  }).steps;
  anew.restoreDraft(draft);
  await anew.goToNextStep();
  await anew.goToNextStep();
  // Only Leo is among the players, because Mia's entry was never finished.
  expect([anew.currentSlide(), ...names(anew.family.players())]).toEqual([3, 'Leo']);
});

it('doesn’t assign somebody’s account to a relative with the same phone number', async () => {
  // The account is found by phone number but carries Joe's name, so Ana is asked whether she is
  // its owner.
  const joes = {
    by: 'mobile' as const,
    userAccountId: 5,
    userHash: 'his',
    firstName: 'Joe',
    lastName: 'Ruiz',
  };
  const isThem = vi.fn(async () => false);
  const { steps } = begin({
    proveAccount: async ({ mobileNumber }: RegistrationPerson) => (mobileNumber ? joes : {}),
    askIfAccountOwner: isThem,
  });
  await type(steps, { firstName: 'Ana', email, phone: '07700 900123' });
  await type(steps, { relationshipToPlayer: 'Mother' });
  // Ana said no, so the number that led to Joe's account is taken from her entry. Her email
  // address stays.
  expect(reached(steps.family.guardians())).toEqual([['Ana', email, '']]);
  expect(steps.accounts.createRegistration().guardians[0]?.userAccountId).toBeUndefined();

  isThem.mockResolvedValue(true);
  steps.editUser('guardians', 0);
  await type(steps, { firstName: 'Pepe', phone: '07700 900123' });
  // This time the person confirms that they are the owner, and the name in the account replaces
  // the typed 'Pepe'.
  expect(steps.profileForm().value).toMatchObject({ firstName: 'Joe', lastName: 'Ruiz' });
});

it('keeps a child’s existing account, even if it has the mother’s email address', async () => {
  const leos = { by: 'email' as const, userAccountId: 7, userHash: 'seven', firstName: 'Leo' };
  const prove = async (person: RegistrationPerson) => (person.email ? leos : {});
  const isThem = async () => false;
  const { steps } = begin({ proveAccount: prove, askIfAccountOwner: isThem });
  await type(steps, { firstName: 'Ana', email });
  await type(steps, { relationshipToPlayer: 'Mother' });
  await type(steps, { firstName: 'Mia', dob: child, registrationLabelIds: [7] });
  // Leo isn't in the registration yet, so Ana can't use the email address of his account.
  await expect(steps.accounts.proveAllAccounts()).rejects.toThrow('Ana needs their own');
  steps.editUser('players', -1);
  await type(steps, { firstName: 'Leo', dob: child, registrationLabelIds: [7] });
  expect(await steps.accounts.proveAllAccounts()).toBe(true);
  const { players, guardians } = steps.accounts.createRegistration();
  expect(guardians).toMatchObject([{ firstName: 'Ana', email }]);
  // Ana, Mia and Leo, in this order. The account goes to Leo by his name, although he was entered
  // without an email address, and Ana keeps the address without getting his account.
  expect([guardians[0], ...players].map((person) => person?.userAccountId)).toEqual([
    undefined,
    undefined,
    7,
  ]);

  const alone = begin({ registered: 'myself', proveAccount: prove, askIfAccountOwner: isThem }).steps;
  await type(alone, { firstName: 'Ana', email });
  await expect(type(alone, { dob: adult, registrationLabelIds: [8] })).rejects.toThrow('Ana needs their own');
  // The error comes after the details, but the steps return to slide 0, where the email address
  // can be changed.
  expect(alone.currentSlide()).toBe(0);
});

it('gives the email address and its account to the mother, even if the child was entered with it first', async () => {
  const hers = { by: 'email' as const, userAccountId: 5, userHash: 'hers' };
  const { steps, ask } = begin({
    registered: 'myself',
    proveAccount: vi.fn(async (person: RegistrationPerson) => (person.email ? hers : {})),
  });
  await type(steps, { firstName: 'Leo', email });
  await type(steps, { dob: child, registrationLabelIds: [7] });
  expect(steps.family.needGuardians()).toBe(true);
  steps.editUser('guardians', -1);
  await type(steps, { firstName: 'Ana', email, phone: '07700 900123', relationshipToPlayer: 'Mother' });
  expect(steps.family.needGuardians()).toBe(false);

  // Each account only has to be proven once.
  expect(ask.proveAccount).toHaveBeenCalledTimes(1);
  const { players, guardians } = steps.accounts.createRegistration();
  // The address moves from the child to the mother although Leo typed it first, and the account
  // that was proven with it moves along.
  expect(reached([...players, ...guardians])).toEqual([
    ['Leo', '', ''],
    ['Ana', email, '+447700900123'],
  ]);
  expect([players[0]?.userAccountId, guardians[0]?.userAccountId]).toEqual([undefined, 5]);
});

it('asks a mother for a code to her own account, even if her child is signed in with her email address', async () => {
  const hers = { by: 'mobile' as const, userAccountId: 5, userHash: 'hers', firstName: 'Ana' };
  const { steps, ask } = begin({
    registered: 'myself',
    proveAccount: vi.fn(async (person: RegistrationPerson) => (person.mobileNumber ? hers : {})),
  });
  // The hash shows that Leo's account is already proven, so no code is asked for him and the steps
  // go straight to his details.
  steps.fillInOwnDetails({ userAccountId: 7, userHash: 'seven', firstName: 'Leo', lastName: 'Ruiz', email });
  await type(steps, { dob: child, registrationLabelIds: [7] });
  steps.editUser('guardians', -1);
  await type(steps, { firstName: 'Ana', email, phone: '07700 900123', relationshipToPlayer: 'Mother' });

  // The one question is for Ana, whose phone number leads to account 5. Sharing Leo's email
  // address must not give her his account 7.
  expect(ask.proveAccount).toHaveBeenCalledOnce();
  const { players, guardians } = steps.accounts.createRegistration();
  expect([players[0]?.userAccountId, guardians[0]?.userAccountId]).toEqual([7, 5]);
});

it('lets the other parent prove their own phone number, even if both share an email address', async () => {
  const hers = { userAccountId: 5, userHash: 'hers', firstName: 'Ana', lastName: 'Ruiz' };
  const his = {
    by: 'mobile' as const,
    userAccountId: 6,
    userHash: 'his',
    firstName: 'Joe',
    lastName: 'Ruiz',
  };
  // A phone number takes precedence, so Joe finds his own account even though he also enters Ana's
  // address.
  const prove = async ({ mobileNumber }: RegistrationPerson) =>
    mobileNumber ? his : { ...hers, by: 'email' as const };
  const father = { firstName: 'Joe', email, phone: '07700 900123', relationshipToPlayer: 'Father' };
  const registered = { userAccountId: 6, email: '', mobileNumber: '+447700900123' };

  const { steps } = begin({ proveAccount: prove });
  await type(steps, { firstName: 'Ana', email });
  await type(steps, { relationshipToPlayer: 'Mother' });
  await type(steps, { firstName: 'Leo', dob: child, registrationLabelIds: [7] });
  steps.editUser('guardians', -1);
  await type(steps, father);
  expect(steps.accounts.createRegistration().guardians).toMatchObject([
    { userAccountId: 5, email },
    registered,
  ]);

  // She can also add him later, when the child is already in the club.
  const family = { addRelative: true, addUser: true, players: steps.accounts.createRegistration().players };
  // Leo is passed in as a player who is already in the club, and only a guardian is added to him.
  const later = begin({ proveAccount: prove, family }).steps;
  later.fillInOwnDetails({ ...hers, email });
  later.addToExistingFamily();
  await type(later, father);
  // toMatchObject() compares the length of arrays too, so this also checks that Ana isn't
  // registered again as a guardian.
  expect(later.accounts.createRegistration().guardians).toMatchObject([registered]);
});

it('asks only once whether somebody is a guardian, and not while they are being edited', async () => {
  const { steps, ask } = begin({ registered: 'myself' });
  await type(steps, { firstName: 'Ana', email });
  await type(steps, { dob: adult, registrationLabelIds: [8] });
  steps.editUser('players', 0);
  await type(steps, { firstName: 'Anna' });
  expect(ask.askIfGuardian).toHaveBeenCalledTimes(1);
  steps.stepBack();
  steps.stepBack();
  // Stepping back out of the edit returns to slide 3. The name is still 'Ana', because the edit
  // wasn't completed.
  expect([steps.currentSlide(), ...names(steps.family.players())]).toEqual([3, 'Ana']);
});

it('accepts a parent who plays as the guardian of a child who plays', async () => {
  const { steps } = begin({ registered: 'myself' });
  await type(steps, { firstName: 'Ana', email });
  await type(steps, { dob: adult, registrationLabelIds: [8] });
  expect(steps.family.needGuardians()).toBe(false);
  steps.editUser('players', -1);
  await type(steps, { firstName: 'Leo', dob: child, registrationLabelIds: [7] });
  // Ana is offered because a junior now lacks a guardian and there is more than one player. Leo is
  // left out as a junior.
  expect(names(steps.family.possibleGuardians())).toEqual(['Ana']);
  steps.addPlayerAsGuardian(steps.family.possibleGuardians()[0]!);
  await type(steps, { phone: '07700 900123', relationshipToPlayer: 'Mother' });

  const { players, guardians } = steps.accounts.createRegistration();
  // `plays` is the index of the guardian's own entry in the list of players, here Ana at 0.
  expect(guardians.map(({ plays }) => plays)).toEqual([0]);
  // The phone number was typed for Ana as a guardian and is copied to her entry as a player, where
  // it was missing.
  expect(reached(players)).toEqual([
    ['Ana', email, '+447700900123'],
    ['Leo', '', ''],
  ]);
});

it('uses the existing account of a child after the parent has entered its code, or else creates a new one', async () => {
  const leo = { userAccountId: 7, firstName: 'Leo', lastName: 'Ruiz', email: 'leo@people.example' };
  const his = { by: 'email' as const, userAccountId: 7, userHash: 'his', firstName: 'Leo' };
  // Registers Leo with his known account and returns how often an account was checked, followed by
  // what was registered for him. Without `proof`, the check for him is cancelled.
  const sent = async (needsCode: boolean, proof?: typeof his) => {
    const prove = vi.fn(async (person: RegistrationPerson) => (person.firstName === 'Leo' ? proof : {}));
    const { steps } = begin({
      proveAccount: prove,
      needsCodeForChild: async () => needsCode,
      askForKnownChild: async () => leo,
    });
    await type(steps, { firstName: 'Ana', email });
    await type(steps, { relationshipToPlayer: 'Mother' });
    // No first name is typed, so Leo's has to come from the child known in the other club.
    await type(steps, { dob: child, registrationLabelIds: [7] });
    // Opening Leo's entry again and continuing must not lead to another check of his account.
    steps.editUser('players', 0);
    await steps.goToNextStep();
    await steps.accounts.proveAllAccounts();
    const [player] = steps.accounts.createRegistration().players;
    return [prove.mock.calls.length, player?.userAccountId, player?.userHash, player?.email];
  };
  // One check is Ana's own, so Leo was never asked for a code. With a code there are two. If the
  // code doesn't come, he gets a new account and loses the email address that belongs to the old
  // one.
  expect(await sent(false)).toEqual([1, 7, undefined, leo.email]);
  expect(await sent(true, his)).toEqual([2, 7, 'his', leo.email]);
  expect(await sent(true)).toEqual([2, undefined, undefined, '']);
});

it('requires each adult to have their own contact details, even if somebody else has taken them later', async () => {
  const { steps } = begin({ registered: 'myself' });
  await type(steps, { firstName: 'Ana', email });
  await type(steps, { dob: adult, registrationLabelIds: [8] });
  steps.editUser('players', -1);
  const joe = { firstName: 'Joe', dob: adult, registrationLabelIds: [8] };
  // An address that Ana already uses and an empty one are refused alike.
  for (const typed of [email, '']) {
    await expect(type(steps, { ...joe, email: typed })).rejects.toThrow(/own$/);
  }
  // Joe isn't added when the step fails. His form stays open, so the next attempt can correct the
  // address.
  expect(names(steps.family.players())).toEqual(['Ana']);
  await type(steps, { ...joe, email: 'joe@people.example' });
  expect(await steps.accounts.proveAllAccounts()).toBe(true);
  // Changes the entries directly, past the checks of the steps, so that only the check before
  // sending can notice that Ana now has Joe's address.
  steps.family.players.update(([ana, other]) => [{ ...ana!, email: other!.email }, other!]);
  await expect(steps.accounts.proveAllAccounts()).rejects.toThrow('Joe needs their own');

  const { steps: mothers } = begin();
  await type(mothers, { firstName: 'Ana', email });
  await type(mothers, { relationshipToPlayer: 'Mother' });
  // With a guardian in the registration, an adult player may leave the fields empty. Only a shared
  // address is refused.
  await expect(type(mothers, { ...joe, email })).rejects.toThrow('or none');
  await type(mothers, { ...joe, email: '' });
  expect(mothers.currentSlide()).toBe(3);
});

it('lets somebody join with their own phone number if a member has their shared email address', async () => {
  const his = { by: 'email' as const, userAccountId: 5, userHash: 'his', firstName: 'Karl' };
  const prove = async (person: RegistrationPerson) => (person.email ? his : {});
  const join = async (typed: { phone?: string }) => {
    const { steps } = begin({
      registered: 'myself',
      proveAccount: prove,
      askIfAccountOwner: async () => false,
    });
    await type(steps, { firstName: 'Eva', email, ...typed });
    await type(steps, { dob: adult, registrationLabelIds: [8] });
    return reached(steps.accounts.createRegistration().players);
  };
  // The address leads to Karl's account, so Eva loses it and joins with her phone number. Without
  // a number nothing would be left to reach her by.
  expect(await join({ phone: '07700 900123' })).toEqual([['Eva', '', '+447700900123']]);
  await expect(join({})).rejects.toThrow('Eva needs their own');
});

it('asks whether a player with the guardian’s name is the same person', async () => {
  // The stub reads this variable when it is called, so the answer can be changed halfway through
  // the test.
  let isOne = true;
  const { steps } = begin({ askIfGuardianPlays: async () => isOne });
  await type(steps, { firstName: 'Juan', email });
  await type(steps, { relationshipToPlayer: 'Father' });
  await type(steps, { firstName: 'Leo', dob: child, registrationLabelIds: [7] });
  steps.editUser('players', -1);
  // The question comes up because this Juan is an adult, has the guardian's full name and was
  // entered without contact details.
  await type(steps, { firstName: 'Juan', dob: adult, registrationLabelIds: [8] });
  // Leo is player 0 and Juan player 1, so the guardian points to 1. His email address is copied to
  // that entry.
  expect(steps.accounts.createRegistration().guardians.map(({ plays }) => plays)).toEqual([1]);
  expect(reached(steps.accounts.createRegistration().players)).toEqual([
    ['Leo', '', ''],
    ['Juan', email, ''],
  ]);

  isOne = false;
  steps.family.removePerson('players', 1);
  steps.editUser('players', -1);
  // A grown-up son of 18 or 19 with his father's name, who has to stay a separate person.
  await type(steps, { firstName: 'Juan', dob: `${year - 19}-3-7`, registrationLabelIds: [8] });
  expect(steps.accounts.createRegistration().guardians.map(({ plays }) => plays)).toEqual([undefined]);
});

it('requires a guardian for adults if their group does, and a new choice if a group is gone', async () => {
  const labels = [{ ...seniors, requiresGuardian: true }, otters] as RegistrationLabel[];
  const { steps } = begin({ registered: 'myself', labels });
  await type(steps, { firstName: 'Ana', email });
  await type(steps, { dob: adult, registrationLabelIds: [8] });
  // Ana is an adult, so the need for a guardian comes from her group alone.
  expect(steps.family.needGuardianFromGroup() && steps.family.needGuardians()).toBe(true);

  // The group ids are now 7 and 9. Ana's 8 is no longer among them, so she has to choose again.
  const before = begin({ registered: 'myself', labels: [otters, { ...seniors, contactLabelId: 9 }] }).steps;
  before.family.players.set(steps.family.players());
  expect(names(before.family.playersWithoutGroup())).toEqual(['Ana']);
});

it('refuses a person who is entered twice', async () => {
  const { steps } = begin();
  await type(steps, { firstName: 'Ana', email });
  await type(steps, { relationshipToPlayer: 'Mother' });
  await type(steps, { firstName: 'Leo', dob: child, registrationLabelIds: [7] });
  steps.editUser('players', -1);
  // The group differs, but that doesn't make Leo another person.
  await expect(type(steps, { firstName: 'Leo', dob: child, registrationLabelIds: [8] })).rejects.toThrow(
    'Leo',
  );
});

it('starts with the child if another club knows the parent, and asks there for their relationship', async () => {
  const { steps, ask } = begin();
  const ana = { firstName: 'Ana', lastName: 'Ruiz', email, userAccountId: 5, userHash: 'hers' };
  steps.fillInOwnDetails(ana);
  // Ana's name and account are known, so the steps skip both of her slides and begin with the
  // child.
  expect(steps.currentSlide()).toBe(2);
  await type(steps, {
    firstName: 'Leo',
    dob: child,
    registrationLabelIds: [7],
    relationshipToPlayer: 'Aunt',
  });
  expect(steps.currentSlide()).toBe(3);
  expect(ask.proveAccount).not.toHaveBeenCalled();
  // The relationship was typed in Leo's form, since Ana never had a form to enter it in, but it is
  // registered with her as the guardian.
  expect(steps.accounts.createRegistration().guardians).toMatchObject([
    { userAccountId: 5, relationships: ['Aunt'] },
  ]);

  const alone = begin({ registered: 'myself' });
  alone.steps.fillInOwnDetails(ana);
  // Somebody who registers themselves still has to enter their details, so only the name is
  // skipped.
  expect(alone.steps.currentSlide()).toBe(1);
  expect(alone.ask.askIfGuardian).not.toHaveBeenCalled();
  // The account belongs to Ana, so her name can't be replaced by somebody else's.
  alone.steps.stepBack();
  await type(alone.steps, { firstName: 'Eva' });
  expect(alone.steps.profileForm().value.firstName).toBe('Ana');
});
