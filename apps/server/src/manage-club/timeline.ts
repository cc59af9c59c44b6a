import { relativeIds } from '@common/members';
import { HOUR_MS } from '@common/time';
import type { ServerOnly } from '@common/visibility';
import type { Contact } from '@common/wire/contacts';
import type { MailState, SentMail, TimelineItem } from '@common/wire/manage-club';
import { randomUUID } from 'node:crypto';
import { Contacts, labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import { daysFromToday, Dice } from '../demo/tools';
import type { Session } from '../handlers';
import { hasOpenedClub } from '../letters';
import { mayNeedGuardian } from '../sign-up/accounts';
import { areaState, type Member, type World } from '../world';

interface DemoEmail {
  forwardedEmailId: number;
  club: string;
  /** A random name for the text, so that nobody can guess its address. */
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
  const signs: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };
  return text.replace(/[&<>]/g, (sign) => signs[sign] ?? '');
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
  /** The members whom the letter has reached. Others have no address or don’t want such emails. */
  reached: readonly number[];
  /** Why each of the others got no email. The app has a text for each reason in its email reports. */
  notSent: ReadonlyMap<number, string>;
  /** Identifies the letter in the log of deliveries. */
  brivelUuid: string;
  sent: number;
}

/** The letters that people have written to members, with the latest first. */
export const lettersOf = areaState((): StoredLetter[] => []);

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
  const missed = to.filter((userAccountId) => !reached.includes(userAccountId));
  lettersOf(world).unshift({
    forwardedEmailId: world.nextId('mail'),
    club,
    key: randomUUID(),
    subject,
    from,
    to,
    reached,
    notSent: new Map(missed.map((userAccountId) => [userAccountId, noSendReason(session, userAccountId)])),
    brivelUuid: randomUUID(),
    sent: Date.now(),
    html: `<html xmlns="http://www.w3.org/1999/xhtml"><head><title>-</title>
<style>body { margin: 24px; color: #161b18; font: 17px/1.5 system-ui; white-space: pre-line }</style></head>
<body>${escapeHtml(text)}</body></html>`,
  });
}

/** Why a letter can’t reach a member. Letters to children also go to their parents. */
function noSendReason({ world, club }: Session, userAccountId: number): string {
  const person = world.familyRecordOf(club, userAccountId);
  const { guardianIds = [] } = world.membership(club, userAccountId) ?? {};
  const readerIds = [userAccountId, ...(person && mayNeedGuardian(person) ? guardianIds : [])];
  const readers = readerIds.filter((id) => world.personIn(club, id)?.email);
  if (!readers.length) return 'no-address';

  const members = readers.flatMap((id) => world.membership(club, id) ?? []);
  if (!members.some((member) => hasOpenedClub(world, member))) return 'never-opened';

  const { addresses } = directoryOf(world);
  const hasUnsubscribed = readerIds.some((id) => {
    const stops = addresses.get(world.membership(club, id)?.addressId ?? 0);
    return [stops?.stopBrivelMailTimestamp, stops?.stopBrivelNewMessageTimestamp].some(
      (stoppedAt = -1) => stoppedAt > 0,
    );
  });
  return hasUnsubscribed ? 'suppress-unsubscribe' : 'generic';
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

/**
 * When a member joined and left teams. If a team has no entry for joining, they were on it from their first day in the
 * club.
 */
function teamChanges(
  { world, club }: Session,
  { address, addressLabels }: ServerOnly<Contact>,
): TimelineItem[] {
  const labels = new Map(labelsOf(world, club).map((label) => [label.contactLabelId, label]));
  const noted = directoryOf(world).teamHistory.get(address.addressId) ?? [];
  const joined = address.createdTimestamp;
  const first = new Map<number, { teamId: number; role: string; added: boolean; time: number }>();
  for (const move of noted) {
    if (!first.has(move.teamId)) {
      first.set(move.teamId, { ...move, added: !move.added, time: joined });
    }
  }
  const before = [...first.values()].filter(({ added }) => added);
  const since = addressLabels
    .filter(({ contactLabelId }) => !first.has(contactLabelId))
    .map(({ contactLabelId, clubRole }) => ({
      teamId: contactLabelId,
      role: clubRole.name,
      added: true,
      time: joined,
    }));
  return [...before, ...since, ...noted].flatMap(({ teamId, role, added, time }) => {
    const label = labels.get(teamId);
    if (!label) return [];
    const { name, deletedDate, displayTeam } = label;
    return {
      eventType: added ? ('addedToLabel' as const) : ('removedFromLabel' as const),
      timestamp: time,
      data: { content: { name, deletedDate, displayTeam }, role },
    };
  });
}

function relativesAdded({
  address,
  addressBookId,
  guardians,
  dependants,
}: ServerOnly<Contact>): TimelineItem[] {
  const links = [
    { eventType: 'gotRelative' as const, relations: guardians },
    { eventType: 'becameRelative' as const, relations: dependants },
  ];
  return links.flatMap(({ eventType, relations }) =>
    relativeIds(relations, addressBookId).map((userAccountId) => ({
      eventType,
      timestamp: address.createdTimestamp,
      data: {
        content: {
          userAccountId,
          relationshipType: relations[addressBookId]?.[userAccountId]?.relationshipType,
        },
      },
    })),
  );
}

function demoEmailItems(
  { world, club }: Session,
  { userAccountId, email, address }: ServerOnly<Contact>,
): SentMail[] {
  const sender = world.members(club).find(({ isAdministrator }) => isAdministrator)?.userAccountId ?? 0;
  return demoEmailsOf(world)
    .filter((mail) => mail.club === club && daysFromToday(mail.days) > address.createdTimestamp)
    .map(({ forwardedEmailId, key, subject, days }) => {
      const dice = new Dice(userAccountId * 10 + forwardedEmailId);
      const sent = email ? daysFromToday(days, 9) : -1;
      const content: MailState = {
        sendingUserId: sender,
        emailSend: sent,
        delivered: email && dice.chance(0.95) ? sent + 4000 : -1,
        latestOpen: email && dice.chance(0.6) ? sent + HOUR_MS * dice.between(1, 40) : -1,
        ...(!email && { noSendReason: 'no email address' }),
        storedContentUrl: `/brivel/mail/${key}`,
      };
      return {
        eventType: 'email',
        timestamp: daysFromToday(days, 9),
        forwardedEmailId,
        subject,
        data: { content },
        toEmailShortened: shortenEmail(email),
      };
    });
}

function letterItems({ world, club }: Session, { userAccountId, email }: ServerOnly<Contact>): SentMail[] {
  return lettersOf(world)
    .filter((letter) => letter.club === club && letter.reached.includes(userAccountId))
    .map(({ forwardedEmailId, key, subject, from: sendingUserId, sent }) => ({
      eventType: 'email',
      timestamp: sent,
      forwardedEmailId,
      subject,
      toEmailShortened: shortenEmail(email),
      data: {
        content: {
          sendingUserId,
          emailSend: sent,
          delivered: sent,
          latestOpen: -1,
          storedContentUrl: `/brivel/mail/${key}`,
        },
      },
    }));
}

const shortenEmail = (email: string) => email.replace(/^(..)[^@]*/, '$1…');
