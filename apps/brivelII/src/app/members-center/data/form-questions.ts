import type { RegistrationAgeGroup, RegistrationOption } from '@common/wire/registration';

export type FormSegment = 'Registration Form' | 'Privacy notice';
export const ageGroups = ['ALL', 'ADULTS', 'JUNIORS', 'GUARDIANS'] as const satisfies RegistrationAgeGroup[];

export const isDeletedQuestion = ({ clubOption, deleted = -1 }: RegistrationOption) =>
  (clubOption?.deleted ?? deleted) > -1;

const isPrivacyNotice = ({ tag = '' }: RegistrationOption) =>
  tag.toLowerCase().replaceAll(' ', '') === 'privacynotice';

/** The questions for the selected segment and filter, in the club's order. */
export function filterRegistarOptions(
  options: readonly RegistrationOption[],
  segment: FormSegment,
  activeFilter: RegistrationAgeGroup,
): RegistrationOption[] {
  const questions = options.filter((option) => !isDeletedQuestion(option));
  if (segment === 'Privacy notice') return questions.filter(isPrivacyNotice);
  return questions.filter((question) => !isPrivacyNotice(question) && isForAgeGroup(question, activeFilter));
}

/** Whether these members are asked the question. */
function isForAgeGroup({ clubOption }: RegistrationOption, members: RegistrationAgeGroup): boolean {
  if (members === 'ALL') return true;

  const { ageGroup, requiresGuardian } = clubOption ?? {};
  if (members === 'GUARDIANS') return ageGroup === 'GUARDIANS' || !!requiresGuardian;
  return ageGroup === 'ALL' || ageGroup === members;
}

/** Counts the club's questions, and how many of them are switched on. */
export function countQuestions(options: readonly RegistrationOption[]) {
  const questions = options.filter((option) => !isDeletedQuestion(option));
  const liveQuestions = questions.filter(({ clubOption }) => clubOption?.isLive);
  return {
    questionCount: questions.length,
    liveQuestionCount: liveQuestions.length,
    notLiveQuestionCount: questions.length - liveQuestions.length,
  };
}

export interface ReorderedQuestions {
  options: RegistrationOption[];
  request: { clubRegistrationOptionId?: number; orderIndex?: number };
}

/**
 * Moves a question that was dragged to another place in the visible list. Returns the new order of all questions, and
 * the request for the server.
 */
export function moveDroppedQuestion(
  questions: readonly RegistrationOption[],
  visibleQuestions: readonly RegistrationOption[],
  fromIndex: number,
  toIndex: number,
): ReorderedQuestions | undefined {
  const movedQuestion = visibleQuestions[fromIndex];
  const targetQuestion = visibleQuestions[toIndex];
  if (!movedQuestion || !targetQuestion || movedQuestion === targetQuestion) return undefined;

  const otherQuestions = questions.filter((question) => question !== movedQuestion);
  const targetIndex = otherQuestions.indexOf(targetQuestion);
  // A question that was moved down comes after the target, and otherwise before it.
  const newIndex = fromIndex < toIndex ? targetIndex + 1 : targetIndex;
  const clubRegistrationOptionId = movedQuestion.clubOption?.clubRegistrationOptionId;
  const orderIndex = targetQuestion.clubOption?.orderIndex;
  const canSavePosition = clubRegistrationOptionId !== undefined && orderIndex !== undefined;
  return {
    options: [...otherQuestions.slice(0, newIndex), movedQuestion, ...otherQuestions.slice(newIndex)],
    request: canSavePosition ? { clubRegistrationOptionId, orderIndex } : {},
  };
}
