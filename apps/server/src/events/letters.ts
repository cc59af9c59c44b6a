import type { EventFixture } from '@common/wire/events';
import type { Language, LetterTemplate, RecipientDetails } from '../letters';

/** What a letter about an event says. */
export interface EventLetterValues extends RecipientDetails, Pick<EventFixture, 'title'> {
  /** The time, place and link of each event. Several events may share a letter. */
  events: string[];
  /** The manager’s own words. */
  reason?: string;
  /** The amount that somebody has paid for a cancelled event. */
  paidAmount?: string;
  /** Whether the event has moved to another day since the person answered. */
  mustCheckAnswer?: boolean;
  /** Whether the deadline has passed, so that only managers can still change an answer. */
  isTooLate?: boolean;
}

const refund: Record<Language, (paid: string) => string> = {
  en: (paid) => `Your club will tell you how to get your ${paid} back.`,
  es: (paid) => `El club te dirá cómo recuperas tus ${paid}.`,
};

const askedAnew: Record<Language, string> = {
  en: 'Please check in the app whether your answer is still right.',
  es: 'Comprueba en la app si tu respuesta sigue siendo válida.',
};

const tooLate: Record<Language, string> = {
  en: 'It’s too late to answer in the app. Please tell a manager of the team.',
  es: 'Ya es tarde para responder en la app. Avisa a un responsable del equipo.',
};

/** The first line of a letter. It can be followed by a text that stands below the event’s details. */
type Lines = string | [string, string | undefined];

function saying(
  lines: Record<Language, (about: EventLetterValues) => Lines>,
  subjects?: Record<Language, string>,
): LetterTemplate<EventLetterValues> {
  const write = (language: Language) => (about: EventLetterValues) => {
    const { title, events, paidAmount, mustCheckAnswer, isTooLate } = about;
    const [first, added] = [lines[language](about)].flat();
    const text = [
      first,
      ...events,
      added,
      paidAmount && refund[language](paidAmount),
      mustCheckAnswer && askedAnew[language],
      isTooLate && tooLate[language],
    ];
    return { subject: subjects?.[language] ?? title, text: text.filter(Boolean).join('\n\n') };
  };
  return { en: write('en'), es: write('es') };
}

/** Returns the opponent from the title of a match, such as "vs Oxley". */
const opponentOf = (title: string) => /^vs (.+)/.exec(title)?.[1];

/** How a sentence names the event. */
export const eventNames: Record<Language, (title: string) => string> = {
  en: (title) => (opponentOf(title) ? `The match ${title}` : title),
  es: (title) => (opponentOf(title) ? `Partido contra ${opponentOf(title)}` : title),
};

const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** The people whom a question is about, such as "you, Sami and Leila". */
const english = ({ isForReader, children }: EventLetterValues) =>
  new Intl.ListFormat('en-GB').format([...(isForReader ? ['you'] : []), ...children]);
const are = ({ isForReader, children }: EventLetterValues) =>
  isForReader || children.length > 1 ? 'are' : 'is';

type Forms = [reader: string, child: string, children: string, all: string];

/** The people whom a question is about, in Spanish, followed by the right form of the verb. */
function spanish({ isForReader, children }: EventLetterValues, verbs: Forms, before = '') {
  if (!children.length) return before + verbs[0];
  const names = new Intl.ListFormat('es-ES').format([...children, ...(isForReader ? ['tú'] : [])]);
  const [, ofChild, ofChildren, ofAll] = verbs;
  const verbOfChildren = children.length > 1 ? ofChildren : ofChild;
  return `${names} ${before}${isForReader ? ofAll : verbOfChildren}`;
}
const está: Forms = ['estás', 'está', 'están', 'estáis'];
const puede: Forms = ['puedes', 'puede', 'pueden', 'podéis'];

export const eventChangedText: Record<Language, (title: string) => string> = {
  en: (title) => `${eventNames.en(title)} has changed.`,
  es: (title) => `${eventNames.es(title)}: hay cambios.`,
};

/**
 * Stands before the day of a cancelled event in a letter about another change. Otherwise, readers would think that the
 * event takes place.
 */
export const cancelledPrefix: Record<Language, string> = { en: 'Cancelled:', es: 'Cancelado:' };

/** The earlier time of an event that has moved, so that people know which training is meant. */
export const previousTimeText: Record<Language, (when: string) => string> = {
  en: (when) => `(previously ${when})`,
  es: (when) => `(antes: ${when})`,
};

export const notInvitedText: Record<Language, (title: string) => string> = {
  en: (title) => `${eventNames.en(title)}: you’re no longer invited, so you don’t need to come.`,
  es: (title) =>
    `${eventNames.es(title)}: ya no estás en la lista de invitados, así que no hace falta que vengas.`,
};

export const eventReinstatedText: Record<Language, (title: string) => string> = {
  en: (title) => `${eventNames.en(title)} is back on.`,
  es: (title) => `${eventNames.es(title)}: al final sí se celebra.`,
};

/** Tells a match’s managers that a selected player has left. */
export const playerLeftText: Record<Language, (name: string, title: string) => string> = {
  en: (name, title) => `${eventNames.en(title)}: ${name} has left and doesn’t play any more.`,
  es: (name, title) => `${eventNames.es(title)}: ${name} se ha ido y ya no juega.`,
};

const question: Record<Language, (about: EventLetterValues) => string> = {
  en: (about) => `Can ${english(about)} ${opponentOf(about.title) ? 'play' : 'come to'} ${about.title}?`,
  es: (about) => {
    const opponent = opponentOf(about.title);
    const what = opponent ? `jugar contra ${opponent}` : `venir a ${about.title}`;
    return `¿${capital(spanish(about, puede))} ${what}?`;
  },
};

export const eventLetters = {
  invited: saying({
    en: (about) => [question.en(about), about.reason],
    es: (about) => [question.es(about), about.reason],
  }),
  lastCall: saying({
    en: (about) => `${question.en(about)} Please answer now.`,
    es: (about) => `${question.es(about)} Responde ya, por favor.`,
  }),
  changed: saying({
    en: ({ title, reason }) => [`${eventChangedText.en(title)} Here are the new details:`, reason],
    es: ({ title, reason }) => [`${eventChangedText.es(title)} Estos son los nuevos datos:`, reason],
  }),
  withdrawn: saying({
    en: ({ title }) => notInvitedText.en(title),
    es: ({ title }) => notInvitedText.es(title),
  }),
  cancelled: saying({
    en: ({ title, reason = '' }) => `${eventNames.en(title)} has been cancelled. ${reason}`.trim(),
    es: ({ title, reason = '' }) => `${eventNames.es(title)}: se ha cancelado. ${reason}`.trim(),
  }),
  reinstated: saying({
    en: ({ title }) => eventReinstatedText.en(title),
    es: ({ title }) => eventReinstatedText.es(title),
  }),
  selected: saying({
    en: (about) => `${capital(english(about))} ${are(about)} in the team: ${about.title}`,
    es: (about) => `${capital(spanish(about, está))} en el equipo: ${eventNames.es(about.title)}`,
  }),
  dropped: saying({
    en: (about) => `${capital(english(about))} ${are(about)} not in the team any more: ${about.title}`,
    es: (about) => `${capital(spanish(about, está, 'ya no '))} en el equipo: ${eventNames.es(about.title)}`,
  }),
};

/** Invites people to several events in one letter, such as the matches of a season. */
export const invitedToSeveral = saying(
  {
    en: (about) => [`Can ${english(about)} come to these events?`, about.reason],
    es: (about) => [`¿${capital(spanish(about, puede))} venir a estos eventos?`, about.reason],
  },
  { en: 'New in the calendar', es: 'Novedades en el calendario' },
);

/** Tells people about several changed events in one letter, for example if the league has moved matches. */
export const changedSeveral = saying(
  {
    en: ({ reason }) => ['These events have changed. Here are the new details:', reason],
    es: ({ reason }) => ['Estos eventos han cambiado. Estos son los nuevos datos:', reason],
  },
  { en: 'Changes in the calendar', es: 'Cambios en el calendario' },
);

export const meetingTimeText: Record<Language, (time: string) => string> = {
  en: (time) => `meet ${time}`,
  es: (time) => `quedada ${time}`,
};
