import { fullName } from '@common/members';
import { DAY_MS, HOUR_MS } from '@common/time';
import type {
  EmailEventStat,
  ForwardedEmail,
  MailEventItem,
  ManageClubMethods,
} from '@common/wire/manage-club';
import { randomUUID } from 'node:crypto';
import { areaState } from '../area-state';
import { daysFromToday, Dice } from '../demo/tools';
import { type Handlers, refuseUnless, type Session } from '../handlers';
import { LocaleFormatter } from '../letters';
import { matchesId } from '../record-access';
import type { World } from '../world';
import { escapeHtml, lettersOf, shortenEmail, type StoredLetter } from './timeline';

interface Bulletin {
  forwardedEmailId: number;
  brivelUuid: string;
  club: string;
  key: string;
  subject: string;
  sent: number;
  html: string;
}

const PAGE_SIZE = 50;
const MAX_RECIPIENT_NAMES = 3;

/** After this time, the report about an email is made from the log of deliveries. */
const COUNTED_PERIOD_MS = 14 * DAY_MS;
const subjects = ['This week’s matches', 'Training in the holidays', 'Volunteers for Saturday', 'Club news'];

/** Weekly emails that the demo clubs have sent to all members. */
export const bulletinsOf = areaState((world: World): Bulletin[] =>
  world.demoClubs().flatMap(({ club, title }) =>
    Array.from({ length: world.members(club).length > 1 ? 60 : 0 }, (_, week) => {
      const subject = subjects[week % subjects.length] ?? '';
      return {
        forwardedEmailId: world.nextId('mail'),
        brivelUuid: randomUUID(),
        key: randomUUID(),
        club,
        subject,
        sent: daysFromToday(-1 - week * 7, 18),
        html: `<html xmlns="http://www.w3.org/1999/xhtml"><head><title>${subject}</title>
<style>body { margin: 24px; color: #161b18; font: 17px/1.5 system-ui }</style></head>
<body><h1>${subject}</h1><p>All times and places are in the app’s calendar.</p><p>${escapeHtml(title)}</p></body></html>`,
      };
    }),
  ),
);

const noSendReasons = ['suppress-bounce', 'suppress-complaint', 'suppress-unsubscribe', 'generic'];

type Delivery = EmailEventStat & { complained: boolean };

/** What has happened to an email for each member who has an address. */
function deliveriesOf(session: Session, email: Bulletin | StoredLetter): Delivery[] {
  if ('to' in email) return letterDeliveriesOf(session, email);

  const { world, club } = session;
  return world.members(club).flatMap(({ userAccountId }) => {
    const { email: address } = world.personIn(club, userAccountId) ?? {};
    return address ? createDelivery(email, userAccountId, address) : [];
  });
}

/** Invents what has happened to a demo email. The same email always gets the same result. */
function createDelivery(email: Bulletin, userAccountId: number, address: string): Delivery {
  const dice = new Dice(userAccountId * 1000 + email.forwardedEmailId);
  const noSendReason = dice.chance(0.05) ? dice.pick(noSendReasons) : undefined;
  const isSent = !noSendReason;
  const hasFailed = isSent && dice.chance(0.03);
  const isOpened = isSent && !hasFailed && dice.chance(0.6);
  const delivery: Delivery = {
    brivelMailEventId: email.forwardedEmailId * 10_000 + userAccountId,
    userAccountId,
    obscuredUserName: shortenEmail(address),
    created: email.sent,
    tags: [email.brivelUuid],
    complained: false,
  };
  if (isOpened) {
    delivery.latestOpen = email.sent + HOUR_MS * dice.between(1, 40);
    delivery.complained = dice.chance(0.01);
  }
  if (noSendReason) {
    delivery.noSendReason = noSendReason;
  }
  if (hasFailed) {
    delivery.permanentFail = true;
    delivery.noSendReason = 'generic';
  }
  return delivery;
}

/** What has happened to a letter that somebody wrote in the app. Parents also get the letters to their children. */
function letterDeliveriesOf({ world, club }: Session, letter: StoredLetter): Delivery[] {
  return letter.to.map((userAccountId) => {
    const { email = '' } = world.personIn(club, userAccountId) ?? {};
    const delivery: Delivery = {
      brivelMailEventId: letter.forwardedEmailId * 10_000 + userAccountId,
      userAccountId,
      obscuredUserName: shortenEmail(email),
      created: letter.sent,
      tags: [letter.brivelUuid],
      complained: false,
    };
    const noSendReason = letter.notSent.get(userAccountId);
    if (noSendReason) {
      delivery.noSendReason = noSendReason;
    }
    return delivery;
  });
}

/** The first few recipients, by name. */
function recipientNames({ world, club, clubRecord }: Session, { to }: StoredLetter): string {
  const names = to.slice(0, MAX_RECIPIENT_NAMES).map((userAccountId) => {
    const { firstName = '', lastName = '' } = world.personIn(club, userAccountId) ?? {};
    return fullName({ firstName, lastName });
  });
  const hasMoreRecipients = to.length > MAX_RECIPIENT_NAMES;
  return hasMoreRecipients ? `${names.join(', ')} …` : LocaleFormatter.of(clubRecord).list(names);
}

function createReport(session: Session, email: Bulletin | StoredLetter): ForwardedEmail {
  const deliveries = deliveriesOf(session, email);
  const isCounted = email.sent > Date.now() - COUNTED_PERIOD_MS;
  // After two weeks, the report is made from the log of deliveries. This log also contains members who got no email, so
  // the report counts them, too.
  const sentDeliveries = deliveries.filter(
    ({ noSendReason, permanentFail }) => !isCounted || !noSendReason || permanentFail,
  );
  const recipientCount = sentDeliveries.length;
  const fails = sentDeliveries.filter(({ noSendReason }) => noSendReason).length;
  const { forwardedEmailId, brivelUuid, subject, sent, key } = email;
  const report: ForwardedEmail = {
    forwardedEmailId,
    brivelUuid,
    subject,
    sent,
    ...senderAndRecipients(session, email),
    storedContentUrl: `/brivel/mail/${key}`,
    recipientCount,
    webhookDelivered: recipientCount - fails,
    webhookOpens: sentDeliveries.filter(({ latestOpen }) => latestOpen).length,
    webhookSpamComplaints: sentDeliveries.filter(({ complained }) => complained).length,
    fails,
    failRate: recipientCount ? Math.round((100 * fails) / recipientCount) : 0,
  };
  if (isCounted) {
    report.targetSends = deliveries.length;
  }
  return report;
}

function senderAndRecipients(
  session: Session,
  email: Bulletin | StoredLetter,
): Pick<ForwardedEmail, 'userAccountId' | 'toUserName'> {
  if ('to' in email) return { userAccountId: email.from, toUserName: recipientNames(session, email) };
  const administrator = session.world.members(session.club).find((member) => member.isAdministrator);
  return { userAccountId: administrator?.userAccountId ?? 0, toUserName: 'All members' };
}

/**
 * The emails whose reports the person may see. Letters to a single person are left out, and those of other senders are
 * only for administrators.
 */
function visibleEmails({ world, club, isAdministrator, userId }: Session): (Bulletin | StoredLetter)[] {
  const letters = lettersOf(world).filter((letter) => {
    const canSeeReport = isAdministrator || letter.from === userId;
    return letter.club === club && letter.to.length > 1 && canSeeReport;
  });
  const bulletins = bulletinsOf(world).filter((bulletin) => bulletin.club === club);
  return [...letters, ...bulletins];
}

function refuseUnlessManager({ isAdminOrTeamManager }: Session): void {
  refuseUnless(isAdminOrTeamManager, 'Only managers can see whether the club’s emails arrived');
}

export const reportHandlers: Handlers<ManageClubMethods> = {
  getForwardedEmailsReports: ({ offset = 0 }, session) => {
    refuseUnlessManager(session);
    const emails = visibleEmails(session).slice(offset, offset + PAGE_SIZE);
    return { emails: emails.map((email) => createReport(session, email)) };
  },
  getForwardedEmails: ({ brivelUuids }, session) => {
    refuseUnlessManager(session);
    const emails = visibleEmails(session).filter(
      ({ brivelUuid }) => !brivelUuids || brivelUuids.includes(brivelUuid),
    );
    return { emails: emails.map((email) => createReport(session, email)) };
  },
  getEmailEventStats: ({ forwardedEmailId }, session) => {
    refuseUnlessManager(session);
    const isRequested = (email: Bulletin | StoredLetter) =>
      matchesId(forwardedEmailId, email.forwardedEmailId);
    const email = visibleEmails(session).find(isRequested);
    refuseUnless(email, 'We can’t find this email');
    return { emailEventStats: deliveriesOf(session, email) };
  },
  getBrivelMailEvents: ({ forwardedEmailId, targetUserAccountId }, session) => {
    refuseUnlessManager(session);
    const emails = visibleEmails(session).filter(
      (email) => !forwardedEmailId || matchesId(forwardedEmailId, email.forwardedEmailId),
    );
    const deliveries = emails.flatMap((email) => deliveriesOf(session, email));
    const isToTarget = ({ userAccountId }: EmailEventStat) =>
      !targetUserAccountId || matchesId(targetUserAccountId, userAccountId);
    return { brivelMailEvents: deliveries.filter(isToTarget) };
  },
  getMailStatusMap: (_, session) => {
    refuseUnlessManager(session);
    const latestEmail = visibleEmails(session)[0];
    const deliveries = latestEmail ? deliveriesOf(session, latestEmail) : [];
    return Object.fromEntries(
      deliveries.map(({ userAccountId, noSendReason }) => [userAccountId, noSendReason ?? 'delivered']),
    );
  },
  statsScanner: ({ brivelUuids }, session) => {
    refuseUnlessManager(session);
    const emails = visibleEmails(session).filter(({ brivelUuid }) => brivelUuids.includes(brivelUuid));
    return { stats: { events: emails.map((email) => ({ items: deliveryLogOf(session, email) })) } };
  },
};

/** The log of an email, with one line for each event. */
function deliveryLogOf(session: Session, email: Bulletin | StoredLetter): MailEventItem[] {
  return deliveriesOf(session, email).flatMap(logLinesOf);
}

function logLinesOf(delivery: Delivery): MailEventItem[] {
  const { userAccountId, obscuredUserName, tags, noSendReason, permanentFail, latestOpen } = delivery;
  const createLine = (event: string, details: Partial<MailEventItem> = {}): MailEventItem => ({
    id: `${delivery.brivelMailEventId}-${event}`,
    event,
    timestamp: delivery.created,
    userAccountId,
    obscuredUserName,
    tags,
    ...details,
  });
  if (noSendReason || permanentFail) return [createLine('failed', { failed: true, reason: noSendReason })];

  const lines = [createLine('delivered')];
  if (latestOpen) {
    lines.push(createLine('opened', { opened: true, timestamp: latestOpen }));
  }
  if (delivery.complained) {
    lines.push(createLine('complained'));
  }
  return lines;
}
