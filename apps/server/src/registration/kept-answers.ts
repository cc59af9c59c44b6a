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
  { userAccountId, waiting, guardianIds }: Member,
): boolean {
  if (userAccountId !== userId || isAdult(ageOf(world.familyRecordOf(club, userId)?.dob))) return false;
  // The registration form of a child is sent to its parents. So a parent is answering, unless the link was sent to the
  // child.
  if (pass?.purpose === 'registration' && pass.recipientId !== userId) return false;
  return guardianIds.some((id) => {
    const guardian = world.membership(club, id);
    // A guardian who is waiting to be accepted only counts for children who are waiting, too.
    return !!guardian && (!guardian.waiting || !!waiting);
  });
}

/**
 * Returns what is stored when a child changes an answer. Protective answers stay, but the child may add medical
 * information. If the parents have refused photos in the profile, the child can’t allow them here.
 */
export function mergeChildsAnswer(
  question: RegistrationOption,
  previousAnswer: RegistrationAnswer | undefined,
  answer: RegistrationAnswer,
  areProfilePhotosRefused: boolean,
): RegistrationAnswer {
  if (previousAnswer && isProtectiveAnswer(question, previousAnswer)) {
    if (hasOutdatedAnswer({ ...question, value: previousAnswer }))
      return convertToCurrentType(question, previousAnswer, answer);
    const isAdded = question.medicalData && answer.booleanValue !== false;
    const textValue = isAdded && joinMedicalInfo(question, previousAnswer.textValue, answer.textValue);
    return textValue && textValue !== previousAnswer.textValue ? { ...answer, textValue } : previousAnswer;
  }
  const isTakenBack = question.photoPermission && areProfilePhotosRefused && allowsPhotos(question, answer);
  return isTakenBack ? { ...answer, booleanValue: false, ...(answer.userValue && { userValue: 0 }) } : answer;
}

/**
 * Keeps earlier medical information and refusals if the new answer has no text. For example, the club may now ask for a
 * yes or no, or the person may have left the question open.
 */
export function addEarlierDetails(
  question: RegistrationOption,
  previousAnswer: RegistrationAnswer | undefined,
  answer: RegistrationAnswer,
): RegistrationAnswer {
  if (!previousAnswer || !isProtectiveAnswer(question, previousAnswer) || answer.textValue?.trim())
    return answer;
  const { textValue } = previousAnswer;
  if (answer.booleanValue) return question.medicalData && textValue ? { ...answer, textValue } : answer;
  const isLeftOpen =
    answer.booleanValue === undefined && hasOutdatedAnswer({ ...question, value: previousAnswer });
  return isLeftOpen ? convertToCurrentType(question, previousAnswer, answer) : answer;
}

/**
 * Turns an earlier protective answer into the kind that the club asks for now, such as a yes or no. The earlier text is
 * kept, too.
 */
function convertToCurrentType(
  question: RegistrationOption,
  previousAnswer: RegistrationAnswer,
  answer: RegistrationAnswer,
): RegistrationAnswer {
  const { textValue } = previousAnswer;
  const said = question.type === 'BOOLEAN' ? { ...answer, booleanValue: !!question.medicalData } : answer;
  if (isProtectiveAnswer(question, said)) return { ...(textValue && { textValue }), ...said };
  // Without a text, the question would count as unanswered, and the club would ask it again and again.
  return { ...previousAnswer, textValue: textValue ?? '' };
}

/** Adds new medical information to the known one. Returns undefined if nothing can be added. */
function joinMedicalInfo(question: RegistrationOption, known = '', said = ''): string | undefined {
  const tells = (textValue: string) => hasMedicalInfo(question, { userAccountId: 0, textValue });
  if (question.type === 'MULTInMULTIANSWER') {
    const chosen = [known, said].flatMap((text) => splitAnswer(text, choicesOf(question)));
    return [...new Set(chosen.filter(tells))].join(',');
  }
  // The child may have answered in its own words before the club changed this to a yes-or-no question.
  if (question.type === 'BOOLEAN') return joinMedicalInfo({ ...question, type: 'TEXT' }, known, said);
  if (question.type !== 'TEXT' && question.type !== 'LONG_TEXT') return undefined;

  const added = addedTo(known, said) ?? said;
  const text = appendText(known, added);
  return tells(added) && text.length <= MAX_TEXT_LENGTH ? text : undefined;
}
