import type { RegistrationAgeGroup, RegistrationOption } from '@common/wire/registration';

export type FormSegment = 'Registration Form' | 'Privacy notice';
export const ageGroups = ['ALL', 'ADULTS', 'JUNIORS', 'GUARDIANS'] as const satisfies RegistrationAgeGroup[];

export const isDeletedQuestion = ({ clubOption, deleted = -1 }: RegistrationOption) =>
  (clubOption?.deleted ?? deleted) > -1;

const isPrivacy = ({ tag = '' }: RegistrationOption) =>
  tag.toLowerCase().replaceAll(' ', '') === 'privacynotice';

/** The questions for the selected segment and filter, in the club's order. */
export function filterRegistarOptions(
  options: readonly RegistrationOption[],
  segment: FormSegment,
  activeFilter: RegistrationAgeGroup,
): RegistrationOption[] {
  const standing = options.filter((option) => !isDeletedQuestion(option));
  if (segment === 'Privacy notice') return standing.filter(isPrivacy);
  return standing.filter((option) => {
    if (isPrivacy(option)) return false;
    const { ageGroup, requiresGuardian } = option.clubOption ?? {};
    if (activeFilter === 'ALL') return true;
    if (activeFilter === 'GUARDIANS') return ageGroup === 'GUARDIANS' || !!requiresGuardian;
    return ageGroup === 'ALL' || ageGroup === activeFilter;
  });
}

/** Counts all questions, and those that are switched on. */
export function countQuestions(options: readonly RegistrationOption[]) {
  const standing = options.filter((option) => !isDeletedQuestion(option));
  const live = standing.filter(({ clubOption }) => clubOption?.isLive).length;
  return {
    questionCount: standing.length,
    liveQuestionCount: live,
    notLiveQuestionCount: standing.length - live,
  };
}

export interface Placed {
  options: RegistrationOption[];
  wish: { clubRegistrationOptionId?: number; orderIndex?: number };
}

/** Moves a question that was dropped in a filtered list. Returns the new order and the request for the server. */
export function placeAfterDrop(
  options: readonly RegistrationOption[],
  shown: readonly RegistrationOption[],
  from: number,
  to: number,
): Placed | undefined {
  const [moved, target] = [shown[from], shown[to]];
  if (!moved || !target || moved === target) return undefined;

  const others = options.filter((option) => option !== moved);
  const place = others.indexOf(target) + (from < to ? 1 : 0);
  const id = moved.clubOption?.clubRegistrationOptionId;
  const orderIndex = target.clubOption?.orderIndex;
  const isPlaced = id !== undefined && orderIndex !== undefined;
  return {
    options: [...others.slice(0, place), moved, ...others.slice(place)],
    wish: isPlaced ? { clubRegistrationOptionId: id, orderIndex } : {},
  };
}
