type Letter = (name: string, club: string, link: string, reader: string) => { subject: string; text: string };

/** What a club decided about somebody who asked to join, in the language of its country. */
export const decisionLetters: Record<'accepted' | 'declined', Record<'en' | 'es', Letter>> = {
  accepted: {
    en: (name, club, link, reader) => ({
      subject: `${name} is in`,
      text: `${club} has let ${name} in. Open ${link} and log in with this e-mail address: ${reader}`,
    }),
    es: (name, club, link, reader) => ({
      subject: `${name} ya está dentro`,
      text: `${club} ha aceptado a ${name}. Abre ${link} y entra con este correo: ${reader}`,
    }),
  },
  declined: {
    en: (name, club, link, reader) => ({
      subject: `${name} can’t join`,
      text: `${club} couldn’t let ${name} in. The app says how to reach the club: open ${link} and log in with this e-mail address: ${reader}`,
    }),
    es: (name, club, link, reader) => ({
      subject: `${name} no puede entrar`,
      text: `${club} no ha podido aceptar a ${name}. La app dice cómo contactar con el club: abre ${link} y entra con este correo: ${reader}`,
    }),
  },
};

/** To whoever has just registered. */
export const welcomeLetters: Record<'en' | 'es', Letter> = {
  en: (name, club, link, reader) => ({
    subject: `Welcome to ${club}`,
    text: `Hello ${name}, welcome to ${club}! Open ${link} and log in with this e-mail address: ${reader}`,
  }),
  es: (name, club, link, reader) => ({
    subject: `Te damos la bienvenida a ${club}`,
    text: `Hola, ${name}: te damos la bienvenida a ${club}. Abre ${link} y entra con este correo: ${reader}`,
  }),
};
