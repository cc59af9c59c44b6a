import { MEDICAL } from '@common/registration-options';
import type { RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import { demoAddress } from '../contacts/state';
import { at, Dice } from '../demo/tools';
import { areaState, type Member, type World } from '../world';

interface Registration {
  /** By club. */
  questions: Map<string, RegistrationOption[]>;
  /** By question and member. */
  answers: Map<string, RegistrationAnswer>;
}

type Question = Pick<RegistrationOption, 'tag' | 'title' | 'type'> &
  Partial<RegistrationOption> & {
    required?: boolean;
    ageGroup?: 'JUNIORS' | 'ADULTS' | 'ALL';
    answer: (dice: Dice, member: Member) => Partial<RegistrationAnswer> | null;
  };

const conditions = [
  'Asthma. The inhaler is in the side pocket of the bag.',
  'Allergic to wasp stings, carries an adrenaline pen.',
  'Type 1 diabetes. Needs a snack at half-time.',
  'Nut allergy.',
];

const demo: Question[] = [
  {
    tag: MEDICAL,
    title: 'Medical conditions and allergies',
    type: 'LONG_TEXT',
    medicalData: true,
    required: true,
    answer: (dice, member) => ({
      textValue: demoAddress(member).hasMedicalData ? dice.pick(conditions) : 'None',
    }),
  },
  {
    tag: MEDICAL,
    title: 'Emergency contact',
    type: 'TEXT',
    required: true,
    answer: (dice) => ({ textValue: dice.pick(['Rowan', 'Imani', 'Piotr', 'Sian', 'Farah']) }),
  },
  {
    tag: MEDICAL,
    title: 'Emergency contact number',
    type: 'TEXT',
    required: true,
    answer: (dice) => ({ textValue: `07700 900${dice.between(100, 999)}` }),
  },
  {
    tag: MEDICAL,
    title: 'First aid may be given when I can’t be asked',
    type: 'DECLARATION',
    answer: (dice, { userAccountId, guardianIds: [guardian] }) =>
      dice.chance(0.8) ? { booleanValue: true, userValue: guardian ?? userAccountId } : null,
  },
  {
    tag: 'About you',
    title: 'How did you hear of us?',
    type: 'MULTInSINGLEANSWER',
    options: ['A friend', 'School', 'The club’s website', 'I just walked past'],
    answer: (dice) => ({ textValue: dice.pick(['A friend', 'School', 'The club’s website']) }),
  },
  {
    tag: 'About you',
    title: 'Anything that our welfare officer should know?',
    type: 'LONG_TEXT',
    sensitive: true,
    answer: (dice) => (dice.chance(0.3) ? { textValue: 'Please ring me before the first session.' } : null),
  },
  {
    tag: 'Helping out',
    title: 'What could you help with?',
    type: 'MULTInMULTIANSWER',
    options: ['Driving', 'Refereeing', 'Tea, cake and the bar', 'Nothing for now'],
    ageGroup: 'ADULTS',
    answer: (dice) => ({ textValue: dice.pick(['Driving', 'Driving,Refereeing', 'Tea, cake and the bar']) }),
  },
];

export const questionsOf = areaState((world: World): Registration => {
  const questions = new Map<string, RegistrationOption[]>();
  const answers = new Map<string, RegistrationAnswer>();
  for (const { club, dravoVoucherId } of world.clubs.values()) {
    const asked = demo.map(({ answer, required = false, ageGroup = 'ALL', ...question }, orderIndex) => {
      const registrationOptionId = world.nextId('registrationOption');
      for (const member of world.members(club)) {
        const { userAccountId, addressId, joined } = member;
        const given = answer(new Dice(addressId * 50 + orderIndex), member);
        if (!given) continue;
        answers.set(`${registrationOptionId} ${userAccountId}`, {
          userAccountId,
          answered: joined,
          ...given,
        });
      }
      const clubOption = {
        ...{ clubRegistrationOptionId: registrationOptionId, dravoVoucherId, deleted: -1, isLive: true },
        ...{
          ageGroup,
          required,
          requiresGuardian: false,
          contactLabelIds: null,
          orderIndex,
          edited: at(-90),
        },
      };
      return {
        ...{ registrationOptionId, dravoVoucherId, newRegistrations: false, ...question },
        ...{ clubOption, value: null },
      };
    });
    questions.set(club, asked);
  }
  return { questions, answers };
});
