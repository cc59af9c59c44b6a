import type { RegistrationAgeGroup, RegistrationOption } from '@common/wire/registration';

export type FormSegment = 'Registration Form' | 'Privacy notice';
export const ageGroups = ['ALL', 'ADULTS', 'JUNIORS', 'GUARDIANS'] as const satisfies RegistrationAgeGroup[];

export const isDeletedQuestion = ({ clubOption, deleted = -1 }: RegistrationOption) =>
  (clubOption?.deleted ?? deleted) > -1;

/** The club asks it; others are suggestions of the product. */
export const isClubQuestion = ({ dravoVoucherId, clubOption }: RegistrationOption) =>
  dravoVoucherId > 0 || !!clubOption?.dravoVoucherId;

const isPrivacy = ({ tag = '' }: RegistrationOption) =>
  tag.toLowerCase().replaceAll(' ', '') === 'privacynotice';

/** What a list of the club's questions shows, in the club's order. */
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

/** How many questions there are, and how many of them members are asked. */
export function countQuestions(options: readonly RegistrationOption[]) {
  const standing = options.filter((option) => !isDeletedQuestion(option));
  const live = standing.filter(({ clubOption }) => clubOption?.isLive).length;
  return {
    questionCount: standing.length,
    liveQuestionCount: live,
    notLiveQuestionCount: standing.length - live,
  };
}
