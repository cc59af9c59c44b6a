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
import { monthlyPaymentRules } from '../accounts/monthly-payment';
import { isForMember, ledgerOf, type StoredInvoice } from './ledger';
import { paymentReminderLetter, receiptLetter, registrationFormLetter } from './letters';
import { canRequestPayment, canSeePayments, formerChildrenOf } from './rights';
import { invoiceName, paymentsLink } from './telling';

type TemplateMailRequest = WithUntrustedIds<TemplateMail>;
type SendLetter = (reader: Recipient) => boolean;

/**
 * Creates the text of each email template. The emails come in the club’s name, so they only contain what the server can
 * check.
 */
const letterCreators: Record<
  string,
  (mail: TemplateMailRequest, member: number, session: Session) => SendLetter
> = {
  [Environment.receiptTemplate]: ({ dataMap }, member, session) => {
    const [invoice] = ledgerOf(session.world)(session.club).findInvoices(
      ({ reference, userAccountId }) => reference === dataMap['reference'] && userAccountId === member,
    );
    refuseUnless(invoice && canSeePayments(session, member), 'We can’t find this invoice');
    const { reference, currency, paidTimestamp, paymentType: way } = invoice;
    const wording = LocaleFormatter.of(session.clubRecord);
    const receipt = {
      payer: fullNameOf(member, session),
      reference,
      what: invoiceName(invoice),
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
    const name = fullNameOf(member, session);
    return (reader) =>
      reader.send(registrationFormLetter, { member: name, link: formOf(session, member, reader.id) });
  },

  [Environment.paymentOverdueTemplate]: (_, member, session) => {
    const { world, club, clubRecord } = session;
    refuseUnless(canSeePayments(session, member), 'Only people who collect money for the club can do this');
    const monthly = monthlyPaymentRules(world, club);
    const owed = ledgerOf(world)(club)
      // Leave out what is taken automatically, because nobody has to do anything about it.
      .findInvoices(
        (one) => isOwed(one) && !deferralStatus(one, clubRecord, false).isDeferred && !monthly?.willTake(one),
      )
      .sort((one, other) => one.paymentDueTimestamp - other.paymentDueTimestamp);
    const own = owed.filter((one) => one.userAccountId === member || isForMember(one, member));
    const left = formerChildrenOf([member], session);
    const isOfChild = ({ userAccountId: id }: StoredInvoice) =>
      left.includes(id) || !!world.membership(club, id)?.guardianIds.includes(member);
    // If a member owes nothing themselves, remind them of what their children owe.
    const open = own.length ? own : owed.filter(isOfChild);
    const late = open.filter(({ paymentDueTimestamp }) => paymentDueTimestamp < Date.now());
    const asked = late.length ? late : open;
    const [first] = asked;
    refuseUnless(first, 'There is nothing to pay');
    const wording = LocaleFormatter.of(clubRecord);
    const due = {
      payer: fullNameOf(member, session),
      bills: asked.map((invoice) => ({
        what: [
          invoiceName(invoice),
          ...(own.length ? [] : [fullNameOf(invoice.userAccountId, session)]),
        ].join(', '),
        amount: wording.money(amountDue(invoice), invoice.currency),
        due: wording.day(invoice.paymentDueTimestamp),
      })),
      ...(asked.length > 1 && {
        total: wording.money(sumAmounts(asked.map(amountDue)), first.currency),
      }),
      canPayInApp: asked.some((invoice) => isPayableInApp(invoice, clubRecord)),
      link: paymentsLink(session),
    };
    return (reader) => reader.send(paymentReminderLetter, due);
  },
};

export const isTemplateMail = (mail: { templateId: string }): mail is TemplateMailRequest =>
  Object.hasOwn(letterCreators, mail.templateId);

/** Sends an email to a member, or to their guardians. */
export function sendTemplateMail(mail: TemplateMailRequest, session: Session): object {
  const { world, club, userId } = session;
  const template = letterCreators[mail.templateId];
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
  const mayWrite = canRequestPayment(session, member) || session.isAdminOrTeamManager || member === userId;
  refuseUnless(mayWrite, 'Only people who collect money for the club can do this');
  const write = template(mail, member, session);
  // People who have never opened the club can still be asked for their details.
  const invites = mail.templateId === Environment.registrationLinkTemplate;
  const readers = recipientsOf(session, [member], { invites }).filter(({ id }) => !address || isAsked(id));
  refuseUnless(readers.map(write).some(Boolean), 'No email linked to account');
  return {};
}

const fullNameOf = (userAccountId: number, { world, club }: Session): string =>
  fullName(world.personIn(club, userAccountId) ?? {});
