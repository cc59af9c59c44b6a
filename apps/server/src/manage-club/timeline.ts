import { relativeIds } from '@common/members';
import { HOUR_MS } from '@common/time';
import type { ServerOnly } from '@common/visibility';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { MailState, SentMail, TimelineItem } from '@common/wire/manage-club';
import { randomUUID } from 'node:crypto';
import { areaState } from '../area-state';
import { canManageMember } from '../contacts/record-access';
import { Contacts, labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import { daysFromToday, Dice } from '../demo/tools';
import type { Session } from '../handlers';
import { hasOpenedClub } from '../letters';
import { canReadLetter } from '../protection/written-about-members';
import { mayNeedGuardian } from '../sign-up/accounts';
import type { Member, World } from '../world';

interface DemoEmail {
  forwardedEmailId: number;
  club: string;
  /** A random text in the address of the email, so that nobody can guess this address. */
  key: string;
  subject: string;
  days: number;
  html: string;
}

const demoEmails = [
  ['Kit day on Saturday', -4, 'Come to the clubhouse between 10 and 12 and try on the new shirts.'],
  ['Your membership for this season', -46, 'Thank you for playing with us again. Your place is kept.'],
  ['Welcome to the club', -120, 'Good to have you here. Your manager will be in touch about training.'],
] as const;

/** Escapes text for a page. Otherwise, people could add HTML to a page of this server. */
export function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

/** Emails that the demo clubs have sent to all members. */
export const demoEmailsOf = areaState((world: World): DemoEmail[] =>
  world.demoClubs().flatMap(({ club, title }) =>
    demoEmails.map(([subject, days, text]) => ({
      forwardedEmailId: world.nextId('mail'),
      club,
      key: randomUUID(),
      subject,
      days,
      html: `<html xmlns="http://www.w3.org/1999/xhtml"><head><title>${subject}</title>
<style>body { margin: 24px; color: #161b18; font: 17px/1.5 system-ui }</style></head>
<body><h1>${subject}</h1><p>${text}</p><p>${escapeHtml(title)}</p></body></html>`,
    })),
  ),
);

export interface StoredLetter extends Omit<DemoEmail, 'days'> {
  from: number;
  to: readonly number[];
  /** The members who got the letter. All others have no address, or don’t want such emails. */
  reached: readonly number[];
  /** Why each of the other members got no email. The app has a text for each reason in its email reports. */
  notSent: ReadonlyMap<number, string>;
  /** Identifies the letter in the log of deliveries. */
  brivelUuid: string;
  sent: number;
}

/** The letters that people have written to members, with the latest first. */
export const lettersOf = areaState((): StoredLetter[] => []);

/** Stores a letter to members, so that it appears in their history and in the reports about emails. */
export function storeLetter(
  session: Session,
  {
    to,
    reached = to,
    subject,
    text,
  }: Pick<StoredLetter, 'to' | 'subject'> & Partial<StoredLetter> & { text: string },
): void {
  const { world, club, userId: from } = session;
  const missedIds = to.filter((userAccountId) => !reached.includes(userAccountId));
  const notSent = new Map(missedIds.map((id) => [id, noSendReason(session, id)]));
  lettersOf(world).unshift({
    forwardedEmailId: world.nextId('mail'),
    club,
    key: randomUUID(),
    subject,
    from,
    to,
    reached,
    notSent,
    brivelUuid: randomUUID(),
    sent: Date.now(),
    html: `<html xmlns="http://www.w3.org/1999/xhtml"><head><title>-</title>
<style>body { margin: 24px; color: #161b18; font: 17px/1.5 system-ui; white-space: pre-line }</style></head>
<body>${escapeHtml(text)}</body></html>`,
  });
}

/** Why a letter can’t reach a member. Letters to children also go to their parents. */
function noSendReason(session: Session, userAccountId: number): string {
  const { world, club } = session;
  const person = world.familyRecordOf(club, userAccountId);
  const { guardianIds = [] } = world.membership(club, userAccountId) ?? {};
  const isChild = person && mayNeedGuardian(person);
  const readerIds = isChild ? [userAccountId, ...guardianIds] : [userAccountId];
  const readersWithEmail = readerIds.filter((id) => world.personIn(club, id)?.email);
  if (!readersWithEmail.length) return 'no-address';

  const members = readersWithEmail.flatMap((id) => world.membership(club, id) ?? []);
  const hasOpened = members.some((member) => hasOpenedClub(world, member));
  if (!hasOpened) return 'never-opened';

  const isUnsubscribed = readerIds.some((id) => hasUnsubscribed(session, id));
  return isUnsubscribed ? 'suppress-unsubscribe' : 'generic';
}

function hasUnsubscribed({ world, club }: Session, userAccountId: number): boolean {
  const addressId = world.membership(club, userAccountId)?.addressId ?? 0;
  const address = directoryOf(world).addresses.get(addressId);
  const { stopBrivelMailTimestamp = -1, stopBrivelNewMessageTimestamp = -1 } = address ?? {};
  return stopBrivelMailTimestamp > 0 || stopBrivelNewMessageTimestamp > 0;
}

/** The history of a member, with the latest entry first. */
export function timelineOf(session: Session, member: Member): TimelineItem[] {
  const contact = new Contacts(session.world, session.club).contactOf(member);
  const items = [
    ...teamChanges(session, contact),
    ...relativesAdded(contact),
    ...demoEmailItems(session, contact),
    ...letterItems(session, contact),
  ];
  return items.sort((a, b) => b.timestamp - a.timestamp);
}

interface TeamChange {
  teamId: number;
  role: string;
  added: boolean;
  time: number;
}

/**
 * When a member joined and left teams. If a team has no entry for joining, they were on it from their first day in the
 * club.
 */
function teamChanges(
  { world, club }: Session,
  { address, addressLabels }: ServerOnly<Contact>,
): TimelineItem[] {
  const recordedChanges = directoryOf(world).teamHistory.get(address.addressId) ?? [];
  const firstDay = address.createdTimestamp;
  const changedTeamIds = new Set(recordedChanges.map(({ teamId }) => teamId));
  const firstChanges = [...changedTeamIds].flatMap(
    (id) => recordedChanges.find(({ teamId }) => teamId === id) ?? [],
  );
  const leftFirstTeams = firstChanges
    .filter(({ added }) => !added)
    .map((change) => ({ ...change, added: true, time: firstDay }));
  const unchangedTeams = addressLabels
    .filter(({ contactLabelId }) => !changedTeamIds.has(contactLabelId))
    .map(({ contactLabelId, clubRole }) => ({
      teamId: contactLabelId,
      role: clubRole.name,
      added: true,
      time: firstDay,
    }));

  const labels = labelsOf(world, club);
  return [...leftFirstTeams, ...unchangedTeams, ...recordedChanges].flatMap((change) => {
    const label = labels.find(({ contactLabelId }) => contactLabelId === change.teamId);
    return label ? toTimelineItem(change, label) : [];
  });
}

function toTimelineItem(
  { role, added, time }: TeamChange,
  { name, deletedDate, displayTeam }: Pick<ContactLabel, 'name' | 'deletedDate' | 'displayTeam'>,
): TimelineItem {
  return {
    eventType: added ? 'addedToLabel' : 'removedFromLabel',
    timestamp: time,
    data: { content: { name, deletedDate, displayTeam }, role },
  };
}

/**
 * The member’s guardians and dependants. The history shows them on the member’s first day, because the real day isn’t
 * stored.
 */
function relativesAdded(contact: ServerOnly<Contact>): TimelineItem[] {
  const { addressBookId, guardians, dependants } = contact;
  const toItems = (eventType: 'gotRelative' | 'becameRelative', relations: typeof guardians) =>
    relativeIds(relations, addressBookId).map((userAccountId) => {
      const relationshipType = relations[addressBookId]?.[userAccountId]?.relationshipType;
      return {
        eventType,
        timestamp: contact.address.createdTimestamp,
        data: { content: { userAccountId, relationshipType } },
      };
    });
  return [...toItems('gotRelative', guardians), ...toItems('becameRelative', dependants)];
}

function demoEmailItems(
  { world, club }: Session,
  { userAccountId, email, address }: ServerOnly<Contact>,
): SentMail[] {
  const administrator = world.members(club).find(({ isAdministrator }) => isAdministrator);
  const emailsSinceJoining = demoEmailsOf(world).filter(
    (demoEmail) => demoEmail.club === club && daysFromToday(demoEmail.days) > address.createdTimestamp,
  );
  return emailsSinceJoining.map(({ forwardedEmailId, key, subject, days }) => {
    const dice = new Dice(userAccountId * 10 + forwardedEmailId);
    const sentAt = daysFromToday(days, 9);
    const content: MailState = {
      sendingUserId: administrator?.userAccountId ?? 0,
      emailSend: email ? sentAt : -1,
      delivered: email && dice.chance(0.95) ? sentAt + 4000 : -1,
      latestOpen: email && dice.chance(0.6) ? sentAt + HOUR_MS * dice.between(1, 40) : -1,
      storedContentUrl: `/brivel/mail/${key}`,
    };
    if (!email) {
      content.noSendReason = 'no email address';
    }
    return {
      eventType: 'email',
      timestamp: sentAt,
      forwardedEmailId,
      subject,
      data: { content },
      toEmailShortened: shortenEmail(email),
    };
  });
}

function letterItems(session: Session, { userAccountId, email }: ServerOnly<Contact>): SentMail[] {
  const receivedLetters = lettersOf(session.world).filter((letter) => {
    const isReceived = letter.club === session.club && letter.reached.includes(userAccountId);
    return isReceived && canReadLetter(session, letter, canManageMember);
  });
  return receivedLetters.map(({ forwardedEmailId, key, subject, from, sent }) => {
    const content: MailState = {
      sendingUserId: from,
      emailSend: sent,
      delivered: sent,
      latestOpen: -1,
      storedContentUrl: `/brivel/mail/${key}`,
    };
    return {
      eventType: 'email',
      timestamp: sent,
      forwardedEmailId,
      subject,
      toEmailShortened: shortenEmail(email),
      data: { content },
    };
  });
}

/** Hides most of an email address, such as "an…@club.example". */
export const shortenEmail = (email: string) => email.replace(/^(..)[^@]*/, '$1…');
