import type { LetterTemplate, RecipientDetails } from '../letters';

interface Message extends RecipientDetails {
  from: string;
  text: string;
}

interface Copy extends Message {
  /** What the files are called that came along; they are in the app. */
  files: string[];
  /** Leads to the chat, where the reader can answer. */
  link?: string;
}

/** Whom it speaks to, and for which club, as chats show it. */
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

/** A chat's message that goes out by mail as well, as its sender saw it before. */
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

/** To the administrators, or the product's support. */
export const reportLetter: LetterTemplate<Pick<Message, 'from' | 'text'> & { title: string }> = {
  en: ({ from, title, text }) => ({ subject: `${from} reported “${title}”`, text }),
  es: ({ from, title, text }) => ({ subject: `${from} ha denunciado «${title}»`, text }),
};
