import { isCalledOff, isCollected, isPaid } from '@common/invoices';
import type { Invoice } from '@common/wire/payments/invoices';
import { eventsOf } from '../../events/state';
import { insist, type Session } from '../../handlers';
import { areaState, type World } from '../../world';
import { demoInvoices } from './demo';

/** What a club's members were asked to pay. Others get copies. */
export class Ledger {
  readonly standing: Invoice[];
  /** Those that only a monthly payment takes: in no list of what is due. */
  readonly monthly: Invoice[] = [];
  /** Those that the club took back. */
  private readonly deleted: Invoice[] = [];
  private lastEdit = 0;

  constructor(
    private readonly world: World,
    private readonly club: string,
  ) {
    this.standing = demoInvoices(world, club);
  }

  /** All that stand, as the app gets them. */
  live(test: (invoice: Invoice) => boolean = () => true): Invoice[] {
    return this.standing
      .filter(test)
      .map((invoice) => this.show(invoice))
      .filter((invoice) => !isCalledOff(invoice));
  }

  /** With the deleted ones. */
  changedSince(time: number, test: (invoice: Invoice) => boolean): Invoice[] {
    return [...this.standing, ...this.deleted]
      .filter((invoice) => invoice.editedTimestamp >= time && test(invoice))
      .map((invoice) => this.show(invoice));
  }

  find(stripeInvoiceId: number): Invoice {
    return this.show(this.record(stripeInvoiceId));
  }

  /** All instalments of the same thing, the first one first. */
  planOf({ stripeInvoiceId, firstInstalmentInvoiceId }: Invoice): Invoice[] {
    const first = firstInstalmentInvoiceId || stripeInvoiceId;
    return this.live((one) => one.stripeInvoiceId === first || one.firstInstalmentInvoiceId === first);
  }

  add(invoices: Invoice[]): Invoice[] {
    const editedTimestamp = this.now();
    this.standing.push(...invoices.map((invoice) => ({ ...invoice, editedTimestamp })));
    return invoices.map(({ stripeInvoiceId }) => this.find(stripeInvoiceId));
  }

  change(stripeInvoiceId: number, fields: Partial<Invoice>, { userId }: Pick<Session, 'userId'>): Invoice {
    const invoice = this.record(stripeInvoiceId);
    Object.assign(invoice, fields, { amendById: userId, editedTimestamp: this.now() });
    return this.show(invoice);
  }

  delete(stripeInvoiceId: number, session: Pick<Session, 'userId'>): void {
    this.change(stripeInvoiceId, { deletedTimestamp: Date.now() }, session);
    const invoice = this.record(stripeInvoiceId);
    const list = this.monthly.includes(invoice) ? this.monthly : this.standing;
    list.splice(list.indexOf(invoice), 1);
    this.deleted.push(invoice);
  }

  private record(stripeInvoiceId: number): Invoice {
    const invoice = [...this.standing, ...this.monthly].find(
      (one) => one.stripeInvoiceId === stripeInvoiceId,
    );
    insist(invoice, 'There is no such invoice');
    return invoice;
  }

  /** Changes of the same moment are still told apart. */
  private now(): number {
    this.lastEdit = Math.max(Date.now(), this.lastEdit + 1);
    return this.lastEdit;
  }

  private show(invoice: Invoice): Invoice {
    const event = eventsOf(this.world)(this.club).get(invoice.eventFixtureId);
    return { ...invoice, invoiceEvent: event ?? null };
  }
}

/** By their club. */
export const ledgerOf = areaState((world) => {
  const ledgers = new Map<string, Ledger>();
  return (club: string): Ledger => {
    const ledger = ledgers.get(club) ?? new Ledger(world, club);
    ledgers.set(club, ledger);
    return ledger;
  };
});

/** Somebody is charged at the moment, or already was. */
export const isUnderWay = (invoice: Invoice) => !!invoice.inProgress || isCollected(invoice);

export const isOpen = (invoice: Invoice) => invoice.paidTimestamp === -1 && !isUnderWay(invoice);

/** It stands for a place, a membership or a thing that somebody has or will have. */
export const counts = (invoice: Invoice) => isPaid(invoice) || invoice.paidTimestamp === -1;

export const kindOf = ({ invoiceProducts }: Pick<Invoice, 'invoiceProducts'>) =>
  invoiceProducts[0]?.stripeProductTypeId ?? 0;

/** Parents pay for their children, so who pays isn't always who has it. */
export const isForMember = ({ stripeInvoiceItems, userAccountId: payer }: Invoice, userAccountId: number) =>
  stripeInvoiceItems.length
    ? stripeInvoiceItems.some((item) => item.userAccountId === userAccountId)
    : payer === userAccountId;
