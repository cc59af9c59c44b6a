import { isWaiting } from '@common/members';
import { websiteName } from '@common/site-pages';
import { runLater } from '../background';
import { chatsOf } from '../chats/state';
import { inviteToFutureEvents } from '../events/joining-team';
import { prepareNewsOfLostTeam, removeFromFutureEvents } from '../events/leaving-team';
import { refuseUnless, type Session } from '../handlers';
import { safeName, sendLetter } from '../letters';
import { withdrawPaymentRequests } from '../payments/invoices/not-joining';
import { isBroughtBackByCoach, refuseToBringBack } from '../protection/removed-people';
import type { Member } from '../world';
import { administratorIdsOf, refuseToRemoveOtherParent } from './administrators';
import { addGuardiansToAllTeams } from './joining-team';
import { findAbandonedChild } from './leaving-club';
import { decisionLetters } from './letters';
import { reportNewGuardian } from './new-guardians';
import { Contacts, pushMember } from './records';
import { type AddressChange, reportHiddenMember } from './stored-address';

/** The email about a decision is sent after this time, so that administrators can still change their mind. */
const DECISION_EMAIL_DELAY_MS = 8000;

/** The decision of an administrator or manager about somebody who wants to join the club. */
export interface WaitingRoomDecision {
  isAccepted: boolean;
  isDeclined: boolean;
  /** The member had been accepted, and has to wait again. */
  isPutBack: boolean;
  /** The member had been declined, and may wait again. */
  isReconsidered: boolean;
}

/** Finds out from the changed fields what was decided about the member. Refuses decisions that aren’t possible. */
export function readDecision({
  session,
  member,
  contact,
  allowedFields,
}: AddressChange): WaitingRoomDecision {
  const { waitingData: previousData } = contact.address;
  const newData = allowedFields.waitingData;
  const wasWaiting = isWaiting(contact);
  const wasDeclined = !!previousData?.declinedById;
  const willBeDeclined = newData ? !!newData.declinedById : wasDeclined;

  const isAccepted = wasWaiting && (allowedFields.acceptedById ?? 0) > 0;
  const isDeclined = !wasDeclined && willBeDeclined;
  const isReconsidered = wasDeclined && !willBeDeclined && !isAccepted;
  const hasEverWaited = !!(newData ?? previousData);
  const isPutBack = !wasWaiting && hasEverWaited && allowedFields.acceptedById === 0;

  if (isAccepted) {
    refuseToAcceptRemovedPeople(session, member);
  }
  refuseUnless(!isPutBack || session.rights.canManageMembers, 'You can’t do this with this member');
  if (isPutBack) {
    refuseToRemoveOtherParent(session, member.userAccountId);
  }
  // Nobody else would hear of the child’s matches and trainings if this member had to wait again.
  const abandonedChild = isPutBack && findAbandonedChild(session, member, ({ waiting }) => !waiting);
  refuseUnless(
    !abandonedChild,
    `${abandonedChild} has no other guardian in the club. Move the child to the waiting room first, or add another guardian.`,
  );
  // Another administrator may have accepted the member a moment ago. Then the member can’t be declined any more.
  refuseUnless(!isDeclined || wasWaiting, `${contact.firstName} is already in the club`);
  return { isAccepted, isDeclined, isPutBack, isReconsidered };
}

/** Lets only administrators accept somebody who was removed before, or whose guardian was. */
function refuseToAcceptRemovedPeople(
  session: Session,
  { userAccountId, namedGuardianIds, roles, waiting }: Member,
): void {
  const requestedTeamIds = waiting?.teamId ? [waiting.teamId] : [];
  const teamIds = [...requestedTeamIds, ...roles.map(({ teamId }) => teamId)];
  const guardianIds = namedGuardianIds.filter((id) => session.world.membership(session.club, id));
  refuseToBringBack(session, [userAccountId, ...guardianIds], teamIds);
}

/** Moves the member into or out of the waiting room, and completes the fields that will be stored. */
export function applyDecision(change: AddressChange, decision: WaitingRoomDecision): void {
  const { session, member, contact, allowedFields } = change;
  if (decision.isDeclined) {
    allowedFields.waitingData = { ...allowedFields.waitingData, declined: Date.now() };
  }
  if (decision.isAccepted) {
    allowedFields.waitingData ??= contact.address.waitingData;
    member.isBackThroughCoach = isBroughtBackByCoach(session, [member.userAccountId]);
    delete member.waiting;
  }
  if (decision.isPutBack) {
    putBackIntoWaitingRoom(session, member);
  }
}

function putBackIntoWaitingRoom(session: Session, member: Member): void {
  const { world, club } = session;
  // An administrator may only be correcting a slip. Then the family doesn’t know yet that it was accepted.
  const onlyIfAccepted = true;
  const newsOfTeams = member.roles.map((role) =>
    prepareNewsOfLostTeam(session, member, role, onlyIfAccepted),
  );
  member.waiting = { since: Date.now(), teamId: member.roles[0]?.teamId ?? 0, message: '' };
  for (const { teamId } of member.roles) {
    removeFromFutureEvents(world, club, [member], teamId);
  }
  for (const reportLostTeam of newsOfTeams) {
    reportLostTeam();
  }
  reportHiddenMember(world, club, member.userAccountId);
}

/** Tells the family and the administrators about a decision, and lets accepted members take part in the club. */
export function announceDecision(
  session: Session,
  member: Member,
  decision: WaitingRoomDecision,
  sendConfirmationEmail: boolean,
): void {
  const { isAccepted, isDeclined, isPutBack, isReconsidered } = decision;
  if (isDeclined) {
    announceDecline(session, member);
  }
  if (isPutBack) {
    pushMember(session, 'activateUser', member, familyIdsOf(member));
  }
  if (isDeclined || isPutBack || isReconsidered) {
    pushMember(session, 'acceptedUser', member, administratorIdsOf(session));
  }
  if (isAccepted) {
    welcomeAcceptedMember(session, member, sendConfirmationEmail);
  }
}

function welcomeAcceptedMember(session: Session, member: Member, sendConfirmationEmail: boolean): void {
  const { world } = session;
  const teamIds = member.roles.map(({ teamId }) => teamId);
  inviteToFutureEvents(world, member, teamIds);
  chatsOf(world).updateTeamChats(member, teamIds);
  addGuardiansToAllTeams(world, member);
  welcomeAsGuardian(session, member);
  emailAcceptance(session, member, sendConfirmationEmail);
  pushMember(session, 'acceptedUser', member, [...administratorIdsOf(session), ...familyIdsOf(member)]);
}

/**
 * From now on, the accepted member counts as the guardian of their children. So they join the teams of those whom the
 * club has accepted, too.
 */
function welcomeAsGuardian(session: Session, { club, userAccountId }: Member): void {
  const { world } = session;
  const acceptedChildren = world
    .members(club)
    .filter(({ guardianIds, waiting }) => !waiting && guardianIds.includes(userAccountId));
  for (const child of acceptedChildren) {
    child.edited = Date.now();
    addGuardiansToAllTeams(world, child);
    runLater(DECISION_EMAIL_DELAY_MS, () => reportNewGuardian(session, child, userAccountId));
  }
}

/** The member and their guardians, because a child may have no phone. */
const familyIdsOf = ({ userAccountId, guardianIds }: Member) => [userAccountId, ...guardianIds];

/**
 * Emails the family that the member was accepted. Parents who are only guardians in the club get no email about their
 * own membership, unless the administrator has chosen to send one.
 */
function emailAcceptance(session: Session, member: Member, sendConfirmationEmail: boolean): void {
  const { world, club } = session;
  const hasWaitingChild = world
    .members(club)
    .some(({ guardianIds, waiting }) => waiting && guardianIds.includes(member.userAccountId));
  const needsOwnEmail = sendConfirmationEmail && !hasWaitingChild;
  if (isOnlyGuardian(member) && !needsOwnEmail) return;

  const isStillAccepted = () => !member.waiting;
  emailDecisionLater(session, member, 'accepted', isStillAccepted);
}

const isOnlyGuardian = ({ roles }: Member) =>
  roles.length > 0 && roles.every(({ name }) => name === 'Guardian');

/** Tells the family that the club declined the member, and withdraws what the member was asked to pay. */
function announceDecline(session: Session, member: Member): void {
  const { world, club } = session;
  const readDeclinedAt = () => new Contacts(world, club).contactOf(member).address.waitingData?.declined;
  const declinedAt = readDeclinedAt();
  // The club may accept the member now, and decline them again before this email is sent. Then only the email about the
  // second decision is sent.
  const isStillDeclined = () => !!declinedAt && readDeclinedAt() === declinedAt;
  if (!isOnlyGuardian(member)) {
    emailDecisionLater(session, member, 'declined', isStillDeclined);
  }
  // Withdraw the payment requests even if the member has been removed from the club in the meantime.
  runLater(DECISION_EMAIL_DELAY_MS, () => {
    if (isStillDeclined()) {
      withdrawPaymentRequests(member.userAccountId, session);
    }
  });
  pushMember(session, 'activateUser', member, familyIdsOf(member));
}

function emailDecisionLater(
  session: Session,
  { userAccountId }: Member,
  decision: keyof typeof decisionLetters,
  isStillValid: () => boolean,
): void {
  const { world, club } = session;
  runLater(DECISION_EMAIL_DELAY_MS, () => {
    if (!world.membership(club, userAccountId) || !isStillValid()) return;

    const member = safeName(world.personIn(club, userAccountId)?.firstName ?? '');
    const link = `${world.origin}/welcome?club=${club}`;
    const website = websiteName(world.clubs.get(club) ?? {});
    const details = { member, link, website };
    sendLetter(session, [userAccountId], decisionLetters[decision], details, { invites: true });
  });
}
