import { ageOf, isAdult } from '@common/members';
import { choicesOf, splitAnswer } from '@common/registration-options';
import {
  addedTo,
  allowsPhotos,
  appendText,
  hasMedicalInfo,
  hasOutdatedAnswer,
  isProtectiveAnswer,
} from '@common/registration-questions';
import { MAX_TEXT_LENGTH } from '@common/text-lengths';
import type { RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import type { Session } from '../handlers';
import type { Member } from '../world';

/**
 * Whether a child with a guardian in the club is making this change. Children can’t undo what protects them, such as a
 * refusal of photos.
 */
export function isChildsOwnChange(
  { world, club, userId, pass }: Pick<Session, 'world' | 'club' | 'userId' | 'pass'>,
  member: Member,
): boolean {
  const isOwnChange = member.userAccountId === userId;
  const isChild = !isAdult(ageOf(world.familyRecordOf(club, userId)?.dob));
  // A link to a child’s registration form opens the app as the child, but usually goes to the parents. Then a parent is
  // answering.
  const isParentAnswering = pass?.purpose === 'registration' && pass.recipientId !== userId;
  return isOwnChange && isChild && !isParentAnswering && member.guardianIds.length > 0;
}

interface ChildsChange {
  /** Whether the parents have refused photos in the child’s profile. */
  areProfilePhotosRefused: boolean;
  /** The child’s name if somebody else gave the earlier answer. It is written before what the child adds. */
  signature: string;
}

/**
 * Returns what is stored when a child changes an answer. The child can add medical information, but not remove it. It
 * can’t allow photos that the parents have refused in this answer or in the profile.
 */
export function mergeChildsAnswer(
  question: RegistrationOption,
  previousAnswer: RegistrationAnswer | undefined,
  answer: RegistrationAnswer,
  { areProfilePhotosRefused, signature }: ChildsChange,
): RegistrationAnswer {
  if (previousAnswer && isProtectiveAnswer(question, previousAnswer)) {
    return addToProtectiveAnswer(question, previousAnswer, answer, signature);
  }

  const contradictsParents =
    question.photoPermission && areProfilePhotosRefused && allowsPhotos(question, answer);
  return contradictsParents ? refusePhotos(answer) : answer;
}

/**
 * Adds new medical information to an earlier answer that protects the child. The child can’t change anything else in
 * it.
 */
function addToProtectiveAnswer(
  question: RegistrationOption,
  previousAnswer: RegistrationAnswer,
  answer: RegistrationAnswer,
  signature: string,
): RegistrationAnswer {
  const hasQuestionChanged = hasOutdatedAnswer({ ...question, value: previousAnswer });
  if (hasQuestionChanged) return convertToCurrentType(question, previousAnswer, answer);

  const saysNo = answer.booleanValue === false;
  const canAddMedicalInfo = question.medicalData && !saysNo;
  if (!canAddMedicalInfo) return previousAnswer;

  const textValue = joinMedicalInfo(question, previousAnswer.textValue, answer.textValue, signature);
  const hasNewInfo = !!textValue && textValue !== previousAnswer.textValue;
  return hasNewInfo ? { ...answer, textValue } : previousAnswer;
}

/** The `userValue` of a declaration that nobody has confirmed. */
export const NOBODY = 0;

/** Turns a “yes” to photos into a “no”. If the question is a declaration, it then counts as unconfirmed. */
function refusePhotos(answer: RegistrationAnswer): RegistrationAnswer {
  const refusal = { ...answer, booleanValue: false };
  const isConfirmedDeclaration = !!answer.userValue;
  if (isConfirmedDeclaration) {
    refusal.userValue = NOBODY;
  }
  return refusal;
}

/**
 * Keeps earlier medical information and refusals of photos if the new answer has no text, for example because the club
 * now asks for a yes or no.
 */
export function addEarlierDetails(
  question: RegistrationOption,
  previousAnswer: RegistrationAnswer | undefined,
  answer: RegistrationAnswer,
): RegistrationAnswer {
  const hasNewText = !!answer.textValue?.trim();
  if (hasNewText || !previousAnswer || !isProtectiveAnswer(question, previousAnswer)) return answer;

  const { textValue: earlierText } = previousAnswer;
  const saysYes = !!answer.booleanValue;
  if (saysYes) {
    const hasEarlierMedicalInfo = question.medicalData && earlierText;
    return hasEarlierMedicalInfo ? { ...answer, textValue: earlierText } : answer;
  }

  const hasQuestionChanged = hasOutdatedAnswer({ ...question, value: previousAnswer });
  const isLeftOpen = answer.booleanValue === undefined;
  return hasQuestionChanged && isLeftOpen ? convertToCurrentType(question, previousAnswer, answer) : answer;
}

/**
 * Turns earlier medical information or a refusal of photos into the type of answer that the club asks for now, such as
 * a yes or no. The earlier text is kept, too.
 */
function convertToCurrentType(
  question: RegistrationOption,
  previousAnswer: RegistrationAnswer,
  answer: RegistrationAnswer,
): RegistrationAnswer {
  const { textValue } = previousAnswer;
  const currentAnswer = { ...answer };
  if (question.type === 'BOOLEAN') {
    // To “Do you have a medical condition?”, “yes” is the careful answer. To “May we take photos?”, it is “no”.
    const isYesProtective = !!question.medicalData;
    currentAnswer.booleanValue = isYesProtective;
  }
  if (isProtectiveAnswer(question, currentAnswer)) {
    return textValue ? { textValue, ...currentAnswer } : currentAnswer;
  }

  // Without a text, the question would count as unanswered, and the club would ask it again and again.
  return { ...previousAnswer, textValue: textValue ?? '' };
}

/** Adds new medical information to the earlier text. Returns undefined if nothing can be added. */
function joinMedicalInfo(
  question: RegistrationOption,
  earlierText = '',
  newText = '',
  signature: string,
): string | undefined {
  switch (question.type) {
    case 'MULTInMULTIANSWER':
      return joinMedicalChoices(question, earlierText, newText);
    case 'TEXT':
    case 'LONG_TEXT':
      return joinMedicalTexts(question, earlierText, newText, signature);
    case 'BOOLEAN':
      // The child may have answered in its own words before the club changed this to a yes-or-no question.
      return joinMedicalTexts({ ...question, type: 'TEXT' }, earlierText, newText, signature);
    default:
      return undefined;
  }
}

/** Joins the medical conditions that were chosen in two answers. Choices such as “None of these” are left out. */
function joinMedicalChoices(question: RegistrationOption, earlierText: string, newText: string): string {
  const choices = [earlierText, newText].flatMap((text) => splitAnswer(text, choicesOf(question)));
  const medicalChoices = choices.filter((choice) => containsMedicalInfo(question, choice));
  return [...new Set(medicalChoices)].join(',');
}

function joinMedicalTexts(
  question: RegistrationOption,
  earlierText: string,
  newText: string,
  signature: string,
): string | undefined {
  // The child may have continued the earlier text, or replaced it.
  const addition = addedTo(earlierText, newText) ?? newText;
  // Otherwise, coaches would think that a parent has written “The doctor says I can play again”.
  const isSigned = !!signature && !!earlierText;
  const text = appendText(earlierText, isSigned ? `${signature}: ${addition}` : addition);
  const canAdd = containsMedicalInfo(question, addition) && text.length <= MAX_TEXT_LENGTH;
  return canAdd ? text : undefined;
}

const containsMedicalInfo = (question: RegistrationOption, textValue: string) =>
  hasMedicalInfo(question, { userAccountId: 0, textValue });
