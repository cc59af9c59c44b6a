import { type Language, type LetterTemplate, personalLinkNote, type RecipientDetails } from '../letters';

interface Invitation extends RecipientDetails {
  /** The name of the person who sends the invitation. */
  from: string;
  link: string;
}

interface InvitationTexts {
  hello: (name: string) => string;
  /** The first two paragraphs, which the club can change. */
  first: (club: string) => string;
  second: string;
  details: string;
  /** The text of the link, if the letter goes to the parents of this child. */
  detailsOf: (name: string) => string;
  stay: string;
  stayOf: (name: string) => string;
  end: string;
}

export const invitationTexts: Record<Language, InvitationTexts> = {
  en: {
    hello: (name) => `Hello ${name},`,
    first: (club) =>
      `${club} now runs its teams, matches and payments with Brivel, and you’re invited to join.`,
    second: 'First, follow this link and add any details that the club still needs. Then you can log in.',
    details: 'Open my club',
    detailsOf: (name) => `Open the club for ${name}`,
    stay: 'Tell us if you’re staying',
    stayOf: (name) => `Tell us if ${name} is staying`,
    end: 'Sent with Brivel',
  },
  es: {
    hello: (name) => `Hola, ${name}:`,
    first: (club) => `${club} organiza ahora sus equipos, partidos y pagos con Brivel, y te invita a unirte.`,
    second: 'Primero abre este enlace y rellena los datos que falten. Después ya podrás entrar.',
    details: 'Abrir mi club',
    detailsOf: (name) => `Abrir el club de ${name}`,
    stay: 'Dinos si sigues',
    stayOf: (name) => `Dinos si ${name} sigue`,
    end: 'Enviado con Brivel',
  },
};

const createInvitation =
  (
    language: Language,
    createSubject: (club: string) => string,
    createTextMessage: (from: string, club: string) => string,
  ) =>
  ({ name, address, club, from, link, isForReader, children }: Invitation) => {
    const { hello, first, second, details, detailsOf } = invitationTexts[language];
    // Text messages only contain one short sentence.
    const isTextMessage = !address.includes('@');
    if (isTextMessage) return { subject: '', text: `${createTextMessage(from, club)} ${link}` };

    const action = isForReader ? details : detailsOf(children.join(', '));
    const lines = [hello(name), first(club), second, `${action}: ${link}`, personalLinkNote[language]];
    return { subject: createSubject(club), text: lines.join('\n\n') };
  };

/** Invites somebody into the club. */
export const invitationLetter: LetterTemplate<Invitation> = {
  en: createInvitation(
    'en',
    (club) => `Join ${club}`,
    (from, club) => `${from} invites you to ${club} on Brivel. Check your details here:`,
  ),
  es: createInvitation(
    'es',
    (club) => `Únete a ${club}`,
    (from, club) => `${from} te invita a ${club} en Brivel. Revisa aquí tus datos:`,
  ),
};

interface CustomEmail extends RecipientDetails {
  subject: string;
  paragraphs: string[];
  link: string;
  asks: 'details' | 'stay';
}

const createCustomEmail = (language: Language) => (values: CustomEmail) => {
  const { name, subject, paragraphs, link, asks, isForReader, children } = values;
  const texts = invitationTexts[language];
  const action = isForReader ? texts[asks] : texts[`${asks}Of`](children.join(', '));
  const lines = [texts.hello(name), ...paragraphs, `${action}: ${link}`, personalLinkNote[language]];
  return { subject, text: lines.join('\n\n') };
};

/** A letter in the administrator’s own words, with the member’s personal link. */
export const customEmail: LetterTemplate<CustomEmail> = {
  en: createCustomEmail('en'),
  es: createCustomEmail('es'),
};

/** The invitation as HTML. Placeholders such as "!{firstName}" stand for the details of each member. */
export function createInvitationPreview(language: Language): string {
  const { hello, first, second, details, end } = invitationTexts[language];
  const gap = 'style="margin-bottom:16px"';
  return `<html><body class="mail">
<h1 style="font-size:22px;font-weight:bold;margin-bottom:16px">!{clubName}</h1>
<p ${gap}>${hello('!{firstName}')}</p>
<p id="first" ${gap}>${first('!{clubName}')}</p>
<p id="second" ${gap}>${second}</p>
<p ${gap}><strong id="action">${details}</strong></p>
<p>${end}</p>
</body></html>`;
}
