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

/** How a club asks a question about which it has decided nothing. */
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
  /** Only what the club says about people's data. */
  privacyOnly?: boolean;
  /** Leaves out what the club has switched off. */
  live?: boolean;
  /** Of the member who is asked. */
  sections?: readonly number[];
  /** Who answers. */
  answering?: Pick<Contact, 'dob' | 'address'>;
  noStatements?: boolean;
  club?: Omit<ClubRecord, 'unseen'>;
}

/** Those of a club's questions that concern somebody. */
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

export interface Asked {
  ageGroup: RegistrationAgeGroup;
  questions: RegistrationOption[];
  /** The groups that were looked at, for the support. */
  reason: string;
}

/**
 * What a club asks one member, as a junior, a guardian or an adult. A parent who plays is asked as an adult once
 * nothing is open for them as a parent.
 */
export function questionsFor(
  member: Pick<Contact, 'dob' | 'addressLabels'>,
  questions: readonly RegistrationOption[],
  { labels, ...filter }: Omit<QuestionFilter, 'ageGroup' | 'sections'> & { labels: readonly ContactLabel[] },
): Asked {
  const cutOff = filter.club?.registrationSettings?.juniorCutOffDate;
  const sections = sectionsOf(member, questions, labels);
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
 * Nobody has answered it yet, not even with nothing. Nothing doesn't do for what the club insists on, be it only since
 * the form was filled in.
 */
export const needsAnswer = (question: RegistrationOption) =>
  question.type !== 'STATEMENT' &&
  (!question.value ||
    hasOutdatedAnswer(question) ||
    (!!question.clubOption?.required && !isAnswered(question)));

/** Somebody answered before the club asked for another kind of answer, such as words in place of a yes. */
export function hasOutdatedAnswer({ type, value }: RegistrationOption): boolean {
  if (!value) return false;
  const [isYesOrNo, isText] = [value.booleanValue !== undefined, value.textValue !== undefined];
  return isYesOrNo !== isText && isText === ['BOOLEAN', 'DECLARATION'].includes(type);
}

/**
 * An answer to a yes or no, or to what the club asked in another way before: who told of an allergy has told of it, whatever
 * the club asks now.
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

/** Whether what somebody answered is enough where the club insists on an answer. */
export function isAnswered({ type, value }: RegistrationOption): boolean {
  if (!value) return false;
  if (type === 'BOOLEAN') return value.booleanValue !== undefined;
  if (type === 'DECLARATION') return value.booleanValue !== undefined && (value.userValue ?? 0) > 0;
  // Who looked again at a yes of before, and had no words to add.
  return !!value.textValue?.trim() || (!!value.booleanValue && value.textValue === '');
}

/** What people write who have nothing to tell. */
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

/** Whether an answer tells something that has to be known when somebody is hurt. */
export function hasMedicalInfo(
  question: RegistrationOption,
  answer: RegistrationAnswer | null = question.value,
) {
  if (!answer) return false;
  const { booleanValue, textValue = '', userValue = 0 } = answer;
  const choices = choicesOf(question);
  // A yes of before the club asked for words.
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
      // The club may have had another last choice when somebody answered.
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

/** Whether an answer says no to photos, be it in a word. */
export function checkPhoto({ type, value }: RegistrationOption, answer: RegistrationAnswer | null = value) {
  if (!answer) return false;
  const { booleanValue, textValue = '', userValue } = answer;
  if (type === 'BOOLEAN') return booleanValue !== true;
  if (type === 'DECLARATION') return booleanValue !== undefined && userValue === 0;
  return type !== 'MULTInMULTIANSWER' && type !== 'STATEMENT' && textValue.trim().toLowerCase() === 'no';
}

/** Whether an answer allows photos. Of what was said in words only a no counts; undefined where it says neither. */
export function allowsPhotos(
  question: RegistrationOption,
  answer: RegistrationAnswer | null,
): boolean | undefined {
  const { booleanValue, textValue } = answer ?? {};
  return booleanValue ?? (textValue && checkPhoto(question, answer) ? false : undefined);
}

/** Whether an answer protects who gave it: it tells of their health, or says no to photos. */
export function isProtectiveAnswer(question: RegistrationOption, answer: RegistrationAnswer | null): boolean {
  if (!answer) return false;
  // It may have been given while the club asked for another kind.
  const given = answer.textValue === undefined ? 'BOOLEAN' : 'TEXT';
  const asked = hasOutdatedAnswer({ ...question, value: answer })
    ? ({ ...question, type: given } as const)
    : question;
  return (
    (!!question.medicalData && hasMedicalInfo(asked, answer)) ||
    (!!question.photoPermission && allowsPhotos(asked, answer) === false)
  );
}

/** More can follow where a sentence had ended. */
function open(text: string): string {
  let end = text.length;
  while (end > 0 && /[\s,.;]/.test(text.charAt(end - 1))) {
    end--;
  }
  return text.slice(0, end).trimStart();
}

/** What a text says beyond one with which it begins; undefined where it begins otherwise. */
export function addedTo(known: string, text: string): string | undefined {
  const begin = open(known);
  const rest = text.trimStart().slice(begin.length);
  const isThere = text.trimStart().startsWith(begin) && !/^[\p{L}\p{N}-]/u.test(rest);
  return isThere ? rest.replace(/^[\s.,;]+/, '') : undefined;
}

export const withAdded = (known: string, added: string): string =>
  added ? [open(known), added].filter(Boolean).join(', ') : known;
