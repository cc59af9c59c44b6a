import type { Addressed, Letter } from '../letters';

interface Message extends Addressed {
  from: string;
  text: string;
}

/** A chat's message that goes out by mail as well. */
export const copyLetter: Letter<Message> = {
  en: ({ from, text }) => ({ subject: `Message from ${from}`, text }),
  es: ({ from, text }) => ({ subject: `Mensaje de ${from}`, text }),
};

/** To the administrators. */
export const reportLetter: Letter<Message & { title: string }> = {
  en: ({ from, title, text }) => ({ subject: `${from} reported “${title}”`, text }),
  es: ({ from, title, text }) => ({ subject: `${from} ha denunciado «${title}»`, text }),
};
