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
import { type KeptInvoice, kindOf, knownLedgers } from './ledger';
import { billLetter } from './letters';

/**
 * Says in the app and by mail that somebody is asked to pay. For children their parents hear of it, too. `former` is what
 * they were asked for until now, which they needn't pay as well.
 */
export function tellPayer(invoices: readonly KeptInvoice[], session: Session, former = ''): void {
  const { world, club, clubRecord, userId } = session;
  const [first] = invoices;
  const payer = first && world.personIn(club, first.userAccountId);
  if (!first || !payer || first.paidTimestamp > -1) return;

  const wording = LocaleFormatter.of(clubRecord);
  const money = (amount: number) => wording.money(amount, first.currency);
  const event = eventsOf(world)(club).get(first.eventFixtureId ?? -1);
  const named = event && eventNames[wording.language](event.title);
  const bill = {
    what: whatFor(first),
    former: former === whatFor(first) ? '' : former,
    payer: fullName(payer),
    about: [
      ...(event ? [`${named}, ${wording.day(event.startDate, 'weekday')}`] : []),
      // What they called it.
      ...(kindOf(first) === ProductType.Fine && !whatFor(first).includes(first.description)
        ? [first.description]
        : []),
      ...(first.notes ? [first.notes] : []),
    ],
    total: money(sumAmounts(invoices.map(amountDue))),
    first: money(amountDue(first)),
    instalments: invoices.length,
    due: wording.day(first.paymentDueTimestamp),
    isPaidHere: isPayableInApp(first, clubRecord),
    link: linkToPay(session),
  };
  const { stripeInvoiceId, currency } = first;
  const stripeInvoice = { stripeInvoiceId, amount: amountDue(first), currency, paidTimestamp: -1 };
  for (const reader of recipientsOf(session, [payer.userAccountId])) {
    if (reader.id === userId) continue;
    reader.send(billLetter, bill);
    reader.notify('created', { contentType: 'StripeInvoice', stripeInvoice });
  }
}

/** Says that the club took what somebody owed, or tried to in vain. It is nobody's doing. */
export function tellTaken(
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

/** Into this club, whichever the reader opened last. */
export const linkToPay = ({ world, club }: Session): string =>
  `${world.origin}/payments?clubCode=${encodeURIComponent(club)}`;

export const whatFor = (invoice: KeptInvoice): string => invoiceTitle(invoice) || invoice.description;

/** Those who have them in a list read it anew. The push itself says nothing, so it may reach who sees none of them. */
export function tellOthers(session: Session): void {
  const { world, club } = session;
  const ledger = knownLedgers(world).get(club);
  const people = ledger?.news();
  if (!ledger || !people?.size) return;

  const isStillOwed = (id: number) => {
    const invoice = ledger.known(id);
    return !!invoice && isOwed(invoice);
  };
  notificationsOf(world).takeBackOverdue(club, isStillOwed);
  notificationsOf(world).readPaymentRequests(isStillOwed, session);
  const collects = ({ administrator, treasurer, roles }: Member) =>
    administrator || treasurer || roles.some(({ isManager, name }) => isManager || /treasurer/i.test(name));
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
