import { type Language, type LetterTemplate, LocaleFormatter, type RecipientDetails } from '../letters';

interface DecisionLetterValues extends RecipientDetails {
  /** The first name of the person whose membership the letter is about. */
  member: string;
  link: string;
  /** The address of the club's website. Empty if it has none. */
  website: string;
}

/** Tells people whether the club has accepted their request to join. */
export const decisionLetters: Record<'accepted' | 'declined', LetterTemplate<DecisionLetterValues>> = {
  accepted: {
    en: ({ member, club, link, address }) => ({
      subject: `${member} has joined ${club}`,
      text: `${club} has accepted ${member}. To get started, open ${link} and log in with this email address: ${address}`,
    }),
    es: ({ member, club, link, address }) => ({
      subject: `${member} ya está en ${club}`,
      text: `${club} ha aceptado a ${member}. Para empezar, abre ${link} y entra con este correo: ${address}`,
    }),
  },
  declined: {
    en: ({ member, club, link, website, address }) => ({
      subject: `${member} can’t join ${club}`,
      text: `${club} hasn’t accepted ${member}. If you think this is a mistake, please ask somebody at the club${website && ` (${website})`}. To see your request, open ${link} and log in with this email address: ${address}`,
    }),
    es: ({ member, club, link, website, address }) => ({
      subject: `${member} no puede unirse a ${club}`,
      text: `${club} no ha aceptado a ${member}. Si crees que es un error, pregunta a alguien del club${website && ` (${website})`}. Para ver tu solicitud, abre ${link} y entra con este correo: ${address}`,
    }),
  },
};

interface RegistrationLetterValues extends RecipientDetails {
  link: string;
  /**
   * The names of the other people in the form, such as the reader’s children. A child may have filled in the form, so a
   * parent has to learn whom it is about.
   */
  others: string[];
}

/** Welcomes people who have registered, and don’t have to wait to be accepted. */
export const welcomeLetter: LetterTemplate<RegistrationLetterValues> = {
  en: ({ name, club, link, address, others }) => ({
    subject: `Welcome to ${club}`,
    text: `Hello ${name}, welcome to ${club}! ${others.length ? `This is about the registration for ${listNames('en', others)}. If you don’t know about it, please tell the club. ` : ''}Open ${link} and log in with this email address: ${address}`,
  }),
  es: ({ name, club, link, address, others }) => ({
    subject: `Te damos la bienvenida a ${club}`,
    text: `Hola, ${name}: te damos la bienvenida a ${club}. ${others.length ? `Te escribimos por la inscripción de ${listNames('es', others)}. Si no sabes nada de ella, avisa al club. ` : ''}Abre ${link} y entra con este correo: ${address}`,
  }),
};

/** Confirms a registration that the club still has to accept. */
export const registeredLetter: LetterTemplate<RegistrationLetterValues> = {
  en: ({ name, club, link, address, others }) => ({
    subject: `${club} has received a registration`,
    text: `Hello ${name}, ${club} has received a registration ${others.length ? `for ${listNames('en', others)} ` : ''}with your email address, and still has to accept it. We’ll let you know when it does. If you don’t know about this registration, please tell the club. To check on it, open ${link} and log in with this email address: ${address}`,
  }),
  es: ({ name, club, link, address, others }) => ({
    subject: `${club} ha recibido una inscripción`,
    text: `Hola, ${name}: ${club} ha recibido una inscripción ${others.length ? `de ${listNames('es', others)} ` : ''}con tu correo y aún tiene que aceptarla. Te avisaremos en cuanto lo haga. Si no sabes nada de esta inscripción, avisa al club. Para ver cómo va, abre ${link} y entra con este correo: ${address}`,
  }),
};

const listNames = (language: Language, names: readonly string[]) => new LocaleFormatter(language).list(names);

/**
 * A requested change of the email address or phone numbers with which somebody signs in, as letters and pages show it.
 * An empty text means that the current one would be removed.
 */
export interface VisibleSignInChange {
  email?: string;
  numbers?: string;
  /** Whether the address or number is only shown in part. */
  isHidden?: boolean;
}

/** Describes a requested change of the email address or phone number with which somebody signs in. */
export const signInChangeTexts: Record<Language, (change: VisibleSignInChange) => string> = {
  en: ({ email, numbers, isHidden }) =>
    [
      email !== undefined && `The email address would be ${email || 'removed'}.`,
      numbers !== undefined && `The phone number would be ${numbers || 'removed'}.`,
      isHidden && 'To keep it private, we only show part of it. Please only say yes if you know the rest.',
    ]
      .filter(Boolean)
      .join(' '),
  es: ({ email, numbers, isHidden }) =>
    [
      email !== undefined && (email ? `El correo sería ${email}.` : 'El correo se quitaría.'),
      numbers !== undefined && (numbers ? `El teléfono sería ${numbers}.` : 'El teléfono se quitaría.'),
      isHidden && 'Por privacidad, solo mostramos una parte. Di que sí solo si conoces el resto.',
    ]
      .filter(Boolean)
      .join(' '),
};

/** Letters about the email address and phone number with which people sign in. */
export const signInLetters = {
  confirmOwn: {
    en: ({ link }) => ({
      subject: 'Please confirm your new login details',
      text: `To log in with this address or number from now on, open this link on a device where you’re already logged in: ${link}`,
    }),
    es: ({ link }) => ({
      subject: 'Confirma tus nuevos datos de acceso',
      text: `Para entrar a partir de ahora con esta dirección o este número, abre este enlace en un dispositivo en el que ya tengas la sesión iniciada: ${link}`,
    }),
  } satisfies LetterTemplate<{ link: string }>,
  codeElsewhere: {
    en: ({ isEmail, confirmLink, removeLink }) => ({
      subject: isEmail ? 'We’ve sent your Brivel code to your phone' : 'We’ve emailed you your Brivel code',
      text: `We sent it by ${isEmail ? 'text message' : 'email'}, because you haven’t confirmed this ${isEmail ? 'address' : 'number'} yet. Once you’re logged in, you can confirm it here: ${confirmLink}

If you didn’t ask for a code, somebody else may have this ${isEmail ? 'address' : 'number'} in their account by mistake. You can remove it from there: ${removeLink}

If you can’t read your ${isEmail ? 'text messages' : 'emails'} any more, an administrator of your club can invite you again with a new address.`,
    }),
    es: ({ isEmail, confirmLink, removeLink }) => ({
      subject: isEmail ? 'Tu código de Brivel está en tu teléfono' : 'Tu código de Brivel está en tu correo',
      text: `Te lo hemos enviado por ${isEmail ? 'SMS' : 'correo'}, porque nunca confirmaste ${isEmail ? 'esta dirección' : 'este número'}. Cuando hayas entrado, puedes confirmarlo aquí: ${confirmLink}

Si no has pedido ningún código, puede que otra persona tenga por error ${isEmail ? 'esta dirección' : 'este número'} en su cuenta. Puedes quitarlo de ella aquí: ${removeLink}

Si ya no puedes leer tus ${isEmail ? 'SMS' : 'correos'}, un administrador de tu club puede enviarte otra invitación a una dirección nueva.`,
    }),
  } satisfies LetterTemplate<{ isEmail: boolean; confirmLink: string; removeLink: string }>,
  released: {
    en: ({ removedAddress }) => ({
      subject: 'Please check your details',
      text: `We’ve removed ${removedAddress} from your account, because the person who gets its messages says it isn’t yours. You can enter the right one in your profile.`,
    }),
    es: ({ removedAddress }) => ({
      subject: 'Revisa tus datos',
      text: `Hemos quitado ${removedAddress} de tu cuenta, porque la persona que recibe sus mensajes dice que no es tuyo. Puedes poner el correcto en tu perfil.`,
    }),
  } satisfies LetterTemplate<{ removedAddress: string }>,
  removedFromChild: {
    en: ({ childName, club }) => ({
      subject: `${childName} no longer logs in with this address or number`,
      text: `A guardian of ${childName} has removed this address or number from ${childName}’s account. If this isn’t right, please ask ${club}.`,
    }),
    es: ({ childName, club }) => ({
      subject: `${childName} ya no entra con estos datos`,
      text: `Una de las personas responsables de ${childName} ha quitado de su cuenta este correo o este teléfono. Si no es correcto, pregunta en ${club}.`,
    }),
  } satisfies LetterTemplate<{ childName: string; club: string }>,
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
    en: ({ requester, club, change, link, childName }) => ({
      subject: `Please confirm ${childName ? `the new details of ${childName}` : 'your new details'}`,
      text: `${requester ? `${requester} from ${club}` : club} wants to change how ${childName ? `${childName} signs` : 'you sign'} in. ${signInChangeTexts.en(change)}\n\nIf this is right, please confirm it here: ${link}`,
    }),
    es: ({ requester, club, change, link, childName }) => ({
      subject: `Confirma ${childName ? `los nuevos datos de ${childName}` : 'tus nuevos datos'}`,
      text: `${requester ? `${requester}, de ${club},` : club} quiere cambiar con qué ${childName ? `entra ${childName}` : 'entras'} en la app. ${signInChangeTexts.es(change)}\n\nSi es correcto, confírmalo aquí: ${link}`,
    }),
  } satisfies LetterTemplate<{
    /** Who wants the change. Empty if this person isn’t signed in, because then it could be anybody. */
    requester: string;
    club: string;
    change: VisibleSignInChange;
    link: string;
    /** The child’s name, if the letter goes to a parent. Undefined if it goes to the owner of the account. */
    childName?: string;
  }>,
};

interface ConfirmPageTexts {
  question: string;
  changeButton: string;
  /** Tells the readers that their address is in somebody else’s account. */
  foreignAddress: string;
  removeButton: string;
  thanks: string;
  backToApp: string;
}

/**
 * The page that opens from the link in a letter. Its readers confirm their new address, or say that an account with
 * their address isn’t theirs.
 */
export const confirmPages: Record<Language, ConfirmPageTexts> = {
  en: {
    question: 'Is that right?',
    changeButton: 'Yes, change it',
    foreignAddress: 'Somebody else has your email address or phone number in their account.',
    removeButton: 'Yes, remove it',
    thanks: 'Thank you',
    backToApp: 'You can go back to the app.',
  },
  es: {
    question: '¿Es correcto?',
    changeButton: 'Sí, cambiarlo',
    foreignAddress: 'Otra persona tiene tu correo o tu teléfono en su cuenta.',
    removeButton: 'Sí, quitarlo',
    thanks: 'Gracias',
    backToApp: 'Puedes volver a la app.',
  },
};

interface TakenNameValues {
  newName: string;
  /** Empty if the person has just joined. */
  previousName: string;
  link: string;
}

/** Tells administrators that somebody now has the same name as another member. */
export const takenNameLetter: LetterTemplate<TakenNameValues> = {
  en: ({ newName, previousName, link }) => {
    const change = previousName
      ? `${previousName} has changed their name to ${newName}.`
      : `Somebody called ${newName} has registered.`;
    return {
      subject: `There are now two people called ${newName}`,
      text: `${change} Another member of your club has the same name, so people may confuse the two. If this isn’t the person’s real name, please correct it and ask them about it: ${link}`,
    };
  },
  es: ({ newName, previousName, link }) => {
    const change = previousName
      ? `${previousName} ha cambiado su nombre a ${newName}.`
      : `Se ha inscrito alguien que se llama ${newName}.`;
    return {
      subject: `Ahora hay dos personas que se llaman ${newName}`,
      text: `${change} Otra persona del club se llama igual, así que los demás pueden confundirlas. Si no es su nombre real, corrígelo y habla con esa persona: ${link}`,
    };
  },
};
