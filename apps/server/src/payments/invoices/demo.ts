import { isSelected } from '@common/events';
import { includedTax, isPaid } from '@common/invoices';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { Concession, Product } from '@common/wire/payments/products';
import { daysFromToday, Dice } from '../../demo/tools';
import { calendarOf, type StoredEvent } from '../../events/state';
import type { Member, World } from '../../world';
import { createInvoiceProduct, shopOf } from '../products/shop';
import { createBlankInvoice, nextInvoiceId } from './blank-invoice';
import type { StoredInvoice } from './ledger';

/** In the demo, nobody has charged the fees for last week’s matches yet, so that a treasurer can try this. */
const NEWEST_CHARGED_MATCH_MS = 8 * DAY_MS;
const OLDEST_CHARGED_MATCH_MS = 50 * DAY_MS;

/** Creates invoices for a demo club, from the beginning of its season. */
export function createDemoInvoices(world: World, club: string): StoredInvoice[] {
  const shop = shopOf(world)(club);
  const demoInvoices = new DemoInvoices(world, club);
  const season = shop.currentSeason({ includesDrafts: true });
  if (!season || !shop.products.size) return [];

  const products = shop.productsOfSeason(season.clubSeasonId);
  const members = world.demoMembers(club).filter(({ waiting, roles }) => !waiting && roles.length);
  demoInvoices.addMemberships(members, products, season.startTimestamp);
  demoInvoices.addEventInvoices(products);
  demoInvoices.addSales(members, products);
  return demoInvoices.invoices;
}

const findByTitle = (products: readonly Product[], title: string) =>
  products.find((product) => product.title === title);

function hasChargedMatchFees({ eventType, startDate, cancelledDate = -1, deletedDate = -1 }: StoredEvent) {
  const age = Date.now() - startDate;
  const isTakingPlace = cancelledDate < 1 && deletedDate === -1;
  return (
    eventType === 'Fixture' && isTakingPlace && age > NEWEST_CHARGED_MATCH_MS && age < OLDEST_CHARGED_MATCH_MS
  );
}

/** When an invoice in the demo is created and due, and what it is for. */
interface DemoInvoiceDetails {
  created: number;
  due: number;
  concession?: Concession;
  event?: StoredEvent;
}

class DemoInvoices {
  readonly invoices: StoredInvoice[] = [];

  constructor(
    private readonly world: World,
    private readonly club: string,
  ) {}

  /** Creates the membership invoices of all players. */
  addMemberships(members: readonly Member[], products: readonly Product[], seasonStart: number): void {
    const adultMembership = findByTitle(products, 'Adult membership');
    const juniorMembership = findByTitle(products, 'Junior membership');
    for (const member of members) {
      const isPlayer = member.roles.some((role) => role.isPlayer);
      const isJunior = member.guardianIds.length > 0;
      const membership = isJunior ? juniorMembership : adultMembership;
      if (isPlayer && membership) {
        this.addMembershipInvoice(member, membership, seasonStart);
      }
    }
  }

  /** Creates a membership invoice. Most members have paid, some pay by direct debit, and a few are late. */
  private addMembershipInvoice(member: Member, product: Product, seasonStart: number): void {
    const { userAccountId } = member;
    const dice = new Dice(userAccountId * 17);
    // Some members have to be late even if the season has just begun, so the due date lies at least five days ago.
    const due = Math.min(seasonStart + 45 * DAY_MS, daysFromToday(-5));
    const created = Math.min(seasonStart + dice.between(1, 30) * DAY_MS, due - 14 * DAY_MS);
    const concession = concessionFor(userAccountId, product);
    const invoice = this.addInvoice(member, product, { created, due, concession });

    const paysByDirectDebit = userAccountId % 13 === 7;
    if (isLatePayer(userAccountId)) {
      invoice.overdueScanned = due < Date.now() ? 1 : 0;
    } else if (paysByDirectDebit) {
      this.markAsDirectDebit(invoice);
    } else {
      const paidAt = Math.min(created + dice.between(1, 40) * DAY_MS, daysFromToday(-1, 20));
      this.markAsPaid(invoice, paidAt, dice);
    }
    const wantsRefund = userAccountId % 41 === 3;
    if (wantsRefund && isPaid(invoice)) {
      invoice.refundedTimestamp = daysFromToday(-1, 21);
    }
  }

  /** Marks an invoice as a direct debit that the bank is still collecting. */
  private markAsDirectDebit(invoice: StoredInvoice): void {
    invoice.paymentType = 'GOCARDLESS';
    invoice.goCardlessStatus = 'PENDING';
    invoice.goCardlessMandateId = 100 + invoice.userAccountId;
    invoice.paidById = invoice.userAccountId;
    invoice.directDebitStartedAt = invoice.createdTimestamp;
  }

  /** Creates the invoices for match fees, and for tickets to events that sell them. */
  addEventInvoices(products: readonly Product[]): void {
    const matchFee = findByTitle(products, 'Match fee');
    const ticket = findByTitle(products, 'Winter ball ticket');
    const events = [...calendarOf(this.world, this.club).events.values()];
    if (matchFee) {
      for (const match of events.filter(hasChargedMatchFees)) {
        this.addMatchFees(match, matchFee);
      }
    }
    if (ticket) {
      const sellsTicket = ({ stripeProductIds = [] }: StoredEvent) =>
        stripeProductIds.includes(ticket.stripeProductId);
      for (const event of events.filter(sellsTicket)) {
        this.addTickets(event, ticket);
      }
    }
  }

  private addMatchFees(match: StoredEvent, matchFee: Product): void {
    const players = [...calendarOf(this.world, this.club).inviteesOf(match).values()].filter(isSelected);
    const created = match.startDate + DAY_MS;
    const due = created + 7 * DAY_MS;
    const isRecent = match.startDate > Date.now() - NEWEST_CHARGED_MATCH_MS - 14 * DAY_MS;
    for (const { userAccountId } of players) {
      const member = this.world.membership(this.club, userAccountId);
      if (!member) continue;

      const concession = concessionFor(userAccountId, matchFee);
      const invoice = this.addInvoice(member, matchFee, { created, due, concession, event: match });
      const isOwed = isLatePayer(userAccountId) && isRecent;
      if (!isOwed) {
        const dice = new Dice(match.eventFixtureId * 7 + userAccountId);
        this.markAsPaid(invoice, created + dice.between(1, 6) * 0.9 * DAY_MS, dice);
      }
    }
  }

  /** Creates invoices for people who have accepted an event. Some haven’t paid yet. */
  private addTickets(event: StoredEvent, ticket: Product): void {
    const invitees = [...calendarOf(this.world, this.club).inviteesOf(event).values()];
    for (const { userAccountId, responseType, respondedDate = -1 } of invitees) {
      const member = this.world.membership(this.club, userAccountId);
      if (!member || responseType !== 'Yes') continue;

      const created = respondedDate > 0 ? respondedDate : daysFromToday(-1, 18);
      const invoice = this.addInvoice(member, ticket, { created, due: created, event });
      const hasPaid = userAccountId % 6 > 0;
      if (hasPaid) {
        this.markAsPaid(invoice, created, new Dice(userAccountId));
      }
    }
  }

  /** Creates invoices for merchandise and donations. Only some of the members have bought something. */
  addSales(members: readonly Member[], products: readonly Product[]): void {
    const isOfType = (type: ProductType) => (product: Product) => product.stripeProductTypeId === type;
    const merchandise = products.filter(isOfType(ProductType.Merchandise));
    const donation = products.find(isOfType(ProductType.Donation));
    for (const [index, member] of members.entries()) {
      const buysMerchandise = index % 9 === 4;
      const purchase = merchandise[index % Math.max(merchandise.length, 1)];
      if (purchase && buysMerchandise) {
        const daysAgo = 3 + (index % 60);
        this.addSale(member, purchase, daysAgo);
      }
      const donatesMoney = index % 17 === 6;
      if (donation && donatesMoney) {
        const daysAgo = 2 + (index % 40);
        this.addSale(member, donation, daysAgo);
      }
    }
  }

  private addSale(member: Member, product: Product, daysAgo: number): void {
    const created = daysFromToday(-daysAgo, 15);
    const invoice = this.addInvoice(member, product, { created, due: created });
    this.markAsPaid(invoice, created, new Dice(member.userAccountId));
    const isDelivered = daysAgo > 20 && product.stripeProductTypeId === ProductType.Merchandise;
    if (isDelivered) {
      invoice.orderFulfilled = created + 12 * DAY_MS;
      invoice.fulfilledById = this.treasurerId;
    }
  }

  private get treasurerId(): number {
    const members = this.world.members(this.club);
    const treasurer = members.find(({ isTreasurer, isAdministrator }) => isTreasurer || isAdministrator);
    return (treasurer ?? members[0])?.userAccountId ?? 0;
  }

  private markAsPaid(invoice: StoredInvoice, paidAt: number, dice: Dice): void {
    const paymentType = dice.pick([
      'STRIPE',
      'STRIPE',
      'STRIPE',
      'GOCARDLESS',
      'CASH',
      'BACS',
      'POS',
    ] as const);
    const cashAmount = invoice.amountCash ?? invoice.amount;
    const amount = paymentType === 'CASH' ? cashAmount : invoice.amount;
    const stripeFee = paymentType === 'STRIPE' ? Math.round(amount * 1.5 + 20) / 100 : 0;
    invoice.paymentType = paymentType;
    invoice.paidTimestamp = paidAt;
    invoice.editedTimestamp = paidAt;
    invoice.paidById = invoice.userAccountId;
    invoice.stripeFee = stripeFee;
    invoice.clubIncome = Math.round((amount - stripeFee) * 100) / 100;
    const isPaidOnline = paymentType === 'STRIPE' || paymentType === 'GOCARDLESS';
    if (!isPaidOnline) {
      invoice.collectedById = this.treasurerId;
    }
    if (paymentType === 'GOCARDLESS') {
      invoice.goCardlessStatus = 'PAID';
      invoice.goCardlessMandateId = 100 + invoice.userAccountId;
    }
  }

  private addInvoice(
    { userAccountId }: Member,
    product: Product,
    { created, due, concession, event }: DemoInvoiceDetails,
  ): StoredInvoice {
    const invoiceProduct = createInvoiceProduct(product, concession);
    const clubRecord = this.world.clubs.get(this.club)!;
    const creator = { userId: this.treasurerId, clubRecord };
    const invoice: StoredInvoice = {
      ...createBlankInvoice(creator, nextInvoiceId(this.world)),
      userAccountId,
      clubSeasonId: product.clubSeasonId,
      paymentDueTimestamp: due,
      createdTimestamp: created,
      editedTimestamp: created,
      amount: invoiceProduct.cost,
      amountCash: invoiceProduct.costCash,
      amountVat: includedTax(invoiceProduct.cost, invoiceProduct.vat),
      description: event?.title ?? product.title,
      eventFixtureId: event?.eventFixtureId ?? -1,
      invoiceProducts: [invoiceProduct],
      stripeInvoiceItems: [{ userAccountId, notes: '', stripeInvoiceProduct: invoiceProduct }],
    };
    this.invoices.push(invoice);
    return invoice;
  }
}

/** In the demo, some members are late with their payments, such as Noor. */
const isLatePayer = (userAccountId: number) => userAccountId % 11 === 0;

/** In the demo, every fifth member gets a lower price. */
function concessionFor(userAccountId: number, { concessionaryProducts }: Product): Concession | undefined {
  const hasConcession = userAccountId % 5 === 0;
  return hasConcession ? concessionaryProducts[0] : undefined;
}
