/*
 * Keeps the questions of the clubs’ registration forms and the members’ answers, and works out
 * what a member still has to answer. The functions share the state behind `questionsAndAnswersOf`,
 * which starts with suggested questions and demo forms. Imported texts and copied answers both go
 * through `storeAnswer`, which also carries medical information and photo permissions into the
 * member’s address in the contacts directory. Questions and answers are stored apart and joined
 * when `unansweredQuestions` needs them. `reopenFormForNewQuestions` runs the role change itself,
 * because it compares the unanswered questions before and after it.
 */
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
import type { ContactAddress } from '@common/wire/contacts';
import type {
  ClubRegistrationOption,
  RegistrationAnswer,
  RegistrationOption,
} from '@common/wire/registration';
import { areaState } from '../area-state';
import { Contacts, labelsOf } from '../contacts/records';
import { createDemoAddress, directoryOf } from '../contacts/state';
import { reportHiddenMember } from '../contacts/stored-address';
import { daysFromToday, Dice } from '../demo/tools';
import type { Session, UntrustedId } from '../handlers';
import type { Language } from '../letters';
import { matchesId } from '../record-access';
import type { Member, StoredClub, World } from '../world';
import { formCompletedAt, formCompletionTimesOf, isDemoPersonWithoutAnswers } from './form-completion';

/**
 * Questions are stored with `value: null`. What a member has answered is found in `answers`, so
 * one question object serves the whole club.
 */
interface QuestionsAndAnswers {
  /** The questions that Brivel suggests to every club. */
  suggestedQuestions: RegistrationOption[];
  /** The questions of each club, also deleted ones. New clubs have none. */
  questionsByClub: Map<string, RegistrationOption[]>;
  /** The members’ answers, by `answerKey`. */
  answers: Map<string, RegistrationAnswer>;
}

type DemoQuestion = Pick<RegistrationOption, 'tag' | 'title' | 'type'> &
  Partial<RegistrationOption> & {
    /**
     * `required` and `ageGroup` end up in the question’s `clubOption` and not in the question
     * itself. Left out, they count as `false` and `'ALL'`.
     */
    required?: boolean;
    ageGroup?: 'JUNIORS' | 'ADULTS' | 'ALL';
    /**
     * Returns null if the member has left the question open. Then nothing is stored for it.
     */
    createAnswer: (dice: Dice, member: Member) => Partial<RegistrationAnswer> | null;
  };

const demoConditions = [
  'Asthma. The inhaler is in the side pocket of the bag.',
  'Allergic to wasp stings, carries an adrenaline pen.',
  'Type 1 diabetes. Needs a snack at half-time.',
  'Nut allergy.',
];

/**
 * The position in this list becomes the question’s `orderIndex` and is part of the seed for its
 * answers. Moving an entry therefore changes the demo answers as well as the order of the form.
 */
const demoQuestions: DemoQuestion[] = [
  {
    tag: MEDICAL_TAG,
    title: 'Medical conditions and allergies',
    type: 'LONG_TEXT',
    medicalData: true,
    required: true,
    // Uses the same mark as the member’s demo address, so that the answer and the profile agree on
    // whether there is medical information.
    createAnswer: (dice, member) => ({
      textValue: createDemoAddress(member).hasMedicalData ? dice.pick(demoConditions) : 'None',
    }),
  },
  {
    tag: MEDICAL_TAG,
    title: 'Emergency contact',
    type: 'TEXT',
    required: true,
    createAnswer: (dice) => ({ textValue: dice.pick(['Rowan', 'Imani', 'Piotr', 'Sian', 'Farah']) }),
  },
  {
    tag: MEDICAL_TAG,
    title: 'Emergency contact number',
    type: 'TEXT',
    required: true,
    // Starting at 100 keeps the last part at three digits, so 100 gives “07700 900100”.
    createAnswer: (dice) => ({ textValue: `07700 900${dice.between(100, 999)}` }),
  },
  {
    tag: MEDICAL_TAG,
    title: 'You can give me first aid if I’m not able to agree to it',
    type: 'DECLARATION',
    // The first guardian makes the declaration for the member. Members without guardians make it
    // themselves.
    createAnswer: (dice, { userAccountId, guardianIds: [guardian] }) =>
      dice.chance(0.8) ? { booleanValue: true, userValue: guardian ?? userAccountId } : null,
  },
  {
    tag: 'Member Information',
    title: 'How did you hear about us?',
    type: 'MULTInSINGLEANSWER',
    options: ['A friend', 'School', 'The club’s website', 'I just walked past'],
    createAnswer: (dice) => ({ textValue: dice.pick(['A friend', 'School', 'The club’s website']) }),
  },
  {
    tag: 'Member Information',
    title: 'Is there anything our welfare officer should know?',
    type: 'LONG_TEXT',
    sensitive: true,
    createAnswer: (dice) =>
      dice.chance(0.3) ? { textValue: 'Please ring me before the first session.' } : null,
  },
  {
    tag: 'General',
    title: 'What could you help us with?',
    type: 'MULTInMULTIANSWER',
    options: ['Driving', 'Refereeing', 'Tea, cake and the bar', 'Nothing for now'],
    ageGroup: 'ADULTS',
    // One text holds several choices: “Driving,Refereeing” is two options joined by a comma
    // without a space, while the comma in “Tea, cake and the bar” belongs to a single option.
    createAnswer: (dice) => ({
      textValue: dice.pick(['Driving', 'Driving,Refereeing', 'Tea, cake and the bar']),
    }),
  },
];

type QuestionTexts = Pick<RegistrationOption, 'title'> &
  Partial<Pick<RegistrationOption, 'description' | 'options'>>;
/**
 * `texts` is a record of all languages, so a new `Language` doesn’t compile until each suggestion
 * is translated.
 */
type Suggestion = Pick<RegistrationOption, 'tag' | 'type'> &
  Partial<RegistrationOption> & { texts: Record<Language, QuestionTexts> };

/**
 * The English title also identifies a suggestion when its translation is looked up, so it has to
 * be unique in this list. The `!{clubName}` placeholders are stored as they are.
 */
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
    // Stored suggestions have the English texts, so an unchanged title leads back to its
    // translations. After a rewording nothing matches, and the question is returned with its new
    // text.
    const suggestion = suggestions.find(({ texts }) => texts.en.title === question.title);
    // The translation is spread last to replace the English title, description and options. This
    // makes a new object, whereas an unmatched question is the stored object itself.
    return suggestion ? { ...question, ...suggestion.texts[language] } : question;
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
  settings: Partial<ClubRegistrationOption>,
): ClubRegistrationOption {
  // `settings` comes last, so that it overrides the defaults above it.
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
    ...settings,
  };
}

export const questionsAndAnswersOf = areaState((world: World): QuestionsAndAnswers => {
  const questionsByClub = new Map<string, RegistrationOption[]>();
  const answers = new Map<string, RegistrationAnswer>();
  // The suggestions take their ids before the demo forms do, from the same `registrationOption`
  // sequence. Swapping the two steps would give the questions other ids.
  const suggestedQuestions = suggestions.map((suggestion) => createSuggestedQuestion(world, suggestion));
  const clubsWithQuestions = world
    .demoClubs()
    .filter(({ editedRegistrationOptions }) => editedRegistrationOptions);
  for (const clubRecord of clubsWithQuestions) {
    // The map of answers is passed along and filled there, because the state that will hold it
    // doesn’t exist until this function returns.
    questionsByClub.set(clubRecord.club, createDemoForm(world, clubRecord, answers));
  }
  return { suggestedQuestions, questionsByClub, answers };
});

/**
 * Takes `texts` out of the suggestion and stores the English ones in the question. There is no
 * `clubOption`, as no club has chosen settings for it yet.
 */
function createSuggestedQuestion(world: World, { texts, ...question }: Suggestion): RegistrationOption {
  return {
    registrationOptionId: world.nextId('registrationOption'),
    dravoVoucherId: 0,
    isLive: true,
    deleted: -1,
    newRegistrations: false,
    ...question,
    ...texts.en,
    clubOption: null,
    value: null,
  };
}

/** Creates the questions of a demo club, and adds its members’ answers to `answers`. */
function createDemoForm(
  world: World,
  { club, dravoVoucherId, registrationSettings }: StoredClub,
  answers: Map<string, RegistrationAnswer>,
): RegistrationOption[] {
  const createQuestion = (
    question: Pick<RegistrationOption, 'tag' | 'title' | 'type'>,
    settings: Partial<ClubRegistrationOption>,
  ): RegistrationOption => {
    // One id serves as both `registrationOptionId` and `clubRegistrationOptionId`. Answers are
    // stored by the first, while `storeTextAnswer` finds its question by the second.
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

  const questions = demoQuestions.map((demoQuestion, orderIndex) => {
    // Separates what doesn’t belong in a question: the function that creates answers, and the two
    // settings that go into `clubOption`.
    const { createAnswer, required = false, ageGroup = 'ALL', ...questionFields } = demoQuestion;
    const question = createQuestion(questionFields, { ageGroup, required, orderIndex });
    for (const member of world.demoMembers(club)) {
      // The seed gives the same answers whenever the demo data is created. Member address 7 and
      // question 2 give 352. The factor 50 keeps seeds apart for up to 50 questions: index 50 of
      // address 7 would give 400, the same as index 0 of address 8.
      const dice = new Dice(member.addressId * 50 + orderIndex);
      addDemoAnswer(world, member, question, createAnswer(dice, member), answers);
    }
    return question;
  });
  if (registrationSettings?.waitingRoom) {
    // The notice comes after the demo questions. They have the indexes 0 to 6, so it gets 7.
    questions.push(createQuestion(demoPrivacyNotice, { orderIndex: questions.length }));
  }
  return questions;
}

function addDemoAnswer(
  world: World,
  { userAccountId, joined }: Member,
  question: RegistrationOption,
  answer: Partial<RegistrationAnswer> | null,
  answers: Map<string, RegistrationAnswer>,
): void {
  if (!answer || isDemoPersonWithoutAnswers(world, userAccountId)) return;

  // Demo answers date from the day the member joined, unless the created answer has a date of its
  // own. They skip `storeAnswer`, so no profile is marked here.
  answers.set(answerKey(question, userAccountId), { userAccountId, answered: joined, ...answer });
}

/**
 * The space keeps the two ids apart. Without it, question 1 of user 23 and question 12 of user 3
 * would share the key “123”.
 */
const answerKey = ({ registrationOptionId }: RegistrationOption, userAccountId: number) =>
  `${registrationOptionId} ${userAccountId}`;

export function findAnswer(
  world: World,
  question: RegistrationOption,
  userAccountId: number,
): RegistrationAnswer | undefined {
  return questionsAndAnswersOf(world).answers.get(answerKey(question, userAccountId));
}

/** The questions of a club, also deleted ones. */
export function questionsOfClub(world: World, club: string): readonly RegistrationOption[] {
  // A club without an entry gets an empty list, so callers needn’t tell an unknown club from one
  // without questions.
  return questionsAndAnswersOf(world).questionsByClub.get(club) ?? [];
}

/** The questions that a member still has to answer. They depend on the member’s teams and roles. */
export function unansweredQuestions(world: World, member: Member): RegistrationOption[] {
  const { club, userAccountId } = member;
  const clubQuestions = questionsOfClub(world, club);
  if (!clubQuestions.length) return [];

  // Copies the questions before filling in `value`. Writing into the stored ones would show this
  // member’s answers to everybody in the club.
  const questionsWithAnswers = clubQuestions.map((question) => ({
    ...question,
    value: findAnswer(world, question, userAccountId) ?? null,
  }));
  const contact = new Contacts(world, club).contactOf(member);
  // The contact is built anew on each call, so the result follows the member’s present roles.
  // `reopenFormForNewQuestions` relies on this.
  const { questions } = questionsFor(contact, questionsWithAnswers, {
    club: world.clubs.get(club),
    live: true,
    noStatements: true,
    labels: labelsOf(world, club),
  });
  return questions.filter(needsAnswer);
}

/**
 * Changes a member’s teams or roles. If the member then gets new questions, the club asks them to complete the form
 * again.
 */
export function reopenFormForNewQuestions(world: World, member: Member, changeRoles: () => void): void {
  const hasCompletedForm = formCompletedAt(world, member) >= 0;
  // There is no completed form to reopen, but the change itself still has to happen.
  if (!hasCompletedForm) {
    changeRoles();
    return;
  }

  // This has to come before `changeRoles`, because afterwards the earlier roles can’t be seen any
  // more.
  const previousQuestions = unansweredQuestions(world, member);
  const previousIds = new Set(previousQuestions.map(({ registrationOptionId }) => registrationOptionId));
  changeRoles();
  // Compares ids and not counts. If question 4 no longer applies but question 9 does, the number
  // stays the same, and the form is still reopened.
  const hasNewQuestions = unansweredQuestions(world, member).some(
    ({ registrationOptionId }) => !previousIds.has(registrationOptionId),
  );
  if (hasNewQuestions) {
    // A negative time fails the `>= 0` test above, so the form counts as not completed.
    formCompletionTimesOf(world).set(member.addressId, -1);
  }
}

/** Stores an answer that is only text, such as one from an imported list. */
export function storeTextAnswer(
  { world, club }: { world: World; club: string },
  clubRegistrationOptionId: UntrustedId | number,
  userAccountId: number,
  textValue: string,
  replacesExisting = false,
): void {
  const question = questionsOfClub(world, club).find(({ clubOption }) =>
    matchesId(clubRegistrationOptionId, clubOption?.clubRegistrationOptionId ?? 0),
  );
  // Blank text is ignored even with `replacesExisting`, so an empty cell in a list can’t erase an
  // answer. An unknown question id is passed over without an error.
  if (!question || !textValue.trim()) return;

  // Members who come back may have answered the question themselves, so their answer stays.
  const previousText = findAnswer(world, question, userAccountId)?.textValue?.trim();
  if (previousText && !replacesExisting) return;

  // Goes through `storeAnswer`, so that imported medical information is marked in the profile,
  // too.
  storeAnswer({ world, club }, question, { userAccountId, textValue, answered: Date.now() });
}

/**
 * Copies somebody’s answers to another record of the same person. If that record already has an answer to a question,
 * the more important one of the two stays.
 */
export function copyAnswers({ world, club }: Session, previousUserId: number, newUserId: number): void {
  for (const question of questionsOfClub(world, club)) {
    const answer = findAnswer(world, question, previousUserId);
    const existingAnswer = findAnswer(world, question, newUserId);
    if (!answer) continue;

    // On a tie the existing answer stays: 2 against 1 is copied, but 1 against 1 isn’t.
    const isMoreImportant =
      !existingAnswer || importanceOfAnswer(question, answer) > importanceOfAnswer(question, existingAnswer);
    if (isMoreImportant) {
      // `storeAnswer` takes the key from the answer’s own `userAccountId`, so the copy needs the
      // new one. The previous record keeps its answer.
      storeAnswer({ world, club }, question, { ...answer, userAccountId: newUserId });
    }
  }
}

/** Removes a member’s written answers. A club can also import such answers, but it can’t agree to anything for others. */
export function removeTextAnswers({ world, club }: Session, userAccountId: number): void {
  for (const question of questionsOfClub(world, club)) {
    // Answers without text, such as an agreed declaration with just a `booleanValue`, stay. Marks
    // in the member’s profile aren’t changed here either.
    if (findAnswer(world, question, userAccountId)?.textValue) {
      questionsAndAnswersOf(world).answers.delete(answerKey(question, userAccountId));
    }
  }
}

/** Returns 2 for an answer that has medical information or refuses photos, 1 for any other answer, and 0 for an empty one. */
function importanceOfAnswer(question: RegistrationOption, answer: RegistrationAnswer): number {
  // This test comes first, because the next one would give such an answer no more than 1.
  if (isProtectiveAnswer(question, answer)) return 2;
  // `isAnswered` reads the answer from the question’s `value`, which is null in stored questions.
  // The copy supplies it.
  return isAnswered({ ...question, value: answer }) ? 1 : 0;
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
  const { userAccountId } = answer;
  // Has to be read before the new answer replaces it. Otherwise the answer would be compared with
  // itself, and a changed photo permission would go unnoticed.
  const previousAnswer = findAnswer(world, question, userAccountId) ?? null;
  questionsAndAnswersOf(world).answers.set(answerKey(question, userAccountId), answer);

  const member = world.membership(club, userAccountId);
  const profileMarks = createProfileMarks(question, previousAnswer, answer);
  // Without a membership the answer is stored, but there is no profile to mark. Without marks the
  // member isn’t touched, so `edited` keeps its time.
  if (member && Object.keys(profileMarks).length) {
    storeProfileMarks(world, member, profileMarks);
  }
}

type ProfileMarks = Partial<Pick<ContactAddress, 'hasMedicalData' | 'photoPermission'>>;

/** Returns the fields of a member’s profile that change with an answer. */
function createProfileMarks(
  question: RegistrationOption,
  previousAnswer: RegistrationAnswer | null,
  answer: RegistrationAnswer,
): ProfileMarks {
  const marks: ProfileMarks = {};
  // The mark is set here but not taken back: a later answer without medical information leaves
  // `hasMedicalData` as it was.
  if (question.medicalData && hasMedicalInfo(question, answer)) {
    marks.hasMedicalData = true;
  }
  const photoPermission = question.photoPermission ? allowsPhotos(question, answer) : undefined;
  // Marks the permission only if it differs from the previous answer. Saving the same answer again
  // then doesn’t overwrite what the profile says by now.
  const isPermissionChanged =
    photoPermission !== undefined && photoPermission !== allowsPhotos(question, previousAnswer);
  if (isPermissionChanged) {
    marks.photoPermission = photoPermission;
  }
  return marks;
}

function storeProfileMarks(world: World, member: Member, marks: ProfileMarks): void {
  const { addressId, club, userAccountId } = member;
  const { addresses } = directoryOf(world);
  // A demo member may have no stored address yet. The first one stored has to start from the demo
  // details, or it would contain nothing but the marks.
  const defaultAddress = world.isDemo(club) ? createDemoAddress(member) : {};
  const previousAddress = addresses.get(addressId) ?? defaultAddress;
  // Makes a new object, because `previousAddress` is still needed to tell whether the refusal is
  // new.
  const address = { ...previousAddress, ...marks };
  addresses.set(addressId, address);
  member.edited = Date.now();

  // Reports the step from not refusing to refusing. If the profile already had a refusal, storing
  // further marks doesn’t report the member again.
  const isNewRefusal = hasRefusedPhotos({ address }) && !hasRefusedPhotos({ address: previousAddress });
  if (isNewRefusal) {
    reportHiddenMember(world, club, userAccountId);
  }
}
