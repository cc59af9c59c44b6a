import type { Addressed, Language, Letter } from '../letters';

interface Joining extends Addressed {
  /** Whose place in the club it is about. */
  member: string;
  link: string;
}

/** What a club decided about somebody who asked to join. */
export const decisionLetters: Record<'accepted' | 'declined', Letter<Joining>> = {
  accepted: {
    en: ({ member, club, link, address }) => ({
      subject: `${member} is in: ${club}`,
      text: `${club} has let ${member} in. Open ${link} and log in with this e-mail address: ${address}`,
    }),
    es: ({ member, club, link, address }) => ({
      subject: `${member} ya está dentro: ${club}`,
      text: `${club} ha aceptado a ${member}. Abre ${link} y entra con este correo: ${address}`,
    }),
  },
  declined: {
    en: ({ member, club, link, address }) => ({
      subject: `${member} can’t join: ${club}`,
      text: `${club} couldn’t let ${member} in. The app says how to reach the club: open ${link} and log in with this e-mail address: ${address}`,
    }),
    es: ({ member, club, link, address }) => ({
      subject: `${member} no puede entrar: ${club}`,
      text: `${club} no ha podido aceptar a ${member}. La app dice cómo contactar con el club: abre ${link} y entra con este correo: ${address}`,
    }),
  },
};

/** To whoever has just registered. */
export const welcomeLetter: Letter<Addressed & { link: string }> = {
  en: ({ name, club, link, address }) => ({
    subject: `Welcome to ${club}`,
    text: `Hello ${name}, welcome to ${club}! Open ${link} and log in with this e-mail address: ${address}`,
  }),
  es: ({ name, club, link, address }) => ({
    subject: `Te damos la bienvenida a ${club}`,
    text: `Hola, ${name}: te damos la bienvenida a ${club}. Abre ${link} y entra con este correo: ${address}`,
  }),
};

interface Wish {
  email?: string;
  numbers?: string;
}

/** With what somebody would sign in from now on. */
export const wishes: Record<Language, (wish: Wish) => string> = {
  en: ({ email, numbers }) =>
    [
      email !== undefined && `Your e-mail address would be ${email || 'taken away'}.`,
      numbers !== undefined && `Your phone number would be ${numbers || 'taken away'}.`,
    ]
      .filter(Boolean)
      .join(' '),
  es: ({ email, numbers }) =>
    [
      email !== undefined && (email ? `Tu correo sería ${email}.` : 'Tu correo se quitaría.'),
      numbers !== undefined && (numbers ? `Tu teléfono sería ${numbers}.` : 'Tu teléfono se quitaría.'),
    ]
      .filter(Boolean)
      .join(' '),
};

/** About with what somebody signs in. */
export const signInLetters = {
  confirmAddress: {
    en: ({ link }) => ({
      subject: 'Please confirm your new address',
      text: `Open this link to sign in with it: ${link}`,
    }),
    es: ({ link }) => ({
      subject: 'Confirma tu nueva dirección',
      text: `Abre este enlace para entrar con ella: ${link}`,
    }),
  } satisfies Letter<{ link: string }>,
  newAddress: {
    en: ({ address }) => ({
      subject: 'Your new e-mail address',
      text: `You asked to sign in with ${address} from now on. This address counts until you confirm the new one. If it wasn’t you, write to our support at once.`,
    }),
    es: ({ address }) => ({
      subject: 'Tu nueva dirección de correo',
      text: `Has pedido entrar con ${address} a partir de ahora. Esta dirección vale hasta que confirmes la nueva. Si no has sido tú, escribe enseguida a nuestro soporte.`,
    }),
  } satisfies Letter<{ address: string }>,
  confirmChange: {
    en: ({ club, wish, link }) => ({
      subject: 'Please confirm your new details',
      text: `${club} wants to change with what you sign in. ${wishes.en(wish)}\n\nIf that is right, confirm it here: ${link}`,
    }),
    es: ({ club, wish, link }) => ({
      subject: 'Confirma tus nuevos datos',
      text: `${club} quiere cambiar con qué entras en la app. ${wishes.es(wish)}\n\nSi es correcto, confírmalo aquí: ${link}`,
    }),
  } satisfies Letter<{ club: string; wish: Wish; link: string }>,
};

/** Where the owner confirms it. */
export const confirmPages: Record<Language, { ask: string; yes: string; thanks: string; back: string }> = {
  en: {
    ask: 'Is that right?',
    yes: 'Yes, change it',
    thanks: 'Thank you',
    back: 'You can go back to the app.',
  },
  es: { ask: '¿Es correcto?', yes: 'Sí, cambiarlo', thanks: 'Gracias', back: 'Puedes volver a la app.' },
};
