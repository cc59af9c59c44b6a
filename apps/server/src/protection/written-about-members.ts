import { canWriteIn } from '@common/conversations';
import type { Conversation, ConversationMessage, PollAnswer, PollQuestion } from '@common/wire/chats';
import type { Session } from '../handlers';
import { mayNeedGuardian } from '../sign-up/accounts';
import type { World } from '../world';

// What is written about somebody isn’t shown to them, and a private answer is only for the person who asked. Coaches see
// much of what concerns their players. So without these rules, a coach could find out who has complained about them.

/** How somebody is related to a member about whom the club has made notes. */
interface NotesReader {
  /** Whether they decide about the member, as an administrator or coach. */
  canManageMember: boolean;
  /** Whether the notes are about themselves, their child or its other parent. */
  isFamily: boolean;
  /** Whether they are an administrator, and nobody outside the family could read the notes in their place. */
  isOnlyDecider: () => boolean;
}

/** Whether somebody may read the club’s notes about a member. */
export const canReadNotes = ({ canManageMember, isFamily, isOnlyDecider }: NotesReader): boolean =>
  canManageMember && (!isFamily || isOnlyDecider());

/** The members who wrote an email and got it. */
interface Letter {
  from: number;
  to: readonly number[];
}

/**
 * Whether somebody may read an email to certain members. Apart from them, only its sender and the administrators may. If
 * a child has no guardian in the club, its coaches may do so, too. Otherwise, perhaps no other adult could read it.
 */
export function canReadLetter(
  session: Session,
  { from, to }: Letter,
  canManageMember: (session: Session, userAccountId: number) => boolean,
): boolean {
  const { world, club, userId, rights } = session;
  if (from === userId || to.includes(userId) || rights.canManageMembers) return true;

  const children = to.flatMap((id) => (isChild(world, club, id) ? (world.membership(club, id) ?? []) : []));
  return children.some(({ userAccountId, guardianIds }) =>
    guardianIds.length ? guardianIds.includes(userId) : canManageMember(session, userAccountId),
  );
}

function isChild(world: World, club: string, userAccountId: number): boolean {
  const record = world.familyRecordOf(club, userAccountId);
  return !!record && mayNeedGuardian(record);
}

/** A poll, and the message with which somebody received it. */
interface ReceivedPoll {
  access: { chat: { club: string; record: Pick<Conversation, 'broadcast' | 'creatorId'> } };
  message: Pick<ConversationMessage, 'broadcastMessage'>;
  question: PollQuestion;
}

/** Stands for the person who gave an answer, if the reader may not know who it was. */
const UNNAMED = -1;

/**
 * Returns a poll as a member of the chat may see it. If only one person can write to the others there, such as in the
 * club’s news, the answers are for this person. The others only see how many there are, and who in their family gave
 * which.
 */
export function pollForReader(
  world: World,
  { access: { chat }, message, question }: ReceivedPoll,
  readerId: number,
): PollQuestion {
  const isSentToMany = !!message.broadcastMessage || !canWriteIn(chat.record, readerId);
  const isAskedByReader = question.createdById === readerId;
  if (!isSentToMany || isAskedByReader) return question;

  const isOfFamily = ({ userAccountId }: PollAnswer) =>
    userAccountId === readerId ||
    !!world.membership(chat.club, userAccountId)?.guardianIds.includes(readerId);
  return {
    ...question,
    pollAnswers: question.pollAnswers.map((answer) =>
      isOfFamily(answer) ? answer : { ...answer, userAccountId: UNNAMED, answeredById: UNNAMED },
    ),
  };
}
