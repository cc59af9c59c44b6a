import { fullName, isWaiting } from '@common/members';
import { canManageMembers, canSetUpClub, isOfficer, isTreasurer } from '@common/rights';
import type { Contact } from '@common/wire/contacts';
import type { Session } from '../handlers';
import { type LetterTemplate, type RecipientDetails, recipientsOf, safeName, sendLetter } from '../letters';
import { administratorIdsOf } from './administrators';

/** The offices that nobody may get or lose without the others hearing of it. */
const offices = {
  administrator: canSetUpClub,
  /** This officer gets the reports about chats and posts. Somebody who fears a report could otherwise end the office. */
  safeguarding: (person: RightsHolder) => canManageMembers(person) && !canSetUpClub(person),
  /** Treasurers hear what officers do with the money of their own family. */
  treasurer: isTreasurer,
};

type Office = keyof typeof offices;

interface AdministratorLetter extends RecipientDetails {
  office: Office;
  /** The name of the person who has got the office, or no longer has it. */
  person: string;
  isAdded: boolean;
  isAboutReader: boolean;
  isByReader: boolean;
  /** The name of the administrator who made the change. Empty if the person resigned. */
  officer: string;
}

const officesInEnglish: Record<Office, { title: string; rights: string }> = {
  administrator: {
    title: 'an administrator',
    rights: 'Administrators can see and change everything in the club.',
  },
  safeguarding: {
    title: 'a safeguarding officer',
    rights: 'Safeguarding officers can see all members, and get the reports about chats and posts.',
  },
  treasurer: {
    title: 'a treasurer',
    rights: 'Treasurers can see and change everybody’s payments.',
  },
};

const officesInSpanish: Record<Office, { title: string; rights: string }> = {
  administrator: {
    title: 'parte de la administración',
    rights: 'Quien administra el club puede ver y cambiar todo.',
  },
  safeguarding: {
    title: 'responsable de protección',
    rights: 'Este cargo permite ver a todos los miembros, y recibe las denuncias de chats y publicaciones.',
  },
  treasurer: {
    title: 'responsable de tesorería',
    rights: 'Este cargo permite ver y cambiar los pagos de todos los miembros.',
  },
};

const administratorLetter: LetterTemplate<AdministratorLetter> = {
  en: ({ club, name, office, person, isAdded, isAboutReader, isByReader, officer }) => {
    const { title, rights } = officesInEnglish[office];
    const subject = isAboutReader ? 'You are' : `${person} is`;
    const object = isAboutReader ? 'you' : person;
    const change = isAdded
      ? `${officer} has made ${object} ${title} of ${club}. ${rights}`
      : `${subject} no longer ${title} of ${club}. ${officer ? `${officer} has changed this.` : ''}`;
    const advice = isByReader
      ? 'If you didn’t make this change yourself, please tell the committee.'
      : `If you didn’t expect this change, please talk to ${officer || person} and the committee.`;
    return {
      subject: `${club}: ${subject} ${isAdded ? 'now' : 'no longer'} ${title}`,
      text: [`Hello ${name},`, change.trim(), `All administrators get this email. ${advice}`].join('\n\n'),
    };
  },
  es: ({ club, name, office, person, isAdded, isAboutReader, isByReader, officer }) => {
    const { title, rights } = officesInSpanish[office];
    const holder = isAboutReader ? '' : `${person} `;
    const state = isAdded
      ? `${isAboutReader ? 'Ahora eres' : `${holder}ahora es`} ${title} de ${club}. ${rights}`
      : `${isAboutReader ? 'Ya no eres' : `${holder}ya no es`} ${title} de ${club}.`;
    const change = officer ? `${state} El cambio lo ha hecho ${officer}.` : state;
    const advice = isByReader
      ? 'Si no has hecho tú este cambio, avisa a la junta.'
      : `Si no esperabas este cambio, habla con ${officer || person} y con la junta.`;
    return {
      subject: `${club}: Cambio en la administración del club`,
      text: [
        `Hola, ${name}:`,
        change,
        `Reciben este correo todas las personas que administran el club. ${advice}`,
      ].join('\n\n'),
    };
  },
};

const contactEmailLetter: LetterTemplate<RecipientDetails & { person: string }> = {
  en: ({ name, club, person }) => ({
    subject: `${club}: Messages from the website still go to ${person}`,
    text: [
      `Hello ${name},`,
      `${person} no longer has an office at ${club}, but still gets what visitors write to the club on its website.`,
      'If somebody else should get them now, please change “Contact emails” in the site settings.',
    ].join('\n\n'),
  }),
  es: ({ name, club, person }) => ({
    subject: `${club}: Los mensajes de la web siguen llegando a ${person}`,
    text: [
      `Hola, ${name}:`,
      `${person} ya no tiene ningún cargo en ${club}, pero sigue recibiendo los mensajes que se envían al club desde la web.`,
      'Si ahora debe recibirlos otra persona, cámbialo en «Correos de contacto», en los ajustes de la web.',
    ].join('\n\n'),
  }),
};

type RightsHolder = Pick<Contact, 'userAccountId' | 'voucherAdministrator' | 'address'>;

/**
 * Tells the administrators about a change of somebody’s rights that they have to know. If the person leaves the club,
 * call this before, while the club can still write to them.
 */
export function announceChangedRights(
  session: Session,
  before: RightsHolder,
  after: RightsHolder | undefined,
): void {
  for (const office of ['administrator', 'safeguarding'] as const) {
    announceOffice(session, office, before, after);
  }
  // Administrators with all rights manage the money anyway. The founder of a club is even stored as its treasurer.
  const hasAllRights = [before, after].some((person) => !!person && canSetUpClub(person));
  if (!hasAllRights) {
    announceOffice(session, 'treasurer', before, after);
  }
  const hasLostOffice = !!after && isOfficer(before) && !isOfficer(after);
  if (hasLostOffice) {
    remindOfContactEmails(session, before.userAccountId);
  }
}

/**
 * Tells all administrators, and the person themselves, if somebody gets an office or loses it. Otherwise, one
 * administrator could lock out the others one by one, and nobody would notice.
 */
function announceOffice(
  session: Session,
  office: Office,
  before: RightsHolder,
  after: RightsHolder | undefined,
): void {
  const hasOffice = (contact: RightsHolder | undefined) =>
    !!contact && !isWaiting(contact) && offices[office](contact);
  const isAdded = hasOffice(after);
  if (isAdded === hasOffice(before)) return;

  const { world, club, actingUserId } = session;
  const { userAccountId } = before;
  const nameOf = (id: number) => safeName(fullName(world.personIn(club, id) ?? {}));
  const values = {
    office,
    person: nameOf(userAccountId),
    officer: actingUserId === userAccountId ? '' : nameOf(actingUserId),
    isAdded,
  };
  // The club is the sender. Otherwise, the officer could first use up the number of letters that one person may send.
  const sender = { world, club, userId: 0 };
  const readerIds = new Set([...administratorIdsOf(session), userAccountId]);
  for (const reader of recipientsOf(sender, readerIds, { allowsTextMessages: true })) {
    reader.send(administratorLetter, {
      ...values,
      isAboutReader: reader.id === userAccountId,
      isByReader: reader.id === actingUserId,
    });
  }
}

/**
 * Reminds the administrators if a former officer still gets what visitors of the website write to the club. Visitors may
 * write about their children, for example to the welfare officer.
 */
function remindOfContactEmails({ world, club, clubRecord }: Session, formerOfficerId: number): void {
  const formerOfficer = world.personIn(club, formerOfficerId);
  const email = formerOfficer?.email.trim().toLowerCase();
  const contactEmails = Object.values(clubRecord.sitesData?.clubEmail ?? {}).flat();
  const getsMessages = contactEmails.some((address) => address.trim().toLowerCase() === email);
  if (!email || !getsMessages) return;

  const person = safeName(fullName(formerOfficer ?? {}));
  const otherAdministratorIds = administratorIdsOf({ world, club }).filter((id) => id !== formerOfficerId);
  sendLetter({ world, club, userId: 0 }, otherAdministratorIds, contactEmailLetter, { person });
}
