import { ageOf, isLive, labelsById } from './members';
import { choicesOf, splitAnswer } from './registration-options';
import type { Contact, ContactLabel } from './wire/contacts';
import type {
  ClubRegistrationOption,
  RegistrationAgeGroup,
  RegistrationAnswer,
  RegistrationOption,
} from './wire/registration';
import type { ClubRecord } from './wire/session';

const NINETY_DAYS = 7_776_000_000;

/** The settings of a question that the club hasn't changed. */
export const defaultClubOption: ClubRegistrationOption = {
  clubRegistrationOptionId: 0,
  dravoVoucherId: 0,
  deleted: -1,
  isLive: false,
  ageGroup: 'ALL',
  required: false,
  requiresGuardian: false,
  contactLabelIds: [],
  orderIndex: 0,
  edited: -1,
};

export interface QuestionFilter {
  ageGroup?: RegistrationAgeGroup;
  /** Returns only the privacy notices. */
  privacyOnly?: boolean;
  /** Leaves out questions that the club has switched off. */
  live?: boolean;
  /** The sections of the member who is asked. */
  sections?: readonly number[];
  /** The member who is asked. */
  answering?: Pick<Contact, 'dob' | 'address'>;
  noStatements?: boolean;
  club?: Omit<ClubRecord, 'unseen'>;
}

export function filterQuestions(
  questions: readonly RegistrationOption[],
  filter: QuestionFilter,
): RegistrationOption[] {
  const { ageGroup = 'ALL', privacyOnly, live, sections, answering, noStatements, club } = filter;
  const isNew = Date.now() - (answering?.address.createdTimestamp ?? 0) < NINETY_DAYS;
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

/** The sections that a member registered for. This is empty if all questions are for all sections. */
export function registeredSectionIds(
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

export interface MemberQuestions {
  ageGroup: RegistrationAgeGroup;
  questions: RegistrationOption[];
  /** Explains to support staff how the age group was chosen. */
  reason: string;
}

/**
 * The questions that a club asks a member, as a junior, a guardian or an adult. A parent who also plays first gets the
 * questions for guardians. Once these are answered, they get those for adults.
 */
export function questionsFor(
  member: Pick<Contact, 'dob' | 'addressLabels'>,
  questions: readonly RegistrationOption[],
  { labels, ...filter }: Omit<QuestionFilter, 'ageGroup' | 'sections'> & { labels: readonly ContactLabel[] },
): MemberQuestions {
  const cutOff = filter.club?.registrationSettings?.juniorCutOffDate;
  const sections = registeredSectionIds(member, questions, labels);
  const of = (ageGroup: RegistrationAgeGroup) =>
    filterQuestions(questions, { ...filter, ageGroup, sections });
  const age = ageOf(member.dob, cutOff);
  if (age !== 'Unknown' && age < 18) {
    return { ageGroup: 'JUNIORS', questions: of('JUNIORS'), reason: `JUNIORS, ${age} ${cutOff ?? 'n/a'}` };
  }

  const roles = member.addressLabels.filter(isLive).map(({ clubRole }) => clubRole);
  if (!roles.some(({ name }) => name === 'Guardian')) {
    return { ageGroup: 'ADULTS', questions: of('ADULTS'), reason: 'ADULTS, ' };
  }

  const asGuardian = of('GUARDIANS');
  if (asGuardian.some(needsAnswer) || !roles.some(({ isPlayer }) => isPlayer)) {
    return { ageGroup: 'GUARDIANS', questions: asGuardian, reason: 'GUARDIANS, ' };
  }
  return { ageGroup: 'ADULTS', questions: of('ADULTS'), reason: 'GUARDIANS, ADULTS, ' };
}

/**
 * Whether a question still needs an answer. An empty answer is enough, unless the club requires one. The club may have
 * decided that after the question was answered.
 */
export const needsAnswer = (question: RegistrationOption) =>
  question.type !== 'STATEMENT' &&
  (!question.value ||
    hasOutdatedAnswer(question) ||
    (!!question.clubOption?.required && !isAnswered(question)));

/** Whether the club has changed the type of a question since it was answered, for example from yes or no to text. */
export function hasOutdatedAnswer({ type, value }: RegistrationOption): boolean {
  if (!value) return false;
  const [isYesOrNo, isText] = [value.booleanValue !== undefined, value.textValue !== undefined];
  return isYesOrNo !== isText && isText === ['BOOLEAN', 'DECLARATION'].includes(type);
}

/**
 * An answer as text. If the club has changed the type of the question since, this still includes the old answer, so that
 * nobody's allergy gets lost.
 */
export function answerText(
  { type, medicalData }: Pick<RegistrationOption, 'type' | 'medicalData'>,
  { booleanValue, textValue = '' }: RegistrationAnswer,
  yesOrNo: (is: boolean) => string,
): string {
  const isTold = booleanValue !== undefined && (type === 'BOOLEAN' || (medicalData && booleanValue));
  const words = booleanValue === false ? '' : textValue.trim();
  return [isTold ? yesOrNo(booleanValue) : '', words].filter(Boolean).join(': ');
}

/** Whether an answer is enough for a required question. */
export function isAnswered({ type, value }: RegistrationOption): boolean {
  if (!value) return false;
  if (type === 'BOOLEAN') return value.booleanValue !== undefined;
  if (type === 'DECLARATION') return value.booleanValue !== undefined && (value.userValue ?? 0) > 0;
  // The second case is an earlier "yes" that somebody has looked at again without adding a text.
  return !!value.textValue?.trim() || (!!value.booleanValue && value.textValue === '');
}

/** What people write if they have nothing to report. */
const nothing = new Set(
  [
    'no',
    'n/a',
    'nil',
    'none',
    'not applicable',
    'nome',
    'na',
    'none known',
    'no info',
    'N.A',
    'no e',
    'nothing',
    'none aware of',
    '-',
    '.',
    'non',
    'n!a',
    'nonw',
    'fighting fit 😊',
    'no medical conditions',
    'no additional information.',
    'what is medial information?',
    'No medical condition or allergies',
    'nad',
    'n a',
    'no issues',
    'nothing to tell',
    'nope',
    'n/',
    'no known allergies',
    'no allergies',
    'ninguna',
    'ninguno',
    'ninguna conocida',
    'ninguna alergia',
    'ninguna enfermedad',
    'ninguna de ellas',
    'ninguna de las anteriores',
    'none of these',
    'none of the above',
    'nada',
    'nada que declarar',
    'no tiene',
    'no tengo',
    'no hay',
    'no procede',
    'no aplica',
    'sin alergias',
    'sin alergias conocidas',
  ].map(bare),
);
const isNothing = (text: string) => nothing.has(bare(text));

function bare(text: string): string {
  return text.trim().toLowerCase().replace(/\.$/, '');
}

/** Whether an answer contains something that matters in a medical emergency. */
export function hasMedicalInfo(
  question: RegistrationOption,
  answer: RegistrationAnswer | null = question.value,
) {
  if (!answer) return false;
  const { booleanValue, textValue = '', userValue = 0 } = answer;
  const choices = choicesOf(question);
  // This "yes" is from a time when the club didn't ask for a text yet.
  if (booleanValue && !textValue && question.type !== 'DECLARATION') return true;
  switch (question.type) {
    case 'BOOLEAN':
      return booleanValue === true;
    case 'TEXT':
    case 'LONG_TEXT':
      return textValue.length > 1 && !isNothing(textValue);
    case 'DECLARATION':
      return !!booleanValue && userValue > 0;
    case 'MULTInSINGLEANSWER':
      // The last choice means "none". It may have had another text when somebody answered, so look for such words first.
      if (!textValue || isNothing(textValue)) return false;
      return choices.length === 1 ? textValue === choices[0] : textValue !== choices.at(-1);
    case 'MULTInMULTIANSWER':
      return splitAnswer(textValue, choices).some(
        (choice) => !isNothing(choice) && choice !== choices.at(-1),
      );
    default:
      return false;
  }
}

/** Whether an answer refuses photos. This can also be a text such as "no". */
export function checkPhoto({ type, value }: RegistrationOption, answer: RegistrationAnswer | null = value) {
  if (!answer) return false;
  const { booleanValue, textValue = '', userValue } = answer;
  if (type === 'BOOLEAN') return booleanValue !== true;
  if (type === 'DECLARATION') return booleanValue !== undefined && userValue === 0;
  return type !== 'MULTInMULTIANSWER' && type !== 'STATEMENT' && textValue.trim().toLowerCase() === 'no';
}

/** Whether an answer allows photos. A text can only refuse them. Undefined if the answer says neither. */
export function allowsPhotos(
  question: RegistrationOption,
  answer: RegistrationAnswer | null,
): boolean | undefined {
  const { booleanValue, textValue } = answer ?? {};
  return booleanValue ?? (textValue && checkPhoto(question, answer) ? false : undefined);
}

/** Whether an answer protects the person who gave it: it mentions a medical condition, or refuses photos. */
export function isProtectiveAnswer(question: RegistrationOption, answer: RegistrationAnswer | null): boolean {
  if (!answer) return false;
  // The club may have changed the type of the question since.
  const given = answer.textValue === undefined ? 'BOOLEAN' : 'TEXT';
  const asked = hasOutdatedAnswer({ ...question, value: answer })
    ? ({ ...question, type: given } as const)
    : question;
  return (
    (!!question.medicalData && hasMedicalInfo(asked, answer)) ||
    (!!question.photoPermission && allowsPhotos(asked, answer) === false)
  );
}

/** Removes punctuation from the end of a text, so that more can be added. */
function open(text: string): string {
  let end = text.length;
  while (end > 0 && /[\s,.;]/.test(text.charAt(end - 1))) {
    end--;
  }
  return text.slice(0, end).trimStart();
}

/** What `text` adds to `known`, or undefined if it doesn't begin with `known`. */
export function addedTo(known: string, text: string): string | undefined {
  const begin = open(known);
  const rest = text.trimStart().slice(begin.length);
  const isThere = text.trimStart().startsWith(begin) && !/^[\p{L}\p{N}-]/u.test(rest);
  return isThere ? rest.replace(/^[\s.,;]+/, '') : undefined;
}

export const appendText = (known: string, added: string): string =>
  added ? [open(known), added].filter(Boolean).join(', ') : known;
