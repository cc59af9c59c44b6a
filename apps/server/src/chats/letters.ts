import type { Addressed, Letter } from '../letters';

interface Message extends Addressed {
  from: string;
  text: string;
}

/** Whom it speaks to, and for which club, as chats show it. */
const filled = ({ text, name, club }: Message) =>
  text.replace(/!\{(firstName|fullName|clubName)\}/g, (_, field) => (field === 'clubName' ? club : name));

/** A chat's message that goes out by mail as well. */
export const copyLetter: Letter<Message> = {
  en: (message) => ({ subject: `Message from ${message.from}`, text: filled(message) }),
  es: (message) => ({ subject: `Mensaje de ${message.from}`, text: filled(message) }),
};

/** To the administrators. */
export const reportLetter: Letter<Message & { title: string }> = {
  en: ({ from, title, text }) => ({ subject: `${from} reported “${title}”`, text }),
  es: ({ from, title, text }) => ({ subject: `${from} ha denunciado «${title}»`, text }),
};
