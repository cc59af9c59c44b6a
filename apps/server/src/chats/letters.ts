import type { LetterTemplate, RecipientDetails } from '../letters';

interface MessageValues extends RecipientDetails {
  from: string;
  text: string;
}

interface CopyValues extends MessageValues {
  /** The names of the attached files. People open them in the app. */
  files: string[];
  /** Leads to the chat, where the reader can reply. */
  link?: string;
}

/** Fills in placeholders for the reader’s name and the club, as chats do. */
const fillPlaceholders = ({ text, name, club }: MessageValues) =>
  text.replace(/!\{(firstName|fullName|clubName)\}/g, (_, placeholder) =>
    placeholder === 'clubName' ? club : name,
  );

/** The message, followed by the names of its files and a link to the chat. */
function createCopyText(filesHeading: string, linkText: string, values: CopyValues): string {
  const { files, link } = values;
  const paragraphs = [fillPlaceholders(values)];
  if (files.length) {
    paragraphs.push([filesHeading, ...files.map((name) => `- ${name}`)].join('\n'));
  }
  if (link) {
    paragraphs.push(`${linkText} ${link}`);
  }
  return paragraphs.filter(Boolean).join('\n\n');
}

const MAX_CLUB_NAME_LENGTH = 10;

const shortenClubName = (club: string) =>
  club.length > MAX_CLUB_NAME_LENGTH ? `${club.slice(0, MAX_CLUB_NAME_LENGTH)}...` : club;

/** The email copy of a chat message. */
export const copyLetter: LetterTemplate<CopyValues> = {
  en: (values) => ({
    subject: `[${shortenClubName(values.club)}] Message from ${values.from}`,
    text: createCopyText('Attachments, in the app:', 'Answer in the chat:', values),
  }),
  es: (values) => ({
    subject: `[${shortenClubName(values.club)}] Mensaje de ${values.from}`,
    text: createCopyText('Adjuntos, en la app:', 'Responder en el chat:', values),
  }),
};

interface ReportValues extends Pick<MessageValues, 'from' | 'text'> {
  title: string;
  /** The names of the guardians who read along with the child who has reported the chat. Empty for adults. */
  guardians: string;
  /** The address of a group’s own picture. Empty if it has none. */
  picture: string;
  /** Whether an administrator can join the chat through the team, to delete messages. */
  isTeamChat: boolean;
  /** Messages that were deleted before the report, each with its writer and day. */
  deletedMessages: string[];
}

/**
 * Tells a safeguarding officer, the administrators or Brivel’s support that somebody has reported a conversation. They
 * can’t read the conversation, so the letter says who can show it to them. A child may have reported a guardian, so it
 * also says who reads along when somebody writes to the child.
 */
export const reportLetter: LetterTemplate<ReportValues> = {
  en: ({ from, title, text, guardians, picture, isTeamChat, deletedMessages }) => ({
    subject: `${from} reported “${title}”`,
    text: [
      text,
      picture && `This was the group’s picture at that time: ${picture}`,
      guardians &&
        `What you write to ${from} in the app or by email also reaches ${guardians}. If this could be about them, please talk to ${from} in person.`,
      `Only the people in this chat can read it. Please ask ${from} to show you the messages. Meanwhile, you can keep somebody out of the club: open their profile, and choose “Back to the waiting room”.`,
      deletedMessages.length > 0 &&
        `${from} can’t show you these messages, because they were deleted:\n${deletedMessages.join('\n')}`,
      isTeamChat &&
        'To delete messages, an administrator can join the team within 30 days, and will then also see what was written before.',
    ]
      .filter(Boolean)
      .join('\n\n'),
  }),
  es: ({ from, title, text, guardians, picture, isTeamChat, deletedMessages }) => ({
    subject: `${from} ha denunciado «${title}»`,
    text: [
      text,
      picture && `Esta era la foto del grupo en ese momento: ${picture}`,
      guardians &&
        `Lo que escribas a ${from} en la app o por correo también llega a ${guardians}. Si pudiera tratarse de ellos, habla con ${from} en persona.`,
      `Solo pueden leer este chat quienes están en él. Pide a ${from} que te enseñe los mensajes. Mientras tanto, puedes apartar a alguien del club: abre su perfil y elige “Devolver a la sala de espera”.`,
      deletedMessages.length > 0 &&
        `${from} no puede enseñarte estos mensajes, porque se eliminaron:\n${deletedMessages.join('\n')}`,
      isTeamChat &&
        'Para borrar mensajes, un administrador puede unirse al equipo en los próximos 30 días. Así también verá lo que se escribió antes.',
    ]
      .filter(Boolean)
      .join('\n\n'),
  }),
};
