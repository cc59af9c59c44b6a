import { parseRegistrationLink } from '@common/registration-link';
import { hasMedicalInfo, needsAnswer } from '@common/registration-questions';
import type { ContactAddress } from '@common/wire/contacts';
import type { RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import { expect, it } from 'vitest';
import { directoryOf } from '../contacts/state';
import { Session } from '../handlers';
import { inviteMember } from '../members-center/invitation';
import { requestSender } from '../testing/asking';
import { World } from '../world';
import { isChildsOwnChange } from './protective-answers';
import { questionsAndAnswersOf } from './questions';

type PartialAnswer = Partial<RegistrationAnswer>;

function setUp(questionFields: Partial<RegistrationOption> = {}) {
  const world = new World();
  const ask = requestSender(world);
  const sami = world.personNamed('Sami Haddad');
  const member = world.membership('saltmarsh', sami.userAccountId)!;
  const { questionsByClub, answers } = questionsAndAnswersOf(world);
  const [question] = questionsByClub.get('saltmarsh')!;
  Object.assign(question!, questionFields);
  answers.delete(`${question!.registrationOptionId} ${sami.userAccountId}`);
  const answer = async (who: string, said: PartialAnswer) => {
    const value = { userAccountId: sami.userAccountId, ...said };
    const registrationOption = { ...question!, value };
    return (await ask(who, 'answerRegistrationOption', { registrationOption })).registrationOption;
  };
  const record = () => directoryOf(world).addresses.get(member.addressId);
  const write = (who: string, address: Partial<ContactAddress>) =>
    ask(who, 'updateProfile', {
      addressId: member.addressId,
      addressBookId: 101,
      targetUserAccountId: sami.userAccountId,
      updateFields: { address },
    });
  return { world, sami, member, question: question!, answer, record, write };
}

const options = ['Asthma', 'Allergies', 'None of these'];
const photoQuestion = { medicalData: false, photoPermission: true };
const [text, yes, no] = [
  (textValue: string) => ({ textValue }),
  { booleanValue: true },
  { booleanValue: false },
];

it.each<[string, Partial<RegistrationOption>, PartialAnswer, PartialAnswer, PartialAnswer]>([
  ['that there is nothing', {}, text('Nut allergy.'), text('None'), text('Nut allergy.')],
  ['nothing', {}, text('Nut allergy.'), text(''), text('Nut allergy.')],
  ['more', {}, text('Nut allergy.'), text('Nut allergy, and bees'), text('Nut allergy, Sami: and bees')],
  ['something else', {}, text('Nut allergy.'), text('Bees'), text('Nut allergy, Sami: Bees')],
  [
    'the opposite',
    {},
    text('Nut allergy'),
    text('Nut allergy-free'),
    text('Nut allergy, Sami: Nut allergy-free'),
  ],
  ['the first of it', {}, text('None'), text('Asthma'), text('Asthma')],
  ['no', { type: 'BOOLEAN' }, yes, no, yes],
  ['yes', { type: 'BOOLEAN' }, no, yes, yes],
  [
    'another choice',
    { type: 'MULTInSINGLEANSWER', options },
    text('Asthma'),
    text('None of these'),
    text('Asthma'),
  ],
  [
    'fewer choices',
    { type: 'MULTInMULTIANSWER', options },
    text('Asthma'),
    text('Allergies'),
    text('Asthma,Allergies'),
  ],
  [
    'none of them',
    { type: 'MULTInMULTIANSWER', options },
    text('Asthma'),
    text('None of these'),
    text('Asthma'),
  ],
  ['yes to photos', { type: 'BOOLEAN', ...photoQuestion }, no, yes, no],
  ['no to photos', { type: 'BOOLEAN', ...photoQuestion }, yes, no, no],
])(
  'keeps the information that protects a child when the child answers: %s',
  async (_, questionFields, mothersAnswer, childsAnswer, expected) => {
    const { answer } = setUp(questionFields);
    expect((await answer('Noor Haddad', mothersAnswer)).kept).toBeUndefined();
    expect((await answer('Sami Haddad', childsAnswer)).value).toMatchObject(expected);
    // The mother’s answer always replaces the child’s.
    expect((await answer('Noor Haddad', childsAnswer)).value).toMatchObject(childsAnswer);
  },
);

it.each<
  [
    string,
    Partial<RegistrationOption>,
    PartialAnswer,
    Partial<RegistrationOption>,
    PartialAnswer,
    PartialAnswer,
  ]
>([
  ['a yes', {}, text('Nut allergy'), { type: 'BOOLEAN' }, no, { ...yes, ...text('Nut allergy') }],
  ['words', { type: 'BOOLEAN' }, yes, { type: 'TEXT' }, text('Asthma'), text('Asthma')],
  ['none in words', { type: 'BOOLEAN' }, yes, { type: 'TEXT' }, text('None'), yes],
  ['photos', photoQuestion, text('No'), { type: 'BOOLEAN' }, yes, no],
  [
    'other choices',
    { type: 'MULTInMULTIANSWER', options },
    text('Allergies'),
    { options: ['Asthma', 'Nuts', 'None of these'] },
    text('Asthma'),
    text('Allergies,Asthma'),
  ],
])(
  'lets a child answer a question that the club has changed since: %s',
  async (_, questionFields, mothersAnswer, changedFields, childsAnswer, expected) => {
    const { answer, question } = setUp(questionFields);
    await answer('Noor Haddad', mothersAnswer);
    Object.assign(question, changedFields);
    const answered = await answer('Sami Haddad', childsAnswer);
    expect(answered.value).toMatchObject(expected);
    expect(needsAnswer(answered)).toBe(false);
  },
);

it.each<[string, Partial<RegistrationOption>, PartialAnswer, Partial<RegistrationOption>, PartialAnswer]>([
  ['words', {}, text('Nut allergy'), { type: 'BOOLEAN' }, { ...yes, ...text('Nut allergy') }],
  ['a yes', { type: 'BOOLEAN' }, yes, { type: 'TEXT' }, yes],
])(
  'keeps %s that a parent answered if they leave the changed question open',
  async (_, questionFields, parentsAnswer, changedFields, expected) => {
    const { answer, question } = setUp(questionFields);
    await answer('Noor Haddad', parentsAnswer);
    Object.assign(question, changedFields);
    const leftOpen = await answer('Noor Haddad', {});
    expect(leftOpen.value).toMatchObject(expected);
    expect(needsAnswer(leftOpen)).toBe(false);
    expect(hasMedicalInfo(leftOpen)).toBe(true);
    // The parent’s “no” replaces the earlier answer.
    const isNothing = question.type === 'BOOLEAN' ? no : text('None');
    expect(hasMedicalInfo(await answer('Noor Haddad', isNothing))).toBe(false);
  },
);

it('keeps the description of an allergy with every “yes”, until someone answers “no”', async () => {
  const { answer, question } = setUp();
  await answer('Noor Haddad', text('Nut allergy'));
  Object.assign(question, { type: 'BOOLEAN' });
  for (const who of ['Noor Haddad', 'Gwenllian Prys-Abercrombie']) {
    expect((await answer(who, yes)).value).toMatchObject({ ...yes, ...text('Nut allergy') });
  }
  for (const said of [no, yes]) {
    expect((await answer('Noor Haddad', said)).value).not.toHaveProperty('textValue');
  }
  // The mother’s earlier answer was “None”, so no description is kept.
  Object.assign(question, { type: 'TEXT' });
  await answer('Noor Haddad', text('None'));
  Object.assign(question, { type: 'BOOLEAN' });
  expect((await answer('Noor Haddad', yes)).value).not.toHaveProperty('textValue');
});

it('does not let a child remove health information, not even their own, which only a parent can correct', async () => {
  const { answer } = setUp();
  const says = async (who: string, said: PartialAnswer) => {
    const { value, kept } = await answer(who, said);
    return [value?.textValue, kept?.textValue];
  };
  await says('Sami Haddad', text('Astma'));
  expect(await says('Sami Haddad', text('None'))).toEqual(['Astma', 'Astma']);
  expect(await says('Sami Haddad', text('Bees'))).toEqual(['Astma, Bees', 'Astma, Bees']);
  expect(await says('Noor Haddad', text('Asthma'))).toEqual(['Asthma', undefined]);
});

it('lets a child describe in words what a parent only answered with “yes”', async () => {
  const { answer, question } = setUp({ type: 'BOOLEAN' });
  await answer('Noor Haddad', yes);
  Object.assign(question, { type: 'TEXT' });
  await answer('Sami Haddad', text('None'));
  expect((await answer('Sami Haddad', text('Nut allergy'))).value).toMatchObject(text('Nut allergy'));
  // The club changes the question back to “yes” or “no”.
  Object.assign(question, { type: 'BOOLEAN' });
  expect((await answer('Sami Haddad', yes)).value).toMatchObject({ ...yes, ...text('Nut allergy') });
  expect((await answer('Sami Haddad', no)).value).toMatchObject(yes);
});

it('keeps a “no” to photos, wherever it was given, and saves the other changes to a child’s profile', async () => {
  const { answer, record, write } = setUp({ type: 'BOOLEAN', ...photoQuestion });
  await write('Noor Haddad', { photoPermission: false, publicationConsent: false });
  await expect(write('Sami Haddad', { photoPermission: true })).rejects.toThrow(
    'Only your parent or guardian',
  );
  await expect(write('Sami Haddad', { publicationConsent: true })).rejects.toThrow(
    'Only your parent or guardian',
  );
  expect((await answer('Sami Haddad', yes)).value).toMatchObject(no);
  await write('Sami Haddad', { photoPermission: true, city: 'The Bay' });
  expect(record()).toMatchObject({ photoPermission: false, publicationConsent: false, city: 'The Bay' });
  await write('Noor Haddad', { photoPermission: true, publicationConsent: true });
  await write('Sami Haddad', { photoPermission: false, publicationConsent: false });
  expect(record()).toMatchObject({ photoPermission: false, publicationConsent: false });
});

it('lets members change their answers freely if they are adults or have no guardian in the club', async () => {
  for (const change of [
    ({ sami }: ReturnType<typeof setUp>) => (sami.dob = '01/02/2000'),
    ({ member }: ReturnType<typeof setUp>) => (member.namedGuardianIds = []),
    ({ member, world }: ReturnType<typeof setUp>) =>
      (world.membership('saltmarsh', member.guardianIds[0]!)!.waiting = { since: 1, teamId: 0, message: '' }),
  ]) {
    const set = setUp();
    await set.answer('Noor Haddad', text('Nut allergy'));
    change(set);
    expect((await set.answer('Sami Haddad', text('None'))).value).toMatchObject(text('None'));
  }
});

it('treats answers through the link in a parent’s e-mail as the parent’s, and through the child’s own link as the child’s', () => {
  const { world, member, sami } = setUp();
  sami.email = 'sami@people.example';
  const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
  inviteMember(new Session(world, userAccountId, 'saltmarsh'), sami.userAccountId);
  const isChilds = (to: string) => {
    const { text } = world.outbox.letters.filter((letter) => letter.to === to).at(-1)!;
    const link = parseRegistrationLink(/\/reg\/\S+/.exec(text)?.[0] ?? '');
    const pass = world.passFor(link?.userHash ?? '');
    const session = new Session(world, sami.userAccountId, 'saltmarsh', undefined, '', pass);
    return !!pass && isChildsOwnChange(session, member);
  };
  expect([isChilds('sami@people.example'), isChilds(world.personNamed('Noor Haddad').email)]).toEqual([
    true,
    false,
  ]);
});
