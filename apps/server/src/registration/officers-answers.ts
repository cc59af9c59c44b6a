import { fullName } from '@common/members';
import { MEDICAL_TAG } from '@common/registration-options';
import type { RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import { createNewsCollector } from '../collected-news';
import { directoryOf } from '../contacts/state';
import type { Session } from '../handlers';
import { type LetterTemplate, profileLink, type RecipientDetails, recipientsOf, safeName } from '../letters';
import type { Member } from '../world';

/** What an officer has entered about a member. */
interface Entry {
  userAccountId: number;
  /** The title of the question. Undefined if the officer has allowed the club to show the member in public. */
  question?: string;
}

interface EnteredDetails {
  member: string;
  questions: string[];
  isNewlyPublic: boolean;
  link: string;
}

interface OfficersEntriesLetter extends RecipientDetails {
  officer: string;
  details: EnteredDetails[];
}

const listDetails = (details: readonly EnteredDetails[], publicText: string): string[] =>
  details.map(({ member, questions, isNewlyPublic, link }) => {
    const entries = isNewlyPublic ? [...questions, publicText] : questions;
    return [`${member}:`, ...entries.map((entry) => `– ${entry}`), link].join('\n');
  });

const hasHealthDetails = (details: readonly EnteredDetails[]): boolean =>
  details.some(({ questions }) => questions.length > 0);

const officersEntriesLetter: LetterTemplate<OfficersEntriesLetter> = {
  en: ({ name, club, officer, details }) => ({
    subject: `${club}: Please check what ${officer} has entered for you`,
    text: [
      `Hello ${name},`,
      `${officer} has entered this for you, for example from a form or after a call. Please check that it’s right.`,
      ...listDetails(details, 'The club may show photos or the name in public'),
      hasHealthDetails(details) && 'Coaches rely on the health details if somebody is hurt.',
    ]
      .filter(Boolean)
      .join('\n\n'),
  }),
  es: ({ name, club, officer, details }) => ({
    subject: `${club}: Comprueba lo que ${officer} ha anotado por ti`,
    text: [
      `Hola, ${name}:`,
      `${officer} ha anotado esto por ti, por ejemplo a partir de un formulario o de una llamada. Comprueba que es correcto.`,
      ...listDetails(details, 'El club puede mostrar fotos o el nombre en público'),
      hasHealthDetails(details) && 'Quien entrena se fía de los datos de salud si alguien se lesiona.',
    ]
      .filter(Boolean)
      .join('\n\n'),
  }),
};

const collectEntries = createNewsCollector<Entry>();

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
  session: Session,
  { userAccountId }: Member,
  { tag, medicalData, title }: RegistrationOption,
  officerId: number,
): void {
  if (tag === MEDICAL_TAG || medicalData) {
    tellFamilyLater(session, { userAccountId, question: safeName(title) }, officerId);
  }
}

/** Tells a member’s family that an officer has allowed the club to show the member in public. */
export const tellFamilyOfPermissionLater = (
  session: Session,
  { userAccountId }: Member,
  officerId: number,
): void => tellFamilyLater(session, { userAccountId }, officerId);

/** An officer may enter the forms of several children, one answer after the other. Their mother gets one letter. */
function tellFamilyLater({ world, club }: Session, entry: Entry, officerId: number): void {
  // The letter comes from the club, so it also reaches somebody who has blocked the officer.
  const sender = { world, club, userId: 0 };
  for (const { id: readerId } of recipientsOf(sender, [entry.userAccountId])) {
    collectEntries(world, `${club} ${readerId} ${officerId}`, [entry], (entries) => {
      const memberIds = entries.map(({ userAccountId }) => userAccountId);
      // Somebody may have been removed as a guardian in the meantime.
      const reader = recipientsOf(sender, memberIds).find(({ id }) => id === readerId);
      const details = (reader?.concernedUserIds ?? [])
        .map((id) => describeEntries(sender, id, entries))
        .filter(({ questions, isNewlyPublic }) => questions.length || isNewlyPublic);
      if (details.length) {
        const officer = safeName(fullName(world.personIn(club, officerId) ?? {}));
        reader?.send(officersEntriesLetter, { officer, details });
      }
    });
  }
}

function describeEntries(
  { world, club }: Pick<Session, 'world' | 'club'>,
  memberId: number,
  allEntries: readonly Entry[],
): EnteredDetails {
  const entries = allEntries.filter(({ userAccountId }) => userAccountId === memberId);
  const { addressId = 0 } = world.membership(club, memberId) ?? {};
  const { photoPermission, publicationConsent } = directoryOf(world).addresses.get(addressId) ?? {};
  // The officer may have corrected a slip.
  const isStillPublic = !!photoPermission || !!publicationConsent;
  return {
    member: safeName(world.personIn(club, memberId)?.firstName ?? ''),
    questions: [...new Set(entries.flatMap(({ question }) => question ?? []))],
    isNewlyPublic: isStillPublic && entries.some(({ question }) => question === undefined),
    link: profileLink({ world, club }, memberId),
  };
}
