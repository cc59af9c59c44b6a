import { isSelected } from '@common/events';
import { includedTax, isPaid } from '@common/invoices';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { Concession, Product } from '@common/wire/payments/products';
import { daysFromToday, Dice } from '../../demo/tools';
import { calendarOf, type KeptEvent } from '../../events/state';
import type { Member, World } from '../../world';
import { createInvoiceProduct, type Shop, shopOf } from '../products/shop';
import type { StoredInvoice } from './ledger';
import { createBlankInvoice, nextInvoiceId } from './making';

/** In the demo, the fees for last week’s matches aren’t charged yet, so that a treasurer can try it. */
const NEWEST_CHARGED_MATCH_MS = 8 * DAY_MS;
const OLDEST_CHARGED_MATCH_MS = 50 * DAY_MS;

/** Makes up the invoices of a demo club since its season began. */
export function createDemoInvoices(world: World, club: string): StoredInvoice[] {
  const shop = shopOf(world)(club);
  const books = new DemoInvoices(world, club, shop);
  const season = shop.currentSeason(true);
  if (!season || !shop.products.size) return [];

  const products = shop.productsOfSeason(season.clubSeasonId);
  const find = (title: string) => products.find((product) => product.title === title);
  const members = world.demoMembers(club).filter(({ waiting, roles }) => !waiting && roles.length);
  const [adult, junior] = [find('Adult membership'), find('Junior membership')];
  for (const member of members.filter(({ roles }) => roles.some(({ isPlayer }) => isPlayer))) {
    const isJunior = !!member.guardianIds.length;
    const product = isJunior ? junior : adult;
    if (product) {
      books.addMembershipInvoice(member, product, season.startTimestamp);
    }
  }
  const fee = find('Match fee');
  const events = [...calendarOf(world, club).events.values()];
  for (const event of fee ? events.filter(hasChargedMatchFees) : []) {
    books.addMatchFees(event, fee!);
  }
  const ticket = find('Winter ball ticket');
  for (const event of events) {
    if (ticket && event.stripeProductIds?.includes(ticket.stripeProductId)) {
      books.addTickets(event, ticket);
    }
  }
  const goods = products.filter(({ stripeProductTypeId: kind }) => kind === ProductType.Merchandise);
  const gift = products.find(({ stripeProductTypeId: kind }) => kind === ProductType.Donation);
  for (const [index, member] of members.entries()) {
    const bought = goods[index % Math.max(goods.length, 1)];
    if (bought && index % 9 === 4) {
      books.addSale(member, bought, -3 - (index % 60));
    }
    if (gift && index % 17 === 6) {
      books.addSale(member, gift, -2 - (index % 40));
    }
  }
  return books.invoices;
}

const hasChargedMatchFees = ({ eventType, startDate, cancelledDate = -1, deletedDate = -1 }: KeptEvent) =>
  eventType === 'Fixture' &&
  startDate < Date.now() - NEWEST_CHARGED_MATCH_MS &&
  startDate > Date.now() - OLDEST_CHARGED_MATCH_MS &&
  cancelledDate < 1 &&
  deletedDate === -1;

class DemoInvoices {
  readonly invoices: StoredInvoice[] = [];

  constructor(
    private readonly world: World,
    private readonly club: string,
    private readonly shop: Shop,
  ) {}

  /** Creates a membership invoice. Most members have paid, some pay by direct debit, and a few are late. */
  addMembershipInvoice(member: Member, product: Product, start: number) {
    const { userAccountId } = member;
    const dice = new Dice(userAccountId * 17);
    // At the start of a season, some members must be late, too. So the due date lies at least five days ago.
    const due = Math.min(start + 45 * DAY_MS, daysFromToday(-5));
    const created = Math.min(start + dice.between(1, 30) * DAY_MS, due - 14 * DAY_MS);
    const invoice = this.addInvoice(member, product, {
      created,
      due,
      concession: concessionFor(userAccountId, product),
    });
    if (isLatePayer(userAccountId)) {
      invoice.overdueScanned = due < Date.now() ? 1 : 0;
    } else if (userAccountId % 13 === 7) {
      this.markAsDirectDebit(invoice);
    } else {
      this.markAsPaid(invoice, Math.min(created + dice.between(1, 40) * DAY_MS, daysFromToday(-1, 20)), dice);
    }
    if (userAccountId % 41 === 3 && isPaid(invoice)) {
      invoice.refundedTimestamp = daysFromToday(-1, 21);
    }
  }

  addMatchFees(event: KeptEvent, product: Product) {
    const players = [...calendarOf(this.world, this.club).placesOf(event).values()].filter(isSelected);
    for (const { userAccountId } of players) {
      const member = this.world.membership(this.club, userAccountId);
      if (!member) continue;
      const created = event.startDate + DAY_MS;
      const concession = concessionFor(userAccountId, product);
      const invoice = this.addInvoice(member, product, {
        created,
        due: created + 7 * DAY_MS,
        concession,
        event,
      });
      const dice = new Dice(event.eventFixtureId * 7 + userAccountId);
      const isOwed =
        isLatePayer(userAccountId) && event.startDate > Date.now() - NEWEST_CHARGED_MATCH_MS - 14 * DAY_MS;
      if (!isOwed) {
        this.markAsPaid(invoice, created + dice.between(1, 6) * 0.9 * DAY_MS, dice);
      }
    }
  }

  /** Creates invoices for people who have accepted an event. Some haven’t paid yet. */
  addTickets(event: KeptEvent, product: Product) {
    const places = [...calendarOf(this.world, this.club).placesOf(event).values()];
    for (const { userAccountId, responseType, respondedDate = -1 } of places) {
      const member = this.world.membership(this.club, userAccountId);
      if (!member || responseType !== 'Yes') continue;
      const created = respondedDate > 0 ? respondedDate : daysFromToday(-1, 18);
      const invoice = this.addInvoice(member, product, { created, due: created, event });
      if (userAccountId % 6) {
        this.markAsPaid(invoice, created, new Dice(userAccountId));
      }
    }
  }

  addSale(member: Member, product: Product, days: number) {
    const created = daysFromToday(days, 15);
    const invoice = this.addInvoice(member, product, { created, due: created });
    this.markAsPaid(invoice, created, new Dice(member.userAccountId));
    if (days < -20 && product.stripeProductTypeId === ProductType.Merchandise) {
      invoice.orderFulfilled = created + 12 * DAY_MS;
      invoice.fulfilledById = this.treasurerId;
    }
  }

  private get treasurerId(): number {
    const members = this.world.members(this.club);
    return (members.find(({ isTreasurer, isAdministrator }) => isTreasurer || isAdministrator) ?? members[0])
      ?.userAccountId as number;
  }

  private markAsPaid(invoice: StoredInvoice, paidTimestamp: number, dice: Dice) {
    const paymentType = dice.pick([
      'STRIPE',
      'STRIPE',
      'STRIPE',
      'GOCARDLESS',
      'CASH',
      'BACS',
      'POS',
    ] as const);
    const amount = (paymentType === 'CASH' ? invoice.amountCash : invoice.amount) ?? invoice.amount;
    const stripeFee = paymentType === 'STRIPE' ? Math.round(amount * 1.5 + 20) / 100 : 0;
    Object.assign(invoice, { paymentType, paidTimestamp, paidById: invoice.userAccountId, stripeFee });
    if (['CASH', 'BACS', 'POS'].includes(paymentType)) {
      invoice.collectedById = this.treasurerId;
    }
    invoice.clubIncome = Math.round((amount - stripeFee) * 100) / 100;
    if (paymentType === 'GOCARDLESS') {
      Object.assign(invoice, { goCardlessStatus: 'PAID', goCardlessMandateId: 100 + invoice.userAccountId });
    }
    invoice.editedTimestamp = paidTimestamp;
  }

  /** Marks an invoice as a direct debit that the bank is still collecting. */
  private markAsDirectDebit(invoice: StoredInvoice) {
    const { userAccountId } = invoice;
    const mandate = { goCardlessMandateId: 100 + userAccountId, paidById: userAccountId };
    Object.assign(invoice, { ...mandate, paymentType: 'GOCARDLESS', goCardlessStatus: 'PENDING' });
    invoice.directDebitStartedAt = invoice.createdTimestamp;
  }

  private addInvoice(
    { userAccountId }: Member,
    product: Product,
    wish: { created: number; due: number; concession?: Concession; event?: KeptEvent },
  ): StoredInvoice {
    const line = createInvoiceProduct(product, wish.concession);
    const clubRecord = this.world.clubs.get(this.club)!;
    const invoice: StoredInvoice = {
      ...createBlankInvoice({ userId: this.treasurerId, clubRecord }, nextInvoiceId(this.world)),
      userAccountId,
      clubSeasonId: product.clubSeasonId,
      paymentDueTimestamp: wish.due,
      createdTimestamp: wish.created,
      editedTimestamp: wish.created,
      amount: line.cost,
      amountCash: line.costCash,
      amountVat: includedTax(line.cost, line.vat),
      description: wish.event?.title ?? product.title,
      eventFixtureId: wish.event?.eventFixtureId ?? -1,
      invoiceProducts: [line],
      stripeInvoiceItems: [{ userAccountId, notes: '', stripeInvoiceProduct: line }],
    };
    this.invoices.push(invoice);
    return invoice;
  }
}

/** Some members of the demo are late with their payments. Noor is one of them. */
const isLatePayer = (userAccountId: number) => userAccountId % 11 === 0;

/** In the demo, every fifth member gets a lower price. */
const concessionFor = (userAccountId: number, { concessionaryProducts: [lower] }: Product) =>
  userAccountId % 5 === 0 ? lower : undefined;
