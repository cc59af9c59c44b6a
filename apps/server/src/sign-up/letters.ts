import type { LetterTemplate } from '../letters';

/** Tells somebody, and the guardians of a child, that a computer was signed in with a QR code. */
export const computerSignedInLetter: LetterTemplate<{ name: string; link: string }> = {
  en: ({ name, link }) => ({
    subject: `${name} is now logged in on a computer`,
    text: `Somebody has used ${name}’s phone to log in to Brivel on a computer, and can now read everything there that ${name} can read. If ${name} did this, you don’t need to do anything. If not, log out that computer here: ${link}`,
  }),
  es: ({ name, link }) => ({
    subject: `${name} ha entrado en un ordenador`,
    text: `Alguien ha usado el teléfono de ${name} para entrar en Brivel en un ordenador, y desde allí puede leer lo mismo que ${name}. Si ha sido ${name}, no hace falta que hagas nada. Si no, cierra la sesión de ese ordenador aquí: ${link}`,
  }),
};

interface LogOutPageTexts {
  question: string;
  explanation: string;
  button: string;
  done: string;
  doneExplanation: string;
}

/** The page with which somebody logs out a computer that was signed in with a QR code. */
export const logOutPages: Record<'en' | 'es', LogOutPageTexts> = {
  en: {
    question: 'Log out that computer?',
    explanation: 'All other devices stay logged in.',
    button: 'Log it out',
    done: 'The computer is logged out',
    doneExplanation: 'Nobody can log in like this with a phone that is locked.',
  },
  es: {
    question: '¿Cerrar la sesión de ese ordenador?',
    explanation: 'La sesión sigue abierta en los demás dispositivos.',
    button: 'Cerrar la sesión',
    done: 'Se ha cerrado la sesión del ordenador',
    doneExplanation: 'Con un teléfono bloqueado, nadie puede entrar de esta manera.',
  },
};
