import type { EventFixture, ResponseType } from '@common/wire/events';
import type { Language, LetterTemplate, RecipientDetails } from '../letters';

/**
 * What somebody should do about an earlier answer: answer again, because it was for another day, or only check whether
 * it is still right.
 */
export type AnswerRequest = 'answerAgain' | 'checkAnswer';

/** What a letter about an event says. */
export interface EventLetterValues extends RecipientDetails, Pick<EventFixture, 'title'> {
  /** The time, place and link of each event. Several events may share a letter. */
  events: string[];
  /** The manager’s own words. */
  reason?: string;
  /** The amount that somebody has paid for a cancelled event. */
  paidAmount?: string;
  /** What the reader should do about an earlier answer. */
  answerRequest?: AnswerRequest;
  /** Whether the deadline has passed, so that only managers can still change an answer. */
  isTooLate?: boolean;
}

const refundTexts: Record<Language, (paidAmount: string) => string> = {
  en: (paidAmount) => `Your club will tell you how to get your ${paidAmount} back.`,
  es: (paidAmount) => `El club te dirá cómo recuperas tus ${paidAmount}.`,
};

const answerRequestTexts: Record<Language, Record<AnswerRequest, string>> = {
  en: {
    answerAgain: 'Your answer was for another day. Please answer again in the app.',
    checkAnswer: 'Please check in the app whether your answer is still right.',
  },
  es: {
    answerAgain: 'Tu respuesta era para otro día. Vuelve a responder en la app.',
    checkAnswer: 'Comprueba en la app si tu respuesta sigue siendo válida.',
  },
};

const tooLateTexts: Record<Language, string> = {
  en: 'It’s too late to answer in the app. Please tell a manager of the team.',
  es: 'Ya es tarde para responder en la app. Avisa a un responsable del equipo.',
};

interface EventLetterOptions {
  /** Whether the manager’s own words stand below the event’s details. */
  hasReasonBelow?: boolean;
  /** The subject, if it isn’t the title of the event. */
  subjects?: Record<Language, string>;
}

/** Creates a letter that consists of an opening sentence, the details of the events, and notes for the reader. */
function createEventLetter(
  openings: Record<Language, (values: EventLetterValues) => string>,
  { hasReasonBelow, subjects }: EventLetterOptions = {},
): LetterTemplate<EventLetterValues> {
  const writeIn = (language: Language) => (values: EventLetterValues) => {
    const { title, events, reason, paidAmount, answerRequest, isTooLate } = values;
    const paragraphs = [
      openings[language](values),
      ...events,
      hasReasonBelow && reason,
      paidAmount && refundTexts[language](paidAmount),
      answerRequest && answerRequestTexts[language][answerRequest],
      isTooLate && tooLateTexts[language],
    ];
    return { subject: subjects?.[language] ?? title, text: paragraphs.filter(Boolean).join('\n\n') };
  };
  return { en: writeIn('en'), es: writeIn('es') };
}

const opponentOf = (title: string) => /^vs (.+)/.exec(title)?.[1];

/** The name of an event within a sentence, such as "The match vs Oxley". */
export const eventNames: Record<Language, (title: string) => string> = {
  en: (title) => (opponentOf(title) ? `The match ${title}` : title),
  es: (title) => (opponentOf(title) ? `Partido contra ${opponentOf(title)}` : title),
};

const capitalise = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

type ConcernedPeople = Pick<RecipientDetails, 'isForReader' | 'children'>;

/** The people whom a letter is about, such as "you, Sami and Leila". */
function englishNames({ isForReader, children }: ConcernedPeople): string {
  const names = isForReader ? ['you', ...children] : children;
  return new Intl.ListFormat('en-GB').format(names);
}

const isOrAre = ({ isForReader, children }: ConcernedPeople) =>
  isForReader || children.length > 1 ? 'are' : 'is';

/** The forms of a Spanish verb, by the people whom a letter is about. */
interface SpanishVerb {
  reader: string;
  child: string;
  children: string;
  readerAndChildren: string;
}

const estar: SpanishVerb = {
  reader: 'estás',
  child: 'está',
  children: 'están',
  readerAndChildren: 'estáis',
};
const poder: SpanishVerb = {
  reader: 'puedes',
  child: 'puede',
  children: 'pueden',
  readerAndChildren: 'podéis',
};

/**
 * The names of the people whom a letter is about, followed by the right form of the verb, such as "Sami y tú podéis".
 * An adverb such as "ya no " is put before the verb.
 */
function spanishNamesAndVerb(
  { isForReader, children }: ConcernedPeople,
  verb: SpanishVerb,
  adverb = '',
): string {
  // If the letter is only about the reader, Spanish needs no name, because the form of the verb says it.
  if (!children.length) return adverb + verb.reader;

  const names = isForReader ? [...children, 'tú'] : children;
  const nameList = new Intl.ListFormat('es-ES').format(names);
  const verbOfChildren = children.length > 1 ? verb.children : verb.child;
  return `${nameList} ${adverb}${isForReader ? verb.readerAndChildren : verbOfChildren}`;
}

export const eventChangedText: Record<Language, (title: string) => string> = {
  en: (title) => `${eventNames.en(title)} has changed.`,
  es: (title) => `${eventNames.es(title)}: hay cambios.`,
};

/**
 * The word before the day of a cancelled event. It is used if something else about the event changes later, so that
 * readers don’t think that the event takes place.
 */
export const cancelledPrefix: Record<Language, string> = { en: 'Cancelled:', es: 'Cancelado:' };

/** The earlier time of an event that has moved, so that readers know which training or match is meant. */
export const previousTimeText: Record<Language, (previousTime: string) => string> = {
  en: (previousTime) => `previously ${previousTime}`,
  es: (previousTime) => `antes ${previousTime}`,
};

export const newPlaceTexts: Record<Language, (place: string) => string> = {
  en: (place) => `It’s now at ${place}.`,
  es: (place) => `Ahora es en ${place}.`,
};

export const newMeetingTimeTexts: Record<Language, (time: string) => string> = {
  en: (time) => `New meeting time: ${time}.`,
  es: (time) => `Nueva hora de quedada: ${time}.`,
};

export const newEndTexts: Record<Language, (time: string) => string> = {
  en: (time) => `It now ends at ${time}.`,
  es: (time) => `Ahora termina a las ${time}.`,
};

export const newKitTexts: Record<Language, (kit: string) => string> = {
  en: (kit) => `New kit: ${kit}.`,
  es: (kit) => `Nueva equipación: ${kit}.`,
};

export const newNotesText: Record<Language, string> = {
  en: 'You can read the new notes in the app.',
  es: 'Puedes leer las notas nuevas en la app.',
};

export const notInvitedText: Record<Language, (news: ConcernedPeople & { title: string }) => string> = {
  en: (news) =>
    `${eventNames.en(news.title)}: ${englishNames(news)} ${isOrAre(news)} no longer invited, so there’s no need to come.`,
  es: (news) =>
    `${eventNames.es(news.title)}: ${spanishNamesAndVerb(news, estar, 'ya no ')} en la lista de invitados, así que no hace falta venir.`,
};

/** The tasks that somebody can get at one event, as the app stores them. */
const dutyNames = {
  en: {
    manager: 'manager',
    coach: 'coach',
    nonPlayer: 'helper',
    umpire: 'umpire',
    referee: 'referee',
    scorer: 'scorer',
    physio: 'physio',
  },
  es: {
    manager: 'responsable',
    coach: 'entrenador/a',
    nonPlayer: 'ayudante',
    umpire: 'juez',
    referee: 'árbitro/a',
    scorer: 'anotador/a',
    physio: 'fisio',
  },
} satisfies Record<Language, object>;

export type Duty = keyof typeof dutyNames.en;

/** Returns the task in a stored role such as “refereeManager”. Players and captains have none. */
export function dutyOf(userType: string): Duty | undefined {
  const role = userType.replace(/Manager$/, '');
  return role in dutyNames.en ? (role as Duty) : undefined;
}

export const newDutyText: Record<
  Language,
  (news: ConcernedPeople & { title: string; duty: Duty }) => string
> = {
  en: (news) =>
    `${eventNames.en(news.title)}: ${englishNames(news)} ${isOrAre(news)} down as ${dutyNames.en[news.duty]}.`,
  es: (news) =>
    `${eventNames.es(news.title)}: ${spanishNamesAndVerb(news, estar)} en la lista como ${dutyNames.es[news.duty]}.`,
};

export const lostDutyText: typeof newDutyText = {
  en: (news) =>
    `${eventNames.en(news.title)}: ${englishNames(news)} ${isOrAre(news)} no longer down as ${dutyNames.en[news.duty]}.`,
  es: (news) =>
    `${eventNames.es(news.title)}: ${spanishNamesAndVerb(news, estar, 'ya no ')} en la lista como ${dutyNames.es[news.duty]}.`,
};

export const eventReinstatedText: Record<Language, (title: string) => string> = {
  en: (title) => `${eventNames.en(title)} is back on.`,
  es: (title) => `${eventNames.es(title)}: al final sí se celebra.`,
};

/** Tells a match’s managers that a selected player, or somebody with a task such as the referee, has left. */
export const personLeftText: Record<Language, (name: string, title: string) => string> = {
  en: (name, title) => `${eventNames.en(title)}: ${name} has left and isn’t coming any more.`,
  es: (name, title) => `${eventNames.es(title)}: ${name} se ha ido y ya no viene.`,
};

/** The parts of the text that tells a member or a child’s guardian about a changed answer. */
interface ChangedAnswer {
  title: string;
  /** The child whom the answer is for. Undefined if it is the reader’s own answer. */
  name?: string;
  changedBy: string;
  /** Null if the answer was deleted. */
  answer: ResponseType | null;
}

/** Tells a member or a child’s guardian that somebody else has given or changed the member’s answer to an invitation. */
export const changedAnswerText: Record<Language, (change: ChangedAnswer) => string> = {
  en: ({ title, name, changedBy, answer }) => {
    const news = answer
      ? `is now “${answer}” (entered by ${changedBy})`
      : `has been deleted (by ${changedBy})`;
    return `${eventNames.en(title)}: ${name ? `${name}’s` : 'your'} answer ${news}.`;
  },
  es: ({ title, name, changedBy, answer }) => {
    const news = answer
      ? `ahora es «${spanishAnswers[answer]}» (anotada por ${changedBy})`
      : `se ha borrado (cambio de ${changedBy})`;
    return `${eventNames.es(title)}: ${name ? `la respuesta de ${name}` : 'tu respuesta'} ${news}.`;
  },
};
const spanishAnswers: Record<ResponseType, string> = { Yes: 'Sí', No: 'No', Maybe: 'Quizás' };

/** Tells people that a manager now names somebody else for a goal, card or the like. */
export const changedMomentText: Record<
  Language,
  (change: { title: string; changedBy: string; before: string; after: string }) => string
> = {
  en: ({ title, changedBy, before, after }) =>
    `${eventNames.en(title)}: the key moments now name ${after} instead of ${before} (changed by ${changedBy}).`,
  es: ({ title, changedBy, before, after }) =>
    `${eventNames.es(title)}: en las jugadas del partido figura ahora ${after} en lugar de ${before} (cambio de ${changedBy}).`,
};

/** Asks whether the people whom a letter is about can come to the event. */
const invitationQuestions: Record<Language, (values: EventLetterValues) => string> = {
  en: (values) => {
    const verb = opponentOf(values.title) ? 'play' : 'come to';
    return `Can ${englishNames(values)} ${verb} ${values.title}?`;
  },
  es: (values) => {
    const opponent = opponentOf(values.title);
    const activity = opponent ? `jugar contra ${opponent}` : `venir a ${values.title}`;
    return `¿${capitalise(spanishNamesAndVerb(values, poder))} ${activity}?`;
  },
};

export const eventLetters = {
  invited: createEventLetter(invitationQuestions, { hasReasonBelow: true }),
  lastCall: createEventLetter({
    en: (values) => `${invitationQuestions.en(values)} Please answer now.`,
    es: (values) => `${invitationQuestions.es(values)} Responde ya, por favor.`,
  }),
  changed: createEventLetter(
    {
      en: ({ title }) => `${eventChangedText.en(title)} Here are the new details:`,
      es: ({ title }) => `${eventChangedText.es(title)} Estos son los nuevos datos:`,
    },
    { hasReasonBelow: true },
  ),
  withdrawn: createEventLetter(notInvitedText),
  cancelled: createEventLetter({
    en: ({ title, reason = '' }) => `${eventNames.en(title)} has been cancelled. ${reason}`.trim(),
    es: ({ title, reason = '' }) => `${eventNames.es(title)}: se ha cancelado. ${reason}`.trim(),
  }),
  reinstated: createEventLetter({
    en: ({ title }) => eventReinstatedText.en(title),
    es: ({ title }) => eventReinstatedText.es(title),
  }),
  selected: createEventLetter({
    en: (values) => `${capitalise(englishNames(values))} ${isOrAre(values)} in the team: ${values.title}`,
    es: (values) =>
      `${capitalise(spanishNamesAndVerb(values, estar))} en el equipo: ${eventNames.es(values.title)}`,
  }),
  dropped: createEventLetter({
    en: (values) =>
      `${capitalise(englishNames(values))} ${isOrAre(values)} not in the team any more: ${values.title}`,
    es: (values) =>
      `${capitalise(spanishNamesAndVerb(values, estar, 'ya no '))} en el equipo: ${eventNames.es(values.title)}`,
  }),
};

/** Invites people to several events in one letter, such as the matches of a season. */
export const invitedToSeveral = createEventLetter(
  {
    en: (values) => `Can ${englishNames(values)} come to these events?`,
    es: (values) => `¿${capitalise(spanishNamesAndVerb(values, poder))} venir a estos eventos?`,
  },
  { hasReasonBelow: true, subjects: { en: 'New in the calendar', es: 'Novedades en el calendario' } },
);

/** Tells people about several changed events in one letter, for example if the league has moved matches. */
export const changedSeveral = createEventLetter(
  {
    en: () => 'These events have changed. Here are the new details:',
    es: () => 'Estos eventos han cambiado. Estos son los nuevos datos:',
  },
  { hasReasonBelow: true, subjects: { en: 'Changes in the calendar', es: 'Cambios en el calendario' } },
);

export const meetingTimeText: Record<Language, (time: string) => string> = {
  en: (time) => `meet ${time}`,
  es: (time) => `quedada ${time}`,
};
