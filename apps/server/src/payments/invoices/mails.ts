/*
 * Sends one of a fixed set of club emails, chosen by template name, to a member or their
 * guardians. Control starts in `sendTemplateMail`, which finds the member, checks that the
 * signed-in person may write to them, and picks a function from `letterCreators`. That function
 * makes its own, often stricter checks and gathers the content, then returns a second function
 * that sends the letter to one recipient. Because of this split, a refusal comes before the first
 * letter goes out. Nothing is stored here: invoices come from the ledger, and people from the
 * world.
 */
import { deferralStatus } from '@common/auto-pay';
import { Environment } from '@common/environment';
import { amountDue, chargedAmount, isOwed, isPayableInApp } from '@common/invoices';
import { fullName } from '@common/members';
import { sumAmounts } from '@common/money';
import { parseRegistrationLink } from '@common/registration-link';
import type { TemplateMail } from '@common/wire/payments/invoices';
import { refuseUnless, type Session, type WithUntrustedIds } from '../../handlers';
import { LocaleFormatter, type Recipient, recipientsOf } from '../../letters';
import { createFormLink } from '../../members-center/invitation';
import { isMissingId, matchesId } from '../../record-access';
import { monthlyPaymentRules } from '../accounts/monthly-payment';
import { isForMember, ledgerOf, type StoredInvoice } from './ledger';
import { paymentReminderLetter, receiptLetter, registrationFormLetter } from './letters';
import { canRequestPayment, canSeePayments, findChildrenWhoLeft } from './rights';
import { invoiceName, paymentsLink, requesterName } from './telling';

type TemplateMailRequest = WithUntrustedIds<TemplateMail>;
/** Sends a letter to one person. Returns false if this wasn’t possible. */
type SendLetter = (recipient: Recipient) => boolean;
type LetterCreator = (mail: TemplateMailRequest, memberId: number, session: Session) => SendLetter;

/**
 * The function that writes each kind of email. The app only names the template, so that nobody can send a text of their
 * own in the club’s name.
 */
const letterCreators: Record<string, LetterCreator> = {
  [Environment.receiptTemplate]: createReceipt,
  [Environment.registrationLinkTemplate]: createRegistrationInvitation,
  [Environment.paymentOverdueTemplate]: createPaymentReminder,
};

/**
 * Searches by reference and payer together, so the reference of somebody else’s invoice finds
 * nothing for this member.
 */
function createReceipt({ dataMap }: TemplateMailRequest, memberId: number, session: Session): SendLetter {
  const [invoice] = ledgerOf(session.world)(session.club).findInvoices(
    ({ reference, userAccountId }) => reference === dataMap['reference'] && userAccountId === memberId,
  );
  // A missing invoice and a missing right give the same message, so the answer doesn’t reveal
  // whether the reference exists.
  refuseUnless(invoice && canSeePayments(session, memberId), 'We can’t find this invoice');
  const { reference, currency, paidTimestamp, paymentType } = invoice;
  const formatter = LocaleFormatter.of(session.clubRecord);
  // Formatted once and shared by all recipients. An unpaid invoice has the timestamp -1, which
  // would print as a day in 1969 or 1970, so its date stays empty.
  const receipt = {
    payer: fullNameOf(memberId, session),
    reference,
    title: invoiceName(invoice),
    paymentType,
    amount: formatter.money(chargedAmount(invoice), currency),
    paidOn: paidTimestamp > 0 ? formatter.day(paidTimestamp) : '',
  };
  return (recipient) => recipient.send(receiptLetter, receipt);
}

function createRegistrationInvitation(
  { dataMap }: TemplateMailRequest,
  memberId: number,
  session: Session,
): SendLetter {
  const { world, club } = session;
  // The requested link is never sent on. It just has to lead to a registration pass for this same
  // member and club. If it can’t be parsed, `pass` is empty and the request is refused.
  const link = parseRegistrationLink(String(dataMap['theLink']));
  const pass = link && world.passFor(link.userHash);
  const opensMembersForm =
    pass?.purpose === 'registration' && pass.userAccountId === memberId && pass.club === club;
  refuseUnless(opensMembersForm, 'This link isn’t for this page');
  const member = fullNameOf(memberId, session);
  // Each recipient gets their own link, with which they can fill in the form without a password.
  return (recipient) =>
    recipient.send(registrationFormLetter, { member, link: createFormLink(session, memberId, recipient.id) });
}

/**
 * Writes one reminder for everything that `findInvoicesToRemindOf` returns. The right is checked
 * first, so that “There is nothing to pay” tells nothing to people who may not see the payments.
 */
function createPaymentReminder(_: TemplateMailRequest, memberId: number, session: Session): SendLetter {
  const { clubRecord } = session;
  const canRemind = canSeePayments(session, memberId);
  refuseUnless(canRemind, 'Only people who collect money for the club can do this');
  const { invoices, isForChildren } = findInvoicesToRemindOf(memberId, session);
  const [firstInvoice] = invoices;
  refuseUnless(firstInvoice, 'There is nothing to pay');

  const formatter = LocaleFormatter.of(clubRecord);
  // A parent’s reminder can cover several children, so each title then also names the child. For
  // the member’s own invoices, the name would add nothing.
  const titleOf = (invoice: StoredInvoice) => {
    const title = invoiceName(invoice);
    return isForChildren ? `${title}, ${fullNameOf(invoice.userAccountId, session)}` : title;
  };
  // Appears in the letter from two invoices on. With amounts due of 20 and 15 the letter adds a
  // total of 35, but with a single invoice the total would just repeat its amount.
  const total = formatter.money(sumAmounts(invoices.map(amountDue)), firstInvoice.currency);
  const reminder = {
    payer: fullNameOf(memberId, session),
    invoices: invoices.map((invoice) => ({
      title: titleOf(invoice),
      amount: formatter.money(amountDue(invoice), invoice.currency),
      dueDate: formatter.day(invoice.paymentDueTimestamp),
    })),
    total: invoices.length > 1 ? total : undefined,
    canPayInApp: invoices.some((invoice) => isPayableInApp(invoice, clubRecord)),
    link: paymentsLink(session),
    requestedBy: requesterName(session),
  };
  return (recipient) => recipient.send(paymentReminderLetter, reminder);
}

/**
 * Finds the unpaid invoices for a reminder: the member’s own, or their children’s if the member has none. If some
 * invoices are late, returns only the late ones.
 */
function findInvoicesToRemindOf(
  memberId: number,
  session: Session,
): { invoices: StoredInvoice[]; isForChildren: boolean } {
  const { world, club, clubRecord } = session;
  const monthlyRules = monthlyPaymentRules(world, club);
  // Money that will be collected without the member doing anything needs no reminder. Without
  // monthly rules for the club, the deferral status alone decides.
  const isTakenAutomatically = (invoice: StoredInvoice) => {
    const isTakenMonthly = !!monthlyRules?.willTake(invoice);
    return isTakenMonthly || deferralStatus(invoice, clubRecord, isTakenMonthly).isDeferred;
  };
  // The earliest due date comes first, and the filters below keep that order. `filter` makes a new
  // array, so sorting it can’t reorder a list that belongs to the ledger.
  const owedInvoices = ledgerOf(world)(club)
    .findInvoices(isOwed)
    .filter((invoice) => !isTakenAutomatically(invoice))
    .sort((a, b) => a.paymentDueTimestamp - b.paymentDueTimestamp);
  const ownInvoices = owedInvoices.filter(
    (invoice) => invoice.userAccountId === memberId || isForMember(invoice, memberId),
  );

  // A child without a membership has no guardian ids to compare, so children who have left the
  // club are looked up separately.
  const formerChildren = findChildrenWhoLeft([memberId], session);
  const isOfChild = ({ userAccountId }: StoredInvoice) => {
    const guardianIds = world.membership(club, userAccountId)?.guardianIds ?? [];
    return formerChildren.includes(userAccountId) || guardianIds.includes(memberId);
  };
  // Also true if nobody owes anything. The list is then empty, and the caller refuses.
  const isForChildren = !ownInvoices.length;
  const invoices = isForChildren ? owedInvoices.filter(isOfChild) : ownInvoices;
  // With due dates of 1 March, 1 April and 1 May, a reminder on 10 April lists the first two. On
  // 20 February none is late, so it lists all three.
  const lateInvoices = invoices.filter(({ paymentDueTimestamp }) => paymentDueTimestamp < Date.now());
  return { invoices: lateInvoices.length ? lateInvoices : invoices, isForChildren };
}

/**
 * Accepts own keys only. A plain lookup would also find names that every object inherits, such as
 * `toString`.
 */
export const isTemplateMail = (mail: { templateId: string }): mail is TemplateMailRequest =>
  Object.hasOwn(letterCreators, mail.templateId);

/** Sends an email to a member, or to their guardians. */
export function sendTemplateMail(mail: TemplateMailRequest, session: Session): object {
  const { world, club, userId } = session;
  const createLetter = letterCreators[mail.templateId];
  refuseUnless(createLetter, 'We can’t find this email');
  // Both sides are compared in lower case, and spaces around the requested address are ignored.
  const requestedEmail = mail.email.trim().toLowerCase();
  const hasRequestedEmail = (id: number) => world.personIn(club, id)?.email.toLowerCase() === requestedEmail;
  // The id wins if there is one, and the address is used only without it. An empty address must
  // not match, or it would find the first member who has no email.
  const isRequestedMember = (id: number) =>
    isMissingId(mail.targetUserAccountId)
      ? !!requestedEmail && hasRequestedEmail(id)
      : matchesId(mail.targetUserAccountId, id);
  const member = world.members(club).find(({ userAccountId }) => isRequestedMember(userAccountId));
  refuseUnless(member, 'This person isn’t in the club');

  const memberId = member.userAccountId;
  // Members may write to themselves, for example to get their own receipt. This is the broad
  // check, and the letter’s function can still refuse.
  const canWrite =
    canRequestPayment(session, memberId) || session.isAdminOrTeamManager || memberId === userId;
  refuseUnless(canWrite, 'Only people who collect money for the club can do this');
  const sendLetter = createLetter(mail, memberId, session);
  const isRegistrationLink = mail.templateId === Environment.registrationLinkTemplate;
  // People who have never opened the club get no reminders, but can be asked to register.
  const readers = recipientsOf(session, [memberId], { invites: isRegistrationLink });
  // A registration link only goes to the requested address, because the app requests an email for each guardian
  // separately. A payment reminder goes to all guardians, because any of them may pay.
  const isForOneReader = isRegistrationLink && !!requestedEmail;
  // The address is compared again here, so a guardian’s link doesn’t reach the other guardians.
  const recipients = isForOneReader ? readers.filter(({ id }) => hasRequestedEmail(id)) : readers;
  const results = recipients.map(sendLetter);
  // One sent letter is enough for success. An empty list of recipients is refused too, because
  // `some` is false for it.
  refuseUnless(results.some(Boolean), 'No email linked to account');
  return {};
}

/**
 * Defined after the functions that use it, which works because they don’t run until the module has
 * loaded.
 */
const fullNameOf = (userAccountId: number, { world, club }: Session): string =>
  fullName(world.personIn(club, userAccountId) ?? {});
