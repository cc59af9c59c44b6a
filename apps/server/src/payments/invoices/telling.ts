import { amountDue, chargedAmount, invoiceTitle, isPayable, isPayableInApp } from '@common/invoices';
import { fullName, guardianIdsOf } from '@common/members';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Notification } from '@common/wire/newsfeed';
import { directoryOf, formerGuardianIdsOf } from '../../contacts/state';
import { eventNames } from '../../events/letters';
import { eventsOf } from '../../events/state';
import type { Session } from '../../handlers';
import { LocaleFormatter, type Recipient, recipientsOf, safeName, type Sender } from '../../letters';
import { notificationsOf } from '../../newsfeed/notifications';
import type { Member } from '../../world';
import { type Ledger, loadedLedgers, productTypeOf, type StoredInvoice } from './ledger';
import {
  donationRequestLetter,
  paymentRequestLetter,
  removedPaymentLetter,
  undonePaymentLetter,
} from './letters';

/**
 * Asks somebody to pay, by email and with a notification. For a child, it asks the parents. If the request replaces an
 * earlier one, `replacedTitle` says which.
 */
export function sendPaymentRequest(
  instalments: readonly StoredInvoice[],
  session: Session,
  replacedTitle = '',
): void {
  const { world, club, clubRecord, userId } = session;
  const [firstInstalment] = instalments;
  const payer = firstInstalment && world.personIn(club, firstInstalment.userAccountId);
  if (!firstInstalment || !payer || firstInstalment.paidTimestamp > -1) return;

  const formatter = LocaleFormatter.of(clubRecord);
  const title = invoiceName(firstInstalment);
  const { currency, isSuggestedDonation } = firstInstalment;
  const letter = isSuggestedDonation ? donationRequestLetter : paymentRequestLetter;
  const request = {
    title,
    replacedTitle: replacedTitle === title ? '' : replacedTitle,
    payer: fullName(payer),
    details: paymentRequestDetails(firstInstalment, session, formatter),
    total: formatter.money(sumAmounts(instalments.map(amountDue)), currency),
    firstAmount: formatter.money(amountDue(firstInstalment), currency),
    instalmentCount: instalments.length,
    dueDate: formatter.day(firstInstalment.paymentDueTimestamp),
    canPayInApp: isPayableInApp(firstInstalment, clubRecord),
    link: paymentsLink(session),
    requestedBy: requesterName(session),
  };
  const stripeInvoice = describeUnpaidInvoice(firstInstalment);
  for (const recipient of recipientsOfInvoice(firstInstalment, session)) {
    const isSender = recipient.id === userId;
    if (!isSender) {
      recipient.send(letter, request);
      recipient.notify('created', { contentType: 'StripeInvoice', stripeInvoice });
    }
  }
}

/**
 * The people who are told about an invoice: the member, and the guardians of a child. If the child has left the club,
 * its guardians still see the invoice and may have to pay it.
 */
export function recipientsOfInvoice({ userAccountId }: StoredInvoice, sender: Sender): Recipient[] {
  const { world, club } = sender;
  const account = world.accounts.get(userAccountId);
  const hasLeft = !world.membership(club, userAccountId);
  const otherReaderIds = hasLeft && account ? formerGuardianIdsOf(world, club, account) : [];
  return recipientsOf(sender, [userAccountId], { otherReaderIds });
}

/** Asks again for a payment whose amount has become higher, because people only know the earlier amount. */
export function notifyOfHigherAmount(
  earlierInvoice: StoredInvoice,
  invoice: StoredInvoice,
  session: Session,
): void {
  const earlierAmount = amountDue(earlierInvoice);
  if (amountDue(invoice) <= earlierAmount) return;

  const formatter = LocaleFormatter.of(session.clubRecord);
  const earlierRequest = `${invoiceName(invoice)}, ${formatter.money(earlierAmount, invoice.currency)}`;
  notificationsOf(session.world).removePaymentRequests(invoice.stripeInvoiceId);
  sendPaymentRequest([invoice], session, earlierRequest);
}

/** Shows somebody in the app that they have to pay an invoice. For a child, it tells the parents. */
export function notifyOfPaymentRequest(invoice: StoredInvoice, session: Session): void {
  const stripeInvoice = describeUnpaidInvoice(invoice);
  for (const recipient of recipientsOfInvoice(invoice, session)) {
    recipient.notify('created', { contentType: 'StripeInvoice', stripeInvoice });
  }
}

/** What a notification about an unpaid invoice says. */
function describeUnpaidInvoice(invoice: StoredInvoice): NonNullable<Notification['stripeInvoice']> {
  const { stripeInvoiceId, currency, isSuggestedDonation } = invoice;
  return { stripeInvoiceId, amount: amountDue(invoice), currency, paidTimestamp: -1, isSuggestedDonation };
}

/**
 * Emails a member, or the parents of a child, if nobody has to pay an invoice any more whose payment a treasurer has
 * undone. The treasurer may have given the money back, or kept it.
 */
export function notifyOfRemovedPayment(invoice: StoredInvoice, session: Session): void {
  const { undoneAmount, userAccountId, currency } = invoice;
  if (!undoneAmount) return;

  const { world, club, clubRecord, userId } = session;
  const removedPayment = {
    payer: safeName(fullName(world.personIn(club, userAccountId) ?? {})),
    title: invoiceName(invoice),
    amount: LocaleFormatter.of(clubRecord).money(undoneAmount, currency),
  };
  for (const recipient of recipientsOfInvoice(invoice, session)) {
    if (recipient.id !== userId) {
      recipient.send(removedPaymentLetter, removedPayment);
    }
  }
}

/**
 * Emails a member, or the parents of a child, if the signed-in person has marked a payment as not paid. `payment` is the
 * payment as it was before, and `invoice` has to be paid again.
 */
export function notifyOfUndonePayment(
  payment: StoredInvoice,
  invoice: StoredInvoice,
  session: Session,
): void {
  const { world, club, clubRecord, userId } = session;
  const nameOf = (id = 0) => safeName(fullName(world.personIn(club, id) ?? {}));
  const undonePayment = {
    payer: nameOf(invoice.userAccountId),
    title: invoiceName(invoice),
    amount: LocaleFormatter.of(clubRecord).money(chargedAmount(payment), payment.currency),
    collector: nameOf(payment.collectedById) || clubRecord.title,
    undoneBy: nameOf(userId),
  };
  for (const recipient of recipientsOfInvoice(invoice, session)) {
    if (recipient.id !== userId) {
      recipient.send(undonePaymentLetter, undonePayment);
    }
  }
}

/** More information for a payment request: the event, the reason for a fine, and the notes. */
function paymentRequestDetails(
  invoice: StoredInvoice,
  { world, club }: Session,
  formatter: LocaleFormatter,
): string[] {
  const details: string[] = [];
  const event = eventsOf(world)(club).get(invoice.eventFixtureId);
  if (event) {
    const eventName = eventNames[formatter.language](event.title);
    details.push(`${eventName}, ${formatter.day(event.startDate, 'weekday')}`);
  }
  const isFine = productTypeOf(invoice) === ProductType.Fine;
  if (isFine && !invoiceName(invoice).includes(invoice.description)) {
    details.push(invoice.description);
  }
  if (invoice.notes) {
    details.push(invoice.notes);
  }
  return details;
}

/**
 * Tells a member that an automatic payment was taken, or that it failed. If somebody else pays for the member, such as
 * the mother of a grown-up son, the payer is told, too. `startedById` is the person who has just started the payment and
 * knows of it.
 */
export function notifyOfAutomaticPayment(
  userAccountId: number,
  payment: { stripeInvoiceId?: number; amount: number; paidTimestamp: number },
  { world, club, clubRecord }: Session,
  { payerId = 0, startedById }: { payerId?: number; startedById?: number } = {},
): void {
  const stripeInvoice = { ...payment, currency: clubRecord.currency };
  const kind = payment.paidTimestamp > 0 ? 'created' : 'overdue';
  // `userId: 0` means that the club itself is the sender.
  const sender = { world, club, userId: 0 };
  for (const recipient of recipientsOf(sender, [userAccountId], { otherReaderIds: [payerId] })) {
    if (recipient.id !== startedById) {
      recipient.notify(kind, { contentType: 'StripeInvoice', stripeInvoice });
    }
  }
}

/** The full name of the person who asks for a payment, or an empty text if the app does this by itself. */
export const requesterName = ({ world, club, userId }: Session): string =>
  safeName(fullName(world.personIn(club, userId) ?? {}));

/** A link to the reader’s payments in this club. */
export const paymentsLink = ({ world, club }: Session): string =>
  `${world.origin}/payments?clubCode=${encodeURIComponent(club)}`;

export const invoiceName = (invoice: StoredInvoice): string => invoiceTitle(invoice) || invoice.description;

/**
 * Tells the apps of all people who may see the changed invoices to load them again. The message itself says nothing
 * about the invoices.
 */
export function pushInvoiceChanges(session: Session): void {
  const { world, club } = session;
  const ledger = loadedLedgers(world).get(club);
  const changedUserIds = ledger?.takeChangedUserIds();
  if (!ledger || !changedUserIds?.size) return;

  updateNotifications(ledger, session);
  session.push('invoicesChanged', {}, findAffectedUserIds(changedUserIds, session));
}

/** Removes payment reminders for invoices that nobody has to pay any more, and corrects changed amounts. */
function updateNotifications(ledger: Ledger, session: Session): void {
  const notifications = notificationsOf(session.world);
  const findPayableAmount = (stripeInvoiceId: number) => {
    const invoice = ledger.findInvoice(stripeInvoiceId);
    return invoice && isPayable(invoice) ? amountDue(invoice) : undefined;
  };
  const isStillPayable = (stripeInvoiceId: number) => findPayableAmount(stripeInvoiceId) !== undefined;
  notifications.removePaymentReminders(session.club, isStillPayable);
  notifications.markPaymentRequestsAsRead(isStillPayable, session);
  notifications.correctPaymentRequests(session.club, findPayableAmount);
}

/** Finds everybody who may see the invoices of these people: their families, and people who collect money. */
function findAffectedUserIds(changedUserIds: ReadonlySet<number>, session: Session): number[] {
  const { world, club } = session;
  const memberIds = world.members(club).flatMap((member) => {
    const { userAccountId, guardianIds } = member;
    if (changedUserIds.has(userAccountId)) return [userAccountId, ...guardianIds];
    return mayCollectMoney(member) ? userAccountId : [];
  });
  const formerGuardianIds = guardiansOfFormerMembers(changedUserIds, session);
  return [...memberIds, ...formerGuardianIds];
}

/** Whether somebody probably collects money for the club, and so may see invoices of other members. */
function mayCollectMoney({ isAdministrator, isTreasurer, roles }: Member): boolean {
  const isManagerOrTreasurer = roles.some(({ isManager, name }) => isManager || /treasurer/i.test(name));
  return isAdministrator || isTreasurer || isManagerOrTreasurer;
}

/**
 * Finds the guardians of children who have left the club, because the guardians may still have to pay the children’s
 * invoices.
 */
function guardiansOfFormerMembers(
  userIds: ReadonlySet<number>,
  { world, club, clubRecord }: Session,
): number[] {
  const formerMembers = directoryOf(world).formerMembers.get(club);
  const formerMemberIds = [...userIds].filter((id) => !world.membership(club, id));
  return formerMemberIds.flatMap((id) =>
    guardianIdsOf(formerMembers?.get(id) ?? {}, clubRecord.addressBookId),
  );
}
