import { amountDue, invoiceTitle, isOwed, isPayableInApp } from '@common/invoices';
import { fullName, guardianIdsOf } from '@common/members';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import { directoryOf } from '../../contacts/state';
import { eventNames } from '../../events/letters';
import { eventsOf } from '../../events/state';
import type { Session } from '../../handlers';
import { LocaleFormatter, recipientsOf } from '../../letters';
import { notificationsOf } from '../../newsfeed/notifications';
import type { Member } from '../../world';
import { type StoredInvoice, loadedLedgers, productTypeOf } from './ledger';
import { paymentRequestLetter } from './letters';

/**
 * Sends a payment request by email and as a notification, for children to their parents. `replacedTitle` is the name of what
 * the new request replaces.
 */
export function sendPaymentRequest(
  invoices: readonly StoredInvoice[],
  session: Session,
  replacedTitle = '',
): void {
  const { world, club, clubRecord, userId } = session;
  const [first] = invoices;
  const payer = first && world.personIn(club, first.userAccountId);
  if (!first || !payer || first.paidTimestamp > -1) return;

  const wording = LocaleFormatter.of(clubRecord);
  const money = (amount: number) => wording.money(amount, first.currency);
  const event = eventsOf(world)(club).get(first.eventFixtureId ?? -1);
  const named = event && eventNames[wording.language](event.title);
  const bill = {
    what: invoiceName(first),
    replacedTitle: replacedTitle === invoiceName(first) ? '' : replacedTitle,
    payer: fullName(payer),
    about: [
      ...(event ? [`${named}, ${wording.day(event.startDate, 'weekday')}`] : []),
      // What the club has called the fine.
      ...(productTypeOf(first) === ProductType.Fine && !invoiceName(first).includes(first.description)
        ? [first.description]
        : []),
      ...(first.notes ? [first.notes] : []),
    ],
    total: money(sumAmounts(invoices.map(amountDue))),
    first: money(amountDue(first)),
    instalments: invoices.length,
    due: wording.day(first.paymentDueTimestamp),
    canPayInApp: isPayableInApp(first, clubRecord),
    link: paymentsLink(session),
  };
  const { stripeInvoiceId, currency } = first;
  const stripeInvoice = { stripeInvoiceId, amount: amountDue(first), currency, paidTimestamp: -1 };
  for (const reader of recipientsOf(session, [payer.userAccountId])) {
    if (reader.id === userId) continue;
    reader.send(paymentRequestLetter, bill);
    reader.notify('created', { contentType: 'StripeInvoice', stripeInvoice });
  }
}

/** Tells a member that an automatic payment was taken, or that it failed. */
export function notifyOfAutomaticPayment(
  userAccountId: number,
  bill: { stripeInvoiceId?: number; amount: number; paidTimestamp: number },
  { world, club, clubRecord }: Session,
): void {
  const stripeInvoice = { ...bill, currency: clubRecord.currency };
  for (const reader of recipientsOf({ world, club, userId: 0 }, [userAccountId])) {
    reader.notify(bill.paidTimestamp > 0 ? 'created' : 'overdue', {
      contentType: 'StripeInvoice',
      stripeInvoice,
    });
  }
}

/** The link opens the payments of this club, even if the reader last used another one. */
export const paymentsLink = ({ world, club }: Session): string =>
  `${world.origin}/payments?clubCode=${encodeURIComponent(club)}`;

export const invoiceName = (invoice: StoredInvoice): string => invoiceTitle(invoice) || invoice.description;

/**
 * Makes the apps of all people who may see the changed invoices load them again. The push contains no data, so it
 * doesn’t matter if somebody else gets it.
 */
export function pushInvoiceChanges(session: Session): void {
  const { world, club } = session;
  const ledger = loadedLedgers(world).get(club);
  const people = ledger?.takeChangedUserIds();
  if (!ledger || !people?.size) return;

  const isStillOwed = (id: number) => {
    const invoice = ledger.findInvoice(id);
    return !!invoice && isOwed(invoice);
  };
  notificationsOf(world).takeBackOverdue(club, isStillOwed);
  notificationsOf(world).readPaymentRequests(isStillOwed, session);
  const collects = ({ isAdministrator, isTreasurer, roles }: Member) =>
    isAdministrator ||
    isTreasurer ||
    roles.some(({ isManager, name }) => isManager || /treasurer/i.test(name));
  const readers = world.members(club).flatMap((member) => {
    const { userAccountId, guardianIds } = member;
    if (people.has(userAccountId)) return [userAccountId, ...guardianIds];
    return collects(member) ? userAccountId : [];
  });
  const left = directoryOf(world).left.get(club);
  const others = [...people].filter((id) => !world.membership(club, id));
  const parents = others.flatMap((id) =>
    guardianIdsOf(left?.get(id) ?? {}, session.clubRecord.addressBookId),
  );
  session.push('invoicesChanged', {}, [...readers, ...parents]);
}
