import type { Language, LetterTemplate, RecipientDetails } from '../letters';

interface Joining extends RecipientDetails {
  /** The first name of the person whose membership the letter is about. */
  member: string;
  link: string;
}

/** Tells people whether the club has accepted their request to join. */
export const decisionLetters: Record<'accepted' | 'declined', LetterTemplate<Joining>> = {
  accepted: {
    en: ({ member, club, link, address }) => ({
      subject: `${member} is in: ${club}`,
      text: `${club} has let ${member} in. Open ${link} and log in with this email address: ${address}`,
    }),
    es: ({ member, club, link, address }) => ({
      subject: `${member} ya está dentro: ${club}`,
      text: `${club} ha aceptado a ${member}. Abre ${link} y entra con este correo: ${address}`,
    }),
  },
  declined: {
    en: ({ member, club, link, address }) => ({
      subject: `${member} can’t join: ${club}`,
      text: `${club} couldn’t let ${member} in. Ask somebody at the club if you think that this is a mistake. To see your request, open ${link} and log in with this email address: ${address}`,
    }),
    es: ({ member, club, link, address }) => ({
      subject: `${member} no puede entrar: ${club}`,
      text: `${club} no ha podido aceptar a ${member}. Pregunta a alguien del club si crees que es un error. Para ver tu solicitud, abre ${link} y entra con este correo: ${address}`,
    }),
  },
};

/** Welcomes people who have just registered and are in the club. */
export const welcomeLetter: LetterTemplate<RecipientDetails & { link: string }> = {
  en: ({ name, club, link, address }) => ({
    subject: `Welcome to ${club}`,
    text: `Hello ${name}, welcome to ${club}! Open ${link} and log in with this email address: ${address}`,
  }),
  es: ({ name, club, link, address }) => ({
    subject: `Te damos la bienvenida a ${club}`,
    text: `Hola, ${name}: te damos la bienvenida a ${club}. Abre ${link} y entra con este correo: ${address}`,
  }),
};

/** Confirms a registration that the club still has to accept. */
export const registeredLetter: LetterTemplate<RecipientDetails & { link: string }> = {
  en: ({ name, club, link, address }) => ({
    subject: `${club} has your registration`,
    text: `Hello ${name}, thank you for registering! ${club} will let you in soon, and you’ll hear from us then. To see how it stands, open ${link} and log in with this email address: ${address}`,
  }),
  es: ({ name, club, link, address }) => ({
    subject: `${club} ha recibido tu inscripción`,
    text: `Hola, ${name}: gracias por inscribirte. ${club} te dejará entrar pronto, y te avisaremos. Para ver cómo va, abre ${link} y entra con este correo: ${address}`,
  }),
};

interface Wish {
  email?: string;
  numbers?: string;
  isHidden?: boolean;
}

/** Describes the new email address or phone number with which somebody would sign in. */
export const wishes: Record<Language, (wish: Wish) => string> = {
  en: ({ email, numbers, isHidden }) =>
    [
      email !== undefined && `The email address would be ${email || 'taken away'}.`,
      numbers !== undefined && `The phone number would be ${numbers || 'taken away'}.`,
      isHidden && 'We show it only in part. Please say yes only if you know the rest.',
    ]
      .filter(Boolean)
      .join(' '),
  es: ({ email, numbers, isHidden }) =>
    [
      email !== undefined && (email ? `El correo sería ${email}.` : 'El correo se quitaría.'),
      numbers !== undefined && (numbers ? `El teléfono sería ${numbers}.` : 'El teléfono se quitaría.'),
      isHidden && 'Lo mostramos solo en parte. Di que sí solo si conoces el resto.',
    ]
      .filter(Boolean)
      .join(' '),
};

/** Letters about the email address and phone number with which people sign in. */
export const signInLetters = {
  confirmOwn: {
    en: ({ link }) => ({
      subject: 'Please confirm that this is yours',
      text: `Open this link where you are logged in, to log in with it from now on: ${link}`,
    }),
    es: ({ link }) => ({
      subject: 'Confirma que esto es tuyo',
      text: `Abre este enlace donde tengas la sesión iniciada, para entrar con ello a partir de ahora: ${link}`,
    }),
  } satisfies LetterTemplate<{ link: string }>,
  codeElsewhere: {
    en: ({ isMail, link, release }) => ({
      subject: isMail ? 'Your Brivel code is on your phone' : 'Your Brivel code is in your email',
      text: `We sent it ${isMail ? 'as a text message' : 'by email'}, since you never confirmed this ${isMail ? 'address' : 'number'}. Once you are logged in, confirm it here: ${link}\n\nIf that account isn’t yours, somebody mistyped theirs. Take it out there: ${release}`,
    }),
    es: ({ isMail, link, release }) => ({
      subject: isMail ? 'Tu código de Brivel está en tu teléfono' : 'Tu código de Brivel está en tu correo',
      text: `Te lo hemos enviado por ${isMail ? 'SMS' : 'correo'}, porque nunca confirmaste ${isMail ? 'esta dirección' : 'este número'}. Cuando hayas entrado, confírmalo aquí: ${link}\n\nSi esa cuenta no es tuya, alguien se equivocó al escribir. Quítalo de ella aquí: ${release}`,
    }),
  } satisfies LetterTemplate<{ isMail: boolean; link: string; release: string }>,
  released: {
    en: ({ way }) => ({
      subject: 'Please check your details',
      text: `We took ${way} out of your account: whoever gets its messages says that it isn’t yours. You can enter the right one in your profile.`,
    }),
    es: ({ way }) => ({
      subject: 'Revisa tus datos',
      text: `Hemos quitado ${way} de tu cuenta: quien lo recibe dice que no es tuyo. Puedes poner el correcto en tu perfil.`,
    }),
  } satisfies LetterTemplate<{ way: string }>,
  newAddress: {
    en: ({ address }) => ({
      subject: 'Your new email address',
      text: `You asked to sign in with ${address} from now on. Keep using this address until you confirm the new one. If it wasn’t you, write to our support team straight away.`,
    }),
    es: ({ address }) => ({
      subject: 'Tu nueva dirección de correo',
      text: `Has pedido entrar con ${address} a partir de ahora. Esta dirección vale hasta que confirmes la nueva. Si no has sido tú, escribe enseguida a nuestro soporte.`,
    }),
  } satisfies LetterTemplate<{ address: string }>,
  confirmChange: {
    en: ({ club, wish, link, name }) => ({
      subject: `Please confirm ${name ? `the new details of ${name}` : 'your new details'}`,
      text: `${club} wants to change how ${name ? `${name} signs` : 'you sign'} in. ${wishes.en(wish)}\n\nIf that is right, confirm it here: ${link}`,
    }),
    es: ({ club, wish, link, name }) => ({
      subject: `Confirma ${name ? `los nuevos datos de ${name}` : 'tus nuevos datos'}`,
      text: `${club} quiere cambiar con qué ${name ? `entra ${name}` : 'entras'} en la app. ${wishes.es(wish)}\n\nSi es correcto, confírmalo aquí: ${link}`,
    }),
  } satisfies LetterTemplate<{ club: string; wish: Wish; link: string; name?: string }>,
};

interface ConfirmPage {
  ask: string;
  yes: string;
  foreign: string;
  release: string;
  thanks: string;
  back: string;
}

/**
 * The page behind the link in a letter. People confirm their new details there, or say that an account with their
 * address isn’t theirs.
 */
export const confirmPages: Record<Language, ConfirmPage> = {
  en: {
    ask: 'Is that right?',
    yes: 'Yes, change it',
    foreign: 'Somebody has your address or number in their account, and it isn’t yours.',
    release: 'Yes, take it out there',
    thanks: 'Thank you',
    back: 'You can go back to the app.',
  },
  es: {
    ask: '¿Es correcto?',
    yes: 'Sí, cambiarlo',
    foreign: 'Alguien tiene tu dirección o tu número en su cuenta, y esa cuenta no es tuya.',
    release: 'Sí, quitarlo de ahí',
    thanks: 'Gracias',
    back: 'Puedes volver a la app.',
  },
};
