import { fullName } from '@common/members';
import { DAY_MS, HOUR_MS } from '@common/time';
import type {
  EmailEventStat,
  ForwardedEmail,
  MailEventItem,
  ManageClubMethods,
} from '@common/wire/manage-club';
import { randomUUID } from 'node:crypto';
import { daysFromToday, Dice } from '../demo/tools';
import { type Handlers, refuseUnless, type Session } from '../handlers';
import { LocaleFormatter } from '../letters';
import { matchesId } from '../record-access';
import { areaState, type World } from '../world';
import { escapeHtml, lettersOf, type StoredLetter } from './timeline';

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
/** Reports about emails that are older than this come from the log of deliveries. */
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

const shortenEmail = (email: string) => email.replace(/^(..)[^@]*/, '$1…');

/** What has happened to an email for each member who has an address. */
function deliveriesOf(session: Session, mail: Bulletin | StoredLetter): Delivery[] {
  if ('to' in mail) return letterDeliveriesOf(session, mail);
  const { world, club } = session;
  return world.members(club).flatMap(({ userAccountId }) => {
    const { email = '' } = world.personIn(club, userAccountId) ?? {};
    const dice = new Dice(userAccountId * 1000 + mail.forwardedEmailId);
    const noSendReason = dice.chance(0.05) ? dice.pick(noSendReasons) : undefined;
    const isSent = !noSendReason;
    const permanentFail = isSent && dice.chance(0.03);
    const isOpened = isSent && !permanentFail && dice.chance(0.6);
    if (!email) return [];
    return {
      brivelMailEventId: mail.forwardedEmailId * 10_000 + userAccountId,
      userAccountId,
      obscuredUserName: shortenEmail(email),
      created: mail.sent,
      tags: [mail.brivelUuid],
      ...(isOpened && { latestOpen: mail.sent + HOUR_MS * dice.between(1, 40) }),
      ...(noSendReason && { noSendReason }),
      ...(permanentFail && { permanentFail, noSendReason: 'generic' }),
      complained: isOpened && dice.chance(0.01),
    };
  });
}

/** What has happened to a letter that somebody has written here. Letters to children also go to their parents. */
function letterDeliveriesOf({ world, club }: Session, mail: StoredLetter): Delivery[] {
  return mail.to.map((userAccountId) => {
    const { email = '' } = world.personIn(club, userAccountId) ?? {};
    const noSendReason = mail.notSent.get(userAccountId);
    return {
      brivelMailEventId: mail.forwardedEmailId * 10_000 + userAccountId,
      userAccountId,
      obscuredUserName: shortenEmail(email),
      created: mail.sent,
      tags: [mail.brivelUuid],
      ...(noSendReason && { noSendReason }),
      complained: false,
    };
  });
}

/** The first few recipients, by name. */
function recipientNames({ world, club, clubRecord }: Session, { to }: StoredLetter): string {
  const names = to.slice(0, MAX_RECIPIENT_NAMES).map((id) => {
    const { firstName = '', lastName = '' } = world.personIn(club, id) ?? {};
    return fullName({ firstName, lastName });
  });
  return to.length > MAX_RECIPIENT_NAMES
    ? `${names.join(', ')} …`
    : LocaleFormatter.of(clubRecord).list(names);
}

function createReport(session: Session, mail: Bulletin | StoredLetter): ForwardedEmail {
  const records = deliveriesOf(session, mail);
  const isCounted = mail.sent > Date.now() - COUNTED_PERIOD_MS;
  // The log of deliveries also contains members who were left out, so they count in reports about older emails.
  const sent = records.filter(
    ({ noSendReason, permanentFail }) => !isCounted || !noSendReason || permanentFail,
  );
  const fails = sent.filter(({ noSendReason }) => noSendReason).length;
  const administrator = session.world.members(session.club).find((member) => member.isAdministrator);
  const { forwardedEmailId, brivelUuid, subject, key } = mail;
  return {
    forwardedEmailId,
    brivelUuid,
    subject,
    sent: mail.sent,
    userAccountId: 'to' in mail ? mail.from : (administrator?.userAccountId ?? 0),
    toUserName: 'to' in mail ? recipientNames(session, mail) : 'All members',
    storedContentUrl: `/brivel/mail/${key}`,
    ...(isCounted && { targetSends: records.length }),
    recipientCount: sent.length,
    webhookDelivered: sent.length - fails,
    webhookOpens: sent.filter(({ latestOpen }) => latestOpen).length,
    webhookSpamComplaints: sent.filter(({ complained }) => complained).length,
    fails,
    failRate: sent.length ? Math.round((100 * fails) / sent.length) : 0,
  };
}

/**
 * The emails whose reports the person may see. Letters to a single person are left out, and those of other senders are
 * only for administrators.
 */
const visibleEmails = ({ world, club, isAdministrator, userId }: Session) => [
  ...lettersOf(world).filter(
    (mail) => mail.club === club && mail.to.length > 1 && (isAdministrator || mail.from === userId),
  ),
  ...bulletinsOf(world).filter((mail) => mail.club === club),
];

function refuseUnlessManager({ isAdminOrTeamManager }: Session): void {
  refuseUnless(isAdminOrTeamManager, 'Only managers can see whether the club’s emails arrived');
}

export const reportHandlers: Handlers<ManageClubMethods> = {
  getForwardedEmailsReports: ({ offset = 0 }, session) => {
    refuseUnlessManager(session);
    const page = visibleEmails(session).slice(offset, offset + PAGE_SIZE);
    return { emails: page.map((mail) => createReport(session, mail)) };
  },
  getForwardedEmails: ({ brivelUuids }, session) => {
    refuseUnlessManager(session);
    const asked = visibleEmails(session).filter(
      ({ brivelUuid }) => !brivelUuids || brivelUuids.includes(brivelUuid),
    );
    return { emails: asked.map((mail) => createReport(session, mail)) };
  },
  getEmailEventStats: ({ forwardedEmailId }, session) => {
    refuseUnlessManager(session);
    const mail = visibleEmails(session).find((known) => matchesId(forwardedEmailId, known.forwardedEmailId));
    refuseUnless(mail, 'We can’t find this email');
    return { emailEventStats: deliveriesOf(session, mail) };
  },
  getBrivelMailEvents: ({ forwardedEmailId, targetUserAccountId }, session) => {
    refuseUnlessManager(session);
    const records = visibleEmails(session)
      .filter((mail) => !forwardedEmailId || matchesId(forwardedEmailId, mail.forwardedEmailId))
      .flatMap((mail) => deliveriesOf(session, mail));
    const isAsked = ({ userAccountId }: EmailEventStat) =>
      !targetUserAccountId || matchesId(targetUserAccountId, userAccountId);
    return { brivelMailEvents: records.filter(isAsked) };
  },
  getMailStatusMap: (_, session) => {
    refuseUnlessManager(session);
    const [latest] = visibleEmails(session);
    const records = latest ? deliveriesOf(session, latest) : [];
    return Object.fromEntries(
      records.map(({ userAccountId, noSendReason }) => [userAccountId, noSendReason ?? 'delivered']),
    );
  },
  statsScanner: ({ brivelUuids }, session) => {
    refuseUnlessManager(session);
    const asked = visibleEmails(session).filter(({ brivelUuid }) => brivelUuids.includes(brivelUuid));
    return { stats: { events: asked.map((mail) => ({ items: deliveryLogOf(session, mail) })) } };
  },
};

/** The log of an email, with one line for each event. */
function deliveryLogOf(session: Session, mail: Bulletin | StoredLetter): MailEventItem[] {
  return deliveriesOf(session, mail).flatMap((record) => {
    const { userAccountId, obscuredUserName, tags, noSendReason, permanentFail, latestOpen } = record;
    const line = (event: string, more: Partial<MailEventItem> = {}): MailEventItem => ({
      id: `${record.brivelMailEventId}-${event}`,
      event,
      timestamp: record.created,
      userAccountId,
      obscuredUserName,
      tags,
      ...more,
    });
    if (noSendReason || permanentFail) return line('failed', { failed: true, reason: noSendReason });
    return [
      line('delivered'),
      ...(latestOpen ? [line('opened', { opened: true, timestamp: latestOpen })] : []),
      ...(record.complained ? [line('complained')] : []),
    ];
  });
}
