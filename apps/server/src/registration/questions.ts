import { hasRefusedPhotos } from '@common/members';
import { MEDICAL_TAG } from '@common/registration-options';
import {
  allowsPhotos,
  hasMedicalInfo,
  isAnswered,
  isProtectiveAnswer,
  needsAnswer,
  questionsFor,
} from '@common/registration-questions';
import { websiteLanguage } from '@common/site-pages';
import type {
  ClubRegistrationOption,
  RegistrationAnswer,
  RegistrationOption,
} from '@common/wire/registration';
import { Contacts, labelsOf } from '../contacts/records';
import { createDemoAddress, directoryOf } from '../contacts/state';
import { daysFromToday, Dice } from '../demo/tools';
import type { Session, UntrustedId } from '../handlers';
import type { Language } from '../letters';
import { matchesId } from '../record-access';
import { areaState, type Member, type World } from '../world';
import { demoNameWithoutAnswers, formCompletedAt, formCompletionTimesOf } from './checked';

interface QuestionsAndAnswers {
  /** The questions that Brivel suggests to every club. */
  suggestedQuestions: RegistrationOption[];
  /** The questions of each club, also deleted ones. New clubs have none. */
  questionsByClub: Map<string, RegistrationOption[]>;
  /** The answers. Their keys consist of the question’s id and the member’s id. */
  answers: Map<string, RegistrationAnswer>;
}

type DemoQuestion = Pick<RegistrationOption, 'tag' | 'title' | 'type'> &
  Partial<RegistrationOption> & {
    required?: boolean;
    ageGroup?: 'JUNIORS' | 'ADULTS' | 'ALL';
    answer: (dice: Dice, member: Member) => Partial<RegistrationAnswer> | null;
  };

const demoConditions = [
  'Asthma. The inhaler is in the side pocket of the bag.',
  'Allergic to wasp stings, carries an adrenaline pen.',
  'Type 1 diabetes. Needs a snack at half-time.',
  'Nut allergy.',
];

const demoQuestions: DemoQuestion[] = [
  {
    tag: MEDICAL_TAG,
    title: 'Medical conditions and allergies',
    type: 'LONG_TEXT',
    medicalData: true,
    required: true,
    answer: (dice, member) => ({
      textValue: createDemoAddress(member).hasMedicalData ? dice.pick(demoConditions) : 'None',
    }),
  },
  {
    tag: MEDICAL_TAG,
    title: 'Emergency contact',
    type: 'TEXT',
    required: true,
    answer: (dice) => ({ textValue: dice.pick(['Rowan', 'Imani', 'Piotr', 'Sian', 'Farah']) }),
  },
  {
    tag: MEDICAL_TAG,
    title: 'Emergency contact number',
    type: 'TEXT',
    required: true,
    answer: (dice) => ({ textValue: `07700 900${dice.between(100, 999)}` }),
  },
  {
    tag: MEDICAL_TAG,
    title: 'You can give me first aid if I’m not able to agree to it',
    type: 'DECLARATION',
    answer: (dice, { userAccountId, guardianIds: [guardian] }) =>
      dice.chance(0.8) ? { booleanValue: true, userValue: guardian ?? userAccountId } : null,
  },
  {
    tag: 'Member Information',
    title: 'How did you hear about us?',
    type: 'MULTInSINGLEANSWER',
    options: ['A friend', 'School', 'The club’s website', 'I just walked past'],
    answer: (dice) => ({ textValue: dice.pick(['A friend', 'School', 'The club’s website']) }),
  },
  {
    tag: 'Member Information',
    title: 'Is there anything our welfare officer should know?',
    type: 'LONG_TEXT',
    sensitive: true,
    answer: (dice) => (dice.chance(0.3) ? { textValue: 'Please ring me before the first session.' } : null),
  },
  {
    tag: 'General',
    title: 'What could you help us with?',
    type: 'MULTInMULTIANSWER',
    options: ['Driving', 'Refereeing', 'Tea, cake and the bar', 'Nothing for now'],
    ageGroup: 'ADULTS',
    answer: (dice) => ({ textValue: dice.pick(['Driving', 'Driving,Refereeing', 'Tea, cake and the bar']) }),
  },
];

type QuestionTexts = Pick<RegistrationOption, 'title'> &
  Partial<Pick<RegistrationOption, 'description' | 'options'>>;
type Suggestion = Pick<RegistrationOption, 'tag' | 'type'> &
  Partial<RegistrationOption> & { texts: Record<Language, QuestionTexts> };

const suggestions: Suggestion[] = [
  {
    tag: MEDICAL_TAG,
    type: 'LONG_TEXT',
    medicalData: true,
    texts: {
      en: {
        title: 'Do you have any medical conditions or allergies?',
        description: '<p>Whoever looks after the team reads this when somebody is hurt.</p>',
      },
      es: {
        title: '¿Tienes alguna enfermedad o alergia?',
        description: '<p>Quien se ocupa del equipo lo lee cuando alguien se lesiona.</p>',
      },
    },
  },
  {
    tag: MEDICAL_TAG,
    type: 'TEXT',
    texts: {
      en: { title: 'Who should we call in an emergency?' },
      es: { title: '¿A quién llamamos en una emergencia?' },
    },
  },
  {
    tag: 'Member Information',
    type: 'BOOLEAN',
    photoPermission: true,
    texts: {
      en: {
        title: 'Can we use photos of you?',
        description: '<p>!{clubName} shows its teams in the app and on its website.</p>',
      },
      es: {
        title: '¿Podemos usar fotos tuyas?',
        description: '<p>!{clubName} muestra sus equipos en la app y en su web.</p>',
      },
    },
  },
  {
    tag: 'Declarations',
    type: 'DECLARATION',
    texts: {
      en: { title: 'I play fair and follow the club’s code of conduct' },
      es: { title: 'Juego limpio y cumplo el código de conducta del club' },
    },
  },
  {
    tag: 'General',
    type: 'MULTInSINGLEANSWER',
    texts: {
      en: {
        title: 'How did you hear about us?',
        options: ['A friend', 'School', 'The internet', 'Something else'],
      },
      es: {
        title: '¿Cómo nos has conocido?',
        options: ['Por amistades', 'Por el colegio', 'Por internet', 'De otra forma'],
      },
    },
  },
];

/** The suggested questions in the language of the club. Suggestions that have been reworded since aren’t translated. */
export function suggestedQuestionsFor({
  world,
  clubRecord,
}: Pick<Session, 'world' | 'clubRecord'>): RegistrationOption[] {
  const language = websiteLanguage(clubRecord);
  return questionsAndAnswersOf(world).suggestedQuestions.map((question) => {
    const known = suggestions.find(({ texts }) => texts.en.title === question.title);
    return known ? { ...question, ...known.texts[language] } : question;
  });
}

const demoPrivacyNotice: Pick<RegistrationOption, 'tag' | 'title' | 'type' | 'description'> = {
  tag: 'Privacy Notice',
  title: 'How we use your information',
  description:
    '<p>!{clubName} uses your details to run its teams, to contact you and to look after you if you get hurt. They stay within the club.</p><p>You can ask to see or delete them at any time: welfare@club.example</p>',
  type: 'STATEMENT',
};

/** The club’s own settings for a question, such as whether an answer is required. */
export function createClubOption(
  dravoVoucherId: number,
  clubRegistrationOptionId: number,
  more: Partial<ClubRegistrationOption>,
): ClubRegistrationOption {
  return {
    clubRegistrationOptionId,
    dravoVoucherId,
    deleted: -1,
    isLive: true,
    ageGroup: 'ALL',
    required: false,
    requiresGuardian: false,
    contactLabelIds: null,
    orderIndex: 0,
    edited: daysFromToday(-90),
    ...more,
  };
}

export const questionsAndAnswersOf = areaState((world: World): QuestionsAndAnswers => {
  const questions = new Map<string, RegistrationOption[]>();
  const answers = new Map<string, RegistrationAnswer>();
  const product = suggestions.map(({ texts, ...question }) => ({
    registrationOptionId: world.nextId('registrationOption'),
    dravoVoucherId: 0,
    isLive: true,
    deleted: -1,
    newRegistrations: false,
    ...question,
    ...texts.en,
    clubOption: null,
    value: null,
  }));
  for (const { club, dravoVoucherId, editedRegistrationOptions, registrationSettings } of world.demoClubs()) {
    if (!editedRegistrationOptions) continue;
    const ownQuestion = (
      question: Pick<RegistrationOption, 'tag' | 'title' | 'type'>,
      settings: Partial<ClubRegistrationOption>,
    ): RegistrationOption => {
      const registrationOptionId = world.nextId('registrationOption');
      const clubOption = createClubOption(dravoVoucherId, registrationOptionId, settings);
      return {
        registrationOptionId,
        dravoVoucherId,
        newRegistrations: false,
        ...question,
        clubOption,
        value: null,
      };
    };
    const asked = demoQuestions.map(
      ({ answer, required = false, ageGroup = 'ALL', ...question }, orderIndex) => {
        const added = ownQuestion(question, { ageGroup, required, orderIndex });
        for (const member of world.demoMembers(club)) {
          const { userAccountId, addressId, joined } = member;
          const isSilent = world.accounts.get(userAccountId)?.firstName === demoNameWithoutAnswers;
          const given = !isSilent && answer(new Dice(addressId * 50 + orderIndex), member);
          if (!given) continue;
          answers.set(`${added.registrationOptionId} ${userAccountId}`, {
            userAccountId,
            answered: joined,
            ...given,
          });
        }
        return added;
      },
    );
    const notices = registrationSettings?.waitingRoom
      ? [ownQuestion(demoPrivacyNotice, { orderIndex: demoQuestions.length })]
      : [];
    questions.set(club, [...asked, ...notices]);
  }
  return { suggestedQuestions: product, questionsByClub: questions, answers };
});

/** The questions that a member still has to answer. They depend on the member’s teams and roles. */
export function unansweredQuestions(world: World, member: Member): RegistrationOption[] {
  const { club, userAccountId } = member;
  const { questionsByClub, answers } = questionsAndAnswersOf(world);
  const asked = questionsByClub.get(club) ?? [];
  if (!asked.length) return [];

  const answered = asked.map((question) => ({
    ...question,
    value: answers.get(`${question.registrationOptionId} ${userAccountId}`) ?? null,
  }));
  const contact = new Contacts(world, club).contactOf(member);
  const filter = { club: world.clubs.get(club), live: true, noStatements: true };
  return questionsFor(contact, answered, { ...filter, labels: labelsOf(world, club) }).questions.filter(
    needsAnswer,
  );
}

/**
 * Changes a member’s teams or roles. If the member then gets new questions, the club asks them to complete the form
 * again.
 */
export function reopenFormForNewQuestions(world: World, member: Member, changeRoles: () => unknown): void {
  if (formCompletedAt(world, member) < 0) return void changeRoles();
  const before = unansweredQuestions(world, member).map(({ registrationOptionId }) => registrationOptionId);
  changeRoles();
  const isNew = ({ registrationOptionId }: RegistrationOption) => !before.includes(registrationOptionId);
  if (unansweredQuestions(world, member).some(isNew)) {
    formCompletionTimesOf(world).set(member.addressId, -1);
  }
}

/** Stores an answer that is only text, such as one from an imported list. */
export function storeTextAnswer(
  { world, club }: { world: World; club: string },
  clubRegistrationOptionId: UntrustedId | number,
  userAccountId: number,
  textValue: string,
  /** Whether the new text replaces an existing answer. */
  replacesExisting = false,
): void {
  const { questionsByClub, answers } = questionsAndAnswersOf(world);
  const question = questionsByClub
    .get(club)
    ?.find(({ clubOption }) =>
      matchesId(clubRegistrationOptionId, clubOption?.clubRegistrationOptionId ?? 0),
    );
  if (!question || !textValue.trim()) return;

  // Members who come back may have answered this themselves, so their answer stays.
  const known = answers.get(`${question.registrationOptionId} ${userAccountId}`);
  if (!replacesExisting && known?.textValue?.trim()) return;
  storeAnswer({ world, club }, question, { userAccountId, textValue, answered: Date.now() });
}

/**
 * Moves answers to another record of the same person. If both have answered a question, the more important answer
 * stays.
 */
export function moveAnswers({ world, club }: Session, from: number, to: number): void {
  const { questionsByClub, answers } = questionsAndAnswersOf(world);
  for (const question of questionsByClub.get(club) ?? []) {
    const [answer, known] = [from, to].map((id) => answers.get(`${question.registrationOptionId} ${id}`));
    if (answer && (!known || importanceOfAnswer(question, answer) > importanceOfAnswer(question, known))) {
      storeAnswer({ world, club }, question, { ...answer, userAccountId: to });
    }
  }
}

/**
 * Rates an answer: 2 if it has medical information or refuses photos, 1 for any other answer, and 0 if there is none.
 */
function importanceOfAnswer(question: RegistrationOption, answer: RegistrationAnswer): number {
  return isProtectiveAnswer(question, answer) ? 2 : Number(isAnswered({ ...question, value: answer }));
}

/**
 * Stores an answer. Medical information and photo permissions are also marked in the member’s profile, so that first
 * aiders and webmasters see them.
 */
export function storeAnswer(
  { world, club }: { world: World; club: string },
  question: RegistrationOption,
  answer: RegistrationAnswer,
): void {
  const { answers } = questionsAndAnswersOf(world);
  const { userAccountId } = answer;
  const key = `${question.registrationOptionId} ${userAccountId}`;
  const before = answers.get(key) ?? null;
  answers.set(key, answer);
  const member = world.membership(club, userAccountId);
  const photoPermission = question.photoPermission ? allowsPhotos(question, answer) : undefined;
  const isNew = photoPermission !== undefined && photoPermission !== allowsPhotos(question, before);
  const marks = {
    ...(question.medicalData && hasMedicalInfo(question, answer) && { hasMedicalData: true }),
    ...(isNew && { photoPermission }),
  };
  if (!member || !Object.keys(marks).length) return;

  const { addresses } = directoryOf(world);
  const known = addresses.get(member.addressId) ?? (world.isDemo(club) ? createDemoAddress(member) : {});
  const address = { ...known, ...marks };
  addresses.set(member.addressId, address);
  member.edited = Date.now();
  if (!hasRefusedPhotos({ address }) || hasRefusedPhotos({ address: known })) return;
  for (const follow of world.memberHiddenListeners) {
    follow(club, userAccountId);
  }
}
