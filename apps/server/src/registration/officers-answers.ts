import { fullName } from '@common/members';
import { MEDICAL_TAG } from '@common/registration-options';
import { MINUTE_MS } from '@common/time';
import type { RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import { areaState } from '../area-state';
import { runLater } from '../background';
import type { Session } from '../handlers';
import { type LetterTemplate, profileLink, type RecipientDetails, recipientsOf, safeName } from '../letters';
import type { Member } from '../world';

/** Officers change one answer after the other. The family gets one letter when they have stopped for this time. */
const ENTERING_PAUSE_MS = 2 * MINUTE_MS;

interface OfficersAnswersLetter extends RecipientDetails {
  officer: string;
  questions: string[];
  link: string;
}

const officersAnswersLetter: LetterTemplate<OfficersAnswersLetter> = {
  en: ({ name, club, officer, questions, link, isForReader, children }) => {
    const member = isForReader ? 'you' : children.join();
    return {
      subject: `${club}: Please check what is stored about ${isForReader ? 'your' : `${member}’s`} health`,
      text: [
        `Hello ${name},`,
        `${officer} has answered this for ${member}:`,
        questions.map((question) => `– ${question}`).join('\n'),
        `Coaches rely on it if somebody is hurt. Please check that it’s right: ${link}`,
      ].join('\n\n'),
    };
  },
  es: ({ name, club, officer, questions, link, isForReader, children }) => {
    const person = isForReader ? 'tu salud' : `la salud de ${children.join()}`;
    return {
      subject: `${club}: Comprueba qué consta sobre ${person}`,
      text: [
        `Hola, ${name}:`,
        `${officer} ha respondido a esto en ${isForReader ? 'tu nombre' : `nombre de ${children.join()}`}:`,
        questions.map((question) => `– ${question}`).join('\n'),
        `Quien entrena se fía de estos datos si alguien se lesiona. Comprueba que son correctos: ${link}`,
      ].join('\n\n'),
    };
  },
};

interface PendingLetter {
  questions: Set<string>;
  timer?: NodeJS.Timeout;
}

const pendingLettersOf = areaState(() => new Map<string, PendingLetter>());

/**
 * The id of the officer who gives an answer for a member, for example on the phone. Undefined if the member or a guardian
 * answers.
 */
export function officerAnsweringFor(session: Session, { userAccountId }: Member): number | undefined {
  const { actingUserId } = session;
  return session.forMember(actingUserId).canActFor(userAccountId) ? undefined : actingUserId;
}

/** Whether two answers say the same. A form also sends the answers that nobody has changed. */
export const saysTheSame = (
  answer: RegistrationAnswer,
  previousAnswer: RegistrationAnswer | undefined,
): boolean =>
  answer.booleanValue === previousAnswer?.booleanValue &&
  (answer.textValue ?? '') === (previousAnswer?.textValue ?? '');

/**
 * Tells a member’s family what an officer has answered about the member’s health and emergency contacts. Otherwise, a
 * mother wouldn’t notice that the club no longer knows of an allergy.
 */
export function tellFamilyOfAnswerLater(
  { world, club }: Session,
  { userAccountId }: Member,
  { tag, medicalData, title }: RegistrationOption,
  officerId: number,
): void {
  if (tag !== MEDICAL_TAG && !medicalData) return;

  const pendingLetters = pendingLettersOf(world);
  const key = `${club} ${userAccountId} ${officerId}`;
  const letter = pendingLetters.get(key) ?? { questions: new Set() };
  pendingLetters.set(key, letter);
  letter.questions.add(safeName(title));
  clearTimeout(letter.timer);
  letter.timer = runLater(ENTERING_PAUSE_MS, () => {
    pendingLetters.delete(key);
    const values = {
      officer: safeName(fullName(world.personIn(club, officerId) ?? {})),
      questions: [...letter.questions],
      link: profileLink({ world, club }, userAccountId),
    };
    // The letter comes from the club, so it also reaches somebody who has blocked the officer.
    for (const reader of recipientsOf({ world, club, userId: 0 }, [userAccountId])) {
      reader.send(officersAnswersLetter, values);
    }
  });
}
