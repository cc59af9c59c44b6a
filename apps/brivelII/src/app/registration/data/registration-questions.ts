import { choicesOf, chosenIn } from '@common/registration-options';
import { ageOf, isLive, labelsById } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { RegistrationAgeGroup, RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';

const NINETY_DAYS = 7_776_000_000;

export interface QuestionFilter {
  ageGroup?: RegistrationAgeGroup;
  /** Only what the club says about people's data. */
  privacyOnly?: boolean;
  /** Leaves out what the club has switched off. */
  live?: boolean;
  /** Of the member who is asked. */
  sections?: readonly number[];
  /** Who answers. */
  answering?: Pick<Contact, 'dob' | 'address'>;
  noStatements?: boolean;
  club?: ClubRecord;
}

/** Those of a club's questions that concern somebody. */
export function filterQuestions(
  questions: readonly RegistrationOption[],
  filter: QuestionFilter,
): RegistrationOption[] {
  const { ageGroup = 'ALL', privacyOnly, live, sections, answering, noStatements, club } = filter;
  const isNew = Date.now() - (answering?.address?.createdTimestamp ?? 0) < NINETY_DAYS;
  const cutOff = club?.registrationSettings?.juniorCutOffDate;
  const age = answering && ageOf(answering.dob, cutOff);
  const isGrownUp = age === undefined || age === 'Unknown' || age > 18;
  return questions.filter(({ clubOption, newRegistrations, tag, title, description, type }) => {
    if (!clubOption || clubOption.deleted !== -1 || (live && !clubOption.isLive)) return false;
    if (answering && newRegistrations !== false && !isNew) return false;
    const isPrivacy = tag.includes('Privacy');
    if (privacyOnly) return isPrivacy && !!(title || description);
    if (isPrivacy) return false;
    if (ageGroup === 'ALL') return true;
    const groups = ageGroup === 'GUARDIANS' ? [ageGroup] : ['ALL', ageGroup];
    if (!groups.includes(clubOption.ageGroup)) return false;
    if (ageGroup === 'JUNIORS' && clubOption.requiresGuardian && !isGrownUp) return false;
    if (noStatements && type === 'STATEMENT') return false;
    const limited = clubOption.contactLabelIds ?? [];
    return !sections || !limited.length || limited.some((id) => sections.includes(id));
  });
}

/** The sections that a member registered for, as far as a question is limited to any. */
export function sectionsOf(
  { addressLabels }: Pick<Contact, 'addressLabels'>,
  questions: readonly RegistrationOption[],
  labels: readonly ContactLabel[],
): number[] {
  if (!questions.some(({ clubOption }) => clubOption?.contactLabelIds?.length)) return [];
  const byId = labelsById(labels.filter(isLive));
  const found = addressLabels.filter(isLive).flatMap(({ contactLabelId }) => {
    const label = byId.get(contactLabelId);
    if (!label) return [];
    const own = label.displayRegistration || label.displayAddressBook ? [contactLabelId] : [];
    return [...own, label.parentSectionContactLabelId].filter(Boolean);
  });
  return [...new Set(found)];
}

/** What people write who have nothing to tell. */
const nothing = new Set(
  [
    ...['no', 'n/a', 'nil', 'none', 'not applicable', 'nome', 'na', 'none known', 'no info', 'N.A', 'no e'],
    ...[
      'nothing',
      'none aware of',
      '-',
      '.',
      'non',
      'n!a',
      'nonw',
      'fighting fit 😊',
      'no medical conditions',
    ],
    ...['no additional information.', 'what is medial information?', 'No medical condition or allergies'],
    ...['nad', 'n a', 'no issues', 'nothing to tell', 'nope', 'n/'],
  ].map((text) => text.toLowerCase()),
);
const isNothing = (text: string) => nothing.has(text.trim().toLowerCase());

/** Whether an answer tells something that has to be known when somebody is hurt. */
export function isMedical(question: RegistrationOption, answer: RegistrationAnswer | null = question.value) {
  if (!answer) return false;
  const { booleanValue, textValue = '', userValue = 0 } = answer;
  const choices = choicesOf(question);
  switch (question.type) {
    case 'BOOLEAN':
      return booleanValue === true;
    case 'TEXT':
    case 'LONG_TEXT':
      return textValue.length > 1 && !isNothing(textValue);
    case 'DECLARATION':
      return !!booleanValue && userValue > 0;
    case 'MULTInSINGLEANSWER':
      return !!textValue && (choices.length === 1 ? textValue === choices[0] : textValue !== choices.at(-1));
    case 'MULTInMULTIANSWER':
      return chosenIn(textValue, choices).some((choice) => !isNothing(choice) && choice !== choices.at(-1));
    default:
      return false;
  }
}
