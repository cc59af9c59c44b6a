import { deferralStatus } from '@common/auto-pay';
import { Environment } from '@common/environment';
import { amountDue, chargedAmount, isOwed, isPayableInApp } from '@common/invoices';
import { fullName } from '@common/members';
import { sumAmounts } from '@common/money';
import { parseRegistrationLink } from '@common/registration-link';
import type { TemplateMail } from '@common/wire/payments/invoices';
import { refuseUnless, type Session, type WithUntrustedIds } from '../../handlers';
import { LocaleFormatter, type Recipient, recipientsOf } from '../../letters';
import { formOf } from '../../members-center/invitation';
import { isMissingId, matchesId } from '../../record-access';
import { monthlyPayment } from '../accounts/monthly-payment';
import { isForMember, type KeptInvoice, ledgerOf } from './ledger';
import { dueLetter, formLetter, receiptLetter } from './letters';
import { childrenLeft, mayAsk, maySee } from './rights';
import { linkToPay, whatFor } from './telling';

type Mail = WithUntrustedIds<TemplateMail>;
type Write = (reader: Recipient) => boolean;

/**
 * Creates the text of each email template. The emails come in the club’s name, so they only contain what the server can
 * check.
 */
const templates: Record<string, (mail: Mail, member: number, session: Session) => Write> = {
  [Environment.receiptTemplate]: ({ dataMap }, member, session) => {
    const [invoice] = ledgerOf(session.world)(session.club).live(
      ({ reference, userAccountId }) => reference === dataMap['reference'] && userAccountId === member,
    );
    refuseUnless(invoice && maySee(session, member), 'We can’t find this invoice');
    const { reference, currency, paidTimestamp, paymentType: way } = invoice;
    const wording = LocaleFormatter.of(session.clubRecord);
    const receipt = {
      payer: nameOf(member, session),
      reference,
      what: whatFor(invoice),
      way,
      amount: wording.money(chargedAmount(invoice), currency),
      day: paidTimestamp > 0 ? wording.day(paidTimestamp) : '',
    };
    return (reader) => reader.send(receiptLetter, receipt);
  },

  [Environment.registrationLinkTemplate]: ({ dataMap }, member, session) => {
    const { world, club } = session;
    const given = parseRegistrationLink(String(dataMap['theLink']));
    const pass = given && world.passFor(given.userHash);
    const isTheirs = pass?.purpose === 'registration' && pass.userAccountId === member;
    refuseUnless(isTheirs && pass.club === club, 'This link leads elsewhere');
    const name = nameOf(member, session);
    return (reader) => reader.send(formLetter, { member: name, link: formOf(session, member, reader.id) });
  },

  [Environment.paymentOverdueTemplate]: (_, member, session) => {
    const { world, club, clubRecord } = session;
    refuseUnless(maySee(session, member), 'Only people who collect money for the club can do this');
    const monthly = monthlyPayment(world, club);
    const owed = ledgerOf(world)(club)
      // Leave out what is taken automatically, because nobody has to do anything about it.
      .live(
        (one) => isOwed(one) && !deferralStatus(one, clubRecord, false).isDeferred && !monthly?.takes(one),
      )
      .sort((one, other) => one.paymentDueTimestamp - other.paymentDueTimestamp);
    const own = owed.filter((one) => one.userAccountId === member || isForMember(one, member));
    const left = childrenLeft([member], session);
    const isOfChild = ({ userAccountId: id }: KeptInvoice) =>
      left.includes(id) || !!world.membership(club, id)?.guardianIds.includes(member);
    // If a member owes nothing themselves, remind them of what their children owe.
    const open = own.length ? own : owed.filter(isOfChild);
    const late = open.filter(({ paymentDueTimestamp }) => paymentDueTimestamp < Date.now());
    const asked = late.length ? late : open;
    const [first] = asked;
    refuseUnless(first, 'There is nothing to pay');
    const wording = LocaleFormatter.of(clubRecord);
    const due = {
      payer: nameOf(member, session),
      bills: asked.map((invoice) => ({
        what: [whatFor(invoice), ...(own.length ? [] : [nameOf(invoice.userAccountId, session)])].join(', '),
        amount: wording.money(amountDue(invoice), invoice.currency),
        due: wording.day(invoice.paymentDueTimestamp),
      })),
      ...(asked.length > 1 && {
        total: wording.money(sumAmounts(asked.map(amountDue)), first.currency),
      }),
      isPaidHere: asked.some((invoice) => isPayableInApp(invoice, clubRecord)),
      link: linkToPay(session),
    };
    return (reader) => reader.send(dueLetter, due);
  },
};

export const isTemplateMail = (mail: { templateId: string }): mail is Mail =>
  Object.hasOwn(templates, mail.templateId);

/** Sends an email to a member, or to their guardians. */
export function sendTemplate(mail: Mail, session: Session): object {
  const { world, club, userId } = session;
  const template = templates[mail.templateId];
  refuseUnless(template, 'We can’t find this mail');
  const address = mail.email.trim().toLowerCase();
  const isAsked = (id: number) => world.personIn(club, id)?.email.toLowerCase() === address;
  const { targetUserAccountId: named } = mail;
  const { userAccountId: member } =
    world
      .members(club)
      .find(({ userAccountId: id }) =>
        isMissingId(named) ? address && isAsked(id) : matchesId(named, id),
      ) ?? {};
  refuseUnless(member, 'This person isn’t in the club');
  const mayWrite = mayAsk(session, member) || session.isAdminOrTeamManager || member === userId;
  refuseUnless(mayWrite, 'Only people who collect money for the club can do this');
  const write = template(mail, member, session);
  // People who have never opened the club can still be asked for their details.
  const invites = mail.templateId === Environment.registrationLinkTemplate;
  const readers = recipientsOf(session, [member], { invites }).filter(({ id }) => !address || isAsked(id));
  refuseUnless(readers.map(write).some(Boolean), 'No email linked to account');
  return {};
}

const nameOf = (userAccountId: number, { world, club }: Session): string =>
  fullName(world.personIn(club, userAccountId) ?? {});
