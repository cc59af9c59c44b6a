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
  const { ageGroup = 'ALL', answering } = filter;
  const isNewMember = Date.now() - (answering?.address.createdTimestamp ?? 0) < NINETY_DAYS;

  return questions.filter((question) => {
    const { clubOption, title, description } = question;
    if (!clubOption || clubOption.deleted !== -1) return false;
    if (filter.live && !clubOption.isLive) return false;

    const isForNewMembersOnly = question.newRegistrations !== false;
    if (answering && isForNewMembersOnly && !isNewMember) return false;

    const isPrivacyNotice = question.tag.includes('Privacy');
    if (filter.privacyOnly) return isPrivacyNotice && !!(title || description);
    if (isPrivacyNotice) return false;
    return ageGroup === 'ALL' || isForAgeGroup(question, clubOption, ageGroup, filter);
  });
}

function isForAgeGroup(
  question: RegistrationOption,
  clubOption: ClubRegistrationOption,
  ageGroup: RegistrationAgeGroup,
  filter: QuestionFilter,
): boolean {
  const askedGroups = ageGroup === 'GUARDIANS' ? [ageGroup] : ['ALL', ageGroup];
  if (!askedGroups.includes(clubOption.ageGroup)) return false;

  const needsAdult = ageGroup === 'JUNIORS' && clubOption.requiresGuardian;
  if (needsAdult && !isAnsweredByAdult(filter)) return false;
  if (filter.noStatements && question.type === 'STATEMENT') return false;

  const { sections } = filter;
  const questionSections = clubOption.contactLabelIds ?? [];
  if (!sections || !questionSections.length) return true;
  return questionSections.some((id) => sections.includes(id));
}

function isAnsweredByAdult({ answering, club }: QuestionFilter): boolean {
  if (!answering) return true;
  const age = ageOf(answering.dob, club?.registrationSettings?.juniorCutOffDate);
  return age === 'Unknown' || age > 18;
}

/** The sections that a member registered for. This is empty if all questions are for all sections. */
export function registeredSectionIds(
  member: Pick<Contact, 'addressLabels'>,
  questions: readonly RegistrationOption[],
  labels: readonly ContactLabel[],
): number[] {
  const isAnyLimited = questions.some(({ clubOption }) => clubOption?.contactLabelIds?.length);
  if (!isAnyLimited) return [];

  const liveLabels = labelsById(labels.filter(isLive));
  const sectionIds = new Set<number>();
  for (const place of member.addressLabels.filter(isLive)) {
    const label = liveLabels.get(place.contactLabelId);
    if (!label) continue;

    if (label.displayRegistration || label.displayAddressBook) {
      sectionIds.add(place.contactLabelId);
    }
    sectionIds.add(label.parentSectionContactLabelId);
  }
  return [...sectionIds].filter(Boolean);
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
  options: Omit<QuestionFilter, 'ageGroup' | 'sections'> & { labels: readonly ContactLabel[] },
): MemberQuestions {
  const { labels, ...filter } = options;
  const sections = registeredSectionIds(member, questions, labels);
  const questionsOf = (ageGroup: RegistrationAgeGroup) =>
    filterQuestions(questions, { ...filter, ageGroup, sections });

  const cutOffDate = filter.club?.registrationSettings?.juniorCutOffDate;
  const age = ageOf(member.dob, cutOffDate);
  if (age !== 'Unknown' && age < 18) {
    const reason = `JUNIORS, ${age} ${cutOffDate ?? 'n/a'}`;
    return { ageGroup: 'JUNIORS', questions: questionsOf('JUNIORS'), reason };
  }

  const roles = member.addressLabels.filter(isLive).map(({ clubRole }) => clubRole);
  const isGuardian = roles.some(({ name }) => name === 'Guardian');
  if (!isGuardian) {
    return { ageGroup: 'ADULTS', questions: questionsOf('ADULTS'), reason: 'ADULTS, ' };
  }

  const guardianQuestions = questionsOf('GUARDIANS');
  const isPlayer = roles.some((role) => role.isPlayer);
  if (!isPlayer || guardianQuestions.some(needsAnswer)) {
    return { ageGroup: 'GUARDIANS', questions: guardianQuestions, reason: 'GUARDIANS, ' };
  }
  return { ageGroup: 'ADULTS', questions: questionsOf('ADULTS'), reason: 'GUARDIANS, ADULTS, ' };
}

/**
 * Whether a question still needs an answer. If the club has made it required since it was answered, an empty answer is
 * no longer enough.
 */
export function needsAnswer(question: RegistrationOption): boolean {
  if (question.type === 'STATEMENT') return false;
  if (!question.value || hasOutdatedAnswer(question)) return true;

  const isRequired = !!question.clubOption?.required;
  return isRequired && !isAnswered(question);
}

/** Whether the club has changed the type of a question since it was answered, for example from yes or no to text. */
export function hasOutdatedAnswer(question: Pick<RegistrationOption, 'type' | 'value'>): boolean {
  if (!question.value) return false;
  const hasYesOrNo = question.value.booleanValue !== undefined;
  const hasText = question.value.textValue !== undefined;
  if (hasYesOrNo === hasText) return false;

  const needsYesOrNo = ['BOOLEAN', 'DECLARATION'].includes(question.type);
  return needsYesOrNo ? hasText : hasYesOrNo;
}

/**
 * An answer as text. If the club has changed the type of the question since, this still includes the old answer, so that
 * nobody's allergy gets lost.
 */
export function answerText(
  question: Pick<RegistrationOption, 'type' | 'medicalData'>,
  answer: RegistrationAnswer,
  yesOrNo: (isYes: boolean) => string,
): string {
  const { booleanValue, textValue = '' } = answer;
  const parts: string[] = [];

  const isMedicalYes = question.medicalData && booleanValue;
  if (booleanValue !== undefined && (question.type === 'BOOLEAN' || isMedicalYes)) {
    parts.push(yesOrNo(booleanValue));
  }
  if (booleanValue !== false) {
    parts.push(textValue.trim());
  }
  return parts.filter(Boolean).join(': ');
}

/** Whether an answer is enough for a required question. */
export function isAnswered(question: Pick<RegistrationOption, 'type' | 'value'>): boolean {
  if (!question.value) return false;
  const { booleanValue, textValue, userValue = 0 } = question.value;
  if (question.type === 'BOOLEAN') return booleanValue !== undefined;
  if (question.type === 'DECLARATION') return booleanValue !== undefined && userValue > 0;

  // Somebody may have looked at their earlier "yes" again without adding a text.
  const hasConfirmedYes = !!booleanValue && textValue === '';
  return !!textValue?.trim() || hasConfirmedYes;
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
  ].map(normaliseAnswer),
);
const isNothing = (text: string) => nothing.has(normaliseAnswer(text));

function normaliseAnswer(text: string): string {
  return text.trim().toLowerCase().replace(/\.$/, '');
}

/** Whether an answer contains something that matters in a medical emergency. */
export function hasMedicalInfo(
  question: RegistrationOption,
  answer: RegistrationAnswer | null = question.value,
): boolean {
  if (!answer) return false;

  const { booleanValue, textValue = '', userValue = 0 } = answer;
  const choices = choicesOf(question);
  // This "yes" is from a time when the club didn't ask for a text yet.
  const isYesWithoutText = !!booleanValue && !textValue && question.type !== 'DECLARATION';
  if (isYesWithoutText) return true;

  switch (question.type) {
    case 'BOOLEAN':
      return booleanValue === true;
    case 'TEXT':
    case 'LONG_TEXT':
      return textValue.length > 1 && !isNothing(textValue);
    case 'DECLARATION':
      return !!booleanValue && userValue > 0;
    case 'MULTInSINGLEANSWER':
      if (choices.length === 1) return textValue === choices[0] && !isNothing(textValue);
      return !!textValue && isMedicalChoice(textValue, choices);
    case 'MULTInMULTIANSWER':
      return splitAnswer(textValue, choices).some((choice) => isMedicalChoice(choice, choices));
    default:
      return false;
  }
}

/**
 * The last choice means "none". It may have had another text when somebody answered, so this also looks for words such as
 * "nothing".
 */
function isMedicalChoice(choice: string, choices: readonly string[]): boolean {
  const isLastChoice = choice === choices.at(-1);
  return !isLastChoice && !isNothing(choice);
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
  if (typeof answer?.booleanValue === 'boolean') return answer.booleanValue;
  const isRefusal = !!answer?.textValue && checkPhoto(question, answer);
  return isRefusal ? false : undefined;
}

/** Whether an answer protects the person who gave it: it mentions a medical condition, or refuses photos. */
export function isProtectiveAnswer(question: RegistrationOption, answer: RegistrationAnswer | null): boolean {
  if (!answer) return false;
  const answeredQuestion = asAnswered(question, answer);
  const isMedical = !!question.medicalData && hasMedicalInfo(answeredQuestion, answer);
  const isPhotoRefusal = !!question.photoPermission && allowsPhotos(answeredQuestion, answer) === false;
  return isMedical || isPhotoRefusal;
}

/** The question with the type that it had when it was answered. The club may have changed it since. */
function asAnswered(question: RegistrationOption, answer: RegistrationAnswer): RegistrationOption {
  if (!hasOutdatedAnswer({ type: question.type, value: answer })) return question;
  const type = answer.textValue === undefined ? 'BOOLEAN' : 'TEXT';
  return { ...question, type };
}

/** Removes punctuation from the end of a text, so that more can be added. */
function withoutEndPunctuation(text: string): string {
  let end = text.length;
  while (end > 0 && /[\s,.;]/.test(text.charAt(end - 1))) {
    end--;
  }
  return text.slice(0, end).trimStart();
}

/** What `text` adds to `known`, or undefined if it doesn't begin with `known`. */
export function addedTo(known: string, text: string): string | undefined {
  const beginning = withoutEndPunctuation(known);
  const trimmedText = text.trimStart();
  if (!trimmedText.startsWith(beginning)) return undefined;

  const rest = trimmedText.slice(beginning.length);
  const isSameWordContinued = /^[\p{L}\p{N}-]/u.test(rest);
  return isSameWordContinued ? undefined : rest.replace(/^[\s.,;]+/, '');
}

export function appendText(text: string, addition: string): string {
  if (!addition) return text;
  return [withoutEndPunctuation(text), addition].filter(Boolean).join(', ');
}
