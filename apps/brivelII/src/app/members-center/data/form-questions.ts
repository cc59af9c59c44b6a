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
  const standing = options.filter((option) => !isDeletedQuestion(option));
  if (segment === 'Privacy notice') return standing.filter(isPrivacyNotice);
  return standing.filter((option) => {
    if (isPrivacyNotice(option)) return false;
    const { ageGroup, requiresGuardian } = option.clubOption ?? {};
    if (activeFilter === 'ALL') return true;
    if (activeFilter === 'GUARDIANS') return ageGroup === 'GUARDIANS' || !!requiresGuardian;
    return ageGroup === 'ALL' || ageGroup === activeFilter;
  });
}

/** Counts the club's questions, and how many of them are switched on. */
export function countQuestions(options: readonly RegistrationOption[]) {
  const standing = options.filter((option) => !isDeletedQuestion(option));
  const live = standing.filter(({ clubOption }) => clubOption?.isLive).length;
  return {
    questionCount: standing.length,
    liveQuestionCount: live,
    notLiveQuestionCount: standing.length - live,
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
  options: readonly RegistrationOption[],
  shown: readonly RegistrationOption[],
  from: number,
  to: number,
): ReorderedQuestions | undefined {
  const [moved, target] = [shown[from], shown[to]];
  if (!moved || !target || moved === target) return undefined;

  const others = options.filter((option) => option !== moved);
  const place = others.indexOf(target) + (from < to ? 1 : 0);
  const id = moved.clubOption?.clubRegistrationOptionId;
  const orderIndex = target.clubOption?.orderIndex;
  const isPlaced = id !== undefined && orderIndex !== undefined;
  return {
    options: [...others.slice(0, place), moved, ...others.slice(place)],
    request: isPlaced ? { clubRegistrationOptionId: id, orderIndex } : {},
  };
}
