import type { LetterTemplate, RecipientDetails } from '../letters';

interface Message extends RecipientDetails {
  from: string;
  text: string;
}

interface Copy extends Message {
  /** The names of the attached files. People open them in the app. */
  files: string[];
  /** Leads to the chat, where the reader can reply. */
  link?: string;
}

/** Fills in placeholders for the reader’s name and the club, as chats do. */
const filled = ({ text, name, club }: Message) =>
  text.replace(/!\{(firstName|fullName|clubName)\}/g, (_, field) => (field === 'clubName' ? club : name));

const withFiles = (title: string, answer: string, copy: Copy) =>
  [
    filled(copy),
    copy.files.length && [title, ...copy.files.map((name) => `- ${name}`)].join('\n'),
    copy.link && `${answer} ${copy.link}`,
  ]
    .filter(Boolean)
    .join('\n\n');

const short = (club: string) => club.slice(0, 10) + (club.length > 10 ? '...' : '');

/** The email copy of a chat message. */
export const copyLetter: LetterTemplate<Copy> = {
  en: (copy) => ({
    subject: `[${short(copy.club)}] Message from ${copy.from}`,
    text: withFiles('Attachments, in the app:', 'Answer in the chat:', copy),
  }),
  es: (copy) => ({
    subject: `[${short(copy.club)}] Mensaje de ${copy.from}`,
    text: withFiles('Adjuntos, en la app:', 'Responder en el chat:', copy),
  }),
};

/** Tells administrators or Brivel’s support that somebody has reported a conversation. */
export const reportLetter: LetterTemplate<Pick<Message, 'from' | 'text'> & { title: string }> = {
  en: ({ from, title, text }) => ({ subject: `${from} reported “${title}”`, text }),
  es: ({ from, title, text }) => ({ subject: `${from} ha denunciado «${title}»`, text }),
};
