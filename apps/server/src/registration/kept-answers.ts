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

/** Whether a child speaks for itself whom somebody in the club answers for: it takes back nothing that protects it. */
export function isChildsWord(
  { world, club, userId, pass }: Pick<Session, 'world' | 'club' | 'userId' | 'pass'>,
  { userAccountId, waiting, guardianIds }: Member,
): boolean {
  if (userAccountId !== userId || isAdult(ageOf(world.familyRecordOf(club, userId)?.dob))) return false;
  // A club sends the form of a child to its parents, unless it reads its own mail.
  if (pass?.purpose === 'registration' && pass.readerId !== userId) return false;
  return guardianIds.some((id) => {
    const guardian = world.membership(club, id);
    // Who isn't let in yet answers for nobody but those who came along.
    return !!guardian && (!guardian.waiting || !!waiting);
  });
}

/** What holds of a child’s answer beside the known one. Its parents may also have said no to photos in its profile. */
export function withoutTakingBack(
  question: RegistrationOption,
  known: RegistrationAnswer | undefined,
  answer: RegistrationAnswer,
  refusesPhotos: boolean,
): RegistrationAnswer {
  if (known && isProtectiveAnswer(question, known)) {
    if (hasOutdatedAnswer({ ...question, value: known })) return inNewKind(question, known, answer);
    const isAdded = question.medicalData && answer.booleanValue !== false;
    const textValue = isAdded && joined(question, known.textValue, answer.textValue);
    return textValue && textValue !== known.textValue ? { ...answer, textValue } : known;
  }
  const isTakenBack = question.photoPermission && refusesPhotos && allowsPhotos(question, answer);
  return isTakenBack ? { ...answer, booleanValue: false, ...(answer.userValue && { userValue: 0 }) } : answer;
}

/**
 * Who leaves open what the club asks in another way since takes back nothing that was told before. Nor does who says yes to
 * what somebody has put into words.
 */
export function withoutForgetting(
  question: RegistrationOption,
  known: RegistrationAnswer | undefined,
  answer: RegistrationAnswer,
): RegistrationAnswer {
  if (!known || !isProtectiveAnswer(question, known) || answer.textValue?.trim()) return answer;
  const { textValue } = known;
  if (answer.booleanValue) return question.medicalData && textValue ? { ...answer, textValue } : answer;
  const isLeftOpen = answer.booleanValue === undefined && hasOutdatedAnswer({ ...question, value: known });
  return isLeftOpen ? inNewKind(question, known, answer) : answer;
}

/** The club asks for another kind of answer by now. A yes or no says it, too, and the words of before stay with it. */
function inNewKind(
  question: RegistrationOption,
  known: RegistrationAnswer,
  answer: RegistrationAnswer,
): RegistrationAnswer {
  const { textValue } = known;
  const said = question.type === 'BOOLEAN' ? { ...answer, booleanValue: !!question.medicalData } : answer;
  if (isProtectiveAnswer(question, said)) return { ...(textValue && { textValue }), ...said };
  // Without any words the club would ask again and again.
  return { ...known, textValue: textValue ?? '' };
}

/** Undefined where nothing can be added. */
function joined(question: RegistrationOption, known = '', said = ''): string | undefined {
  const tells = (textValue: string) => hasMedicalInfo(question, { userAccountId: 0, textValue });
  if (question.type === 'MULTInMULTIANSWER') {
    const chosen = [known, said].flatMap((text) => splitAnswer(text, choicesOf(question)));
    return [...new Set(chosen.filter(tells))].join(',');
  }
  // A child may have put a yes into words while the club asked for them.
  if (question.type === 'BOOLEAN') return joined({ ...question, type: 'TEXT' }, known, said);
  if (question.type !== 'TEXT' && question.type !== 'LONG_TEXT') return undefined;

  const added = addedTo(known, said) ?? said;
  const text = appendText(known, added);
  return tells(added) && text.length <= MAX_TEXT_LENGTH ? text : undefined;
}
