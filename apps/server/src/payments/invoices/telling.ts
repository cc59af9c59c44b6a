import { sumOf } from '@common/money';
import { fullName } from '@common/members';
import type { Invoice } from '@common/wire/payments/invoices';
import { DateTime } from 'luxon';
import type { Session } from '../../handlers';
import { eventsOf } from '../../events/state';
import { eventNames } from '../../events/letters';
import { notificationsOf } from '../../newsfeed/notifications';

/** Says in the app and by mail that somebody is asked to pay. For children their parents hear of it, too. */
export function tellPayer(invoices: readonly Invoice[], session: Session): void {
  const { world, club, clubRecord, userId } = session;
  const [first] = invoices;
  const payer = first && world.accounts.get(first.userAccountId);
  if (!first || !payer || first.paidTimestamp > -1) return;
  const { guardianIds = [] } = world.membership(club, payer.userAccountId) ?? {};
  const money = (amount: number) =>
    new Intl.NumberFormat('en-GB', { style: 'currency', currency: first.currency }).format(amount);
  const asked = sumOf(invoices.map(({ amount }) => amount));
  const day = DateTime.fromMillis(first.paymentDueTimestamp, { zone: clubRecord.timezone, locale: 'en-GB' });
  const due = `due on ${day.toFormat('d LLLL yyyy')}`;
  const what = first.invoiceProducts.map(({ title }) => title).join(', ') || first.description;
  const event = eventsOf(world)(club).get(first.eventFixtureId ?? -1);
  const played =
    event && DateTime.fromMillis(event.startDate, { zone: clubRecord.timezone, locale: 'en-GB' });
  const lines = [
    ...(event && played ? [`${eventNames.en(event.title)}, ${played.toFormat('cccc d LLLL')}`] : []),
    ...(first.notes ? [first.notes] : []),
    invoices.length > 1
      ? `${money(asked)} in ${invoices.length} instalments. The first one, ${money(first.amount)}, is ${due}.`
      : `${money(asked)}, ${due}.`,
    `Pay in the app: ${world.origin}/app/payments`,
  ];
  const stripeInvoice = { amount: first.amount, currency: first.currency, paidTimestamp: -1 };
  for (const id of [payer.userAccountId, ...guardianIds]) {
    if (id === userId) continue;
    const isParent = id !== payer.userAccountId;
    const email = world.accounts.get(id)?.email;
    const text = [isParent ? `${what}, for ${fullName(payer)}` : what, ...lines].join('\n\n');
    if (email) world.outbox.mail(email, `${clubRecord.title}: ${what}`, text, clubRecord);
    const dependants = isParent ? [payer.userAccountId] : [];
    const news = { contentType: 'StripeInvoice', stripeInvoice, dependants };
    notificationsOf(world).add(id, club, 'created', [userId], Date.now(), news);
  }
}
