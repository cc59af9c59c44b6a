import { isCancelled, isExistingEvent, isUpcoming } from '@common/events';
import { isArchivedSeason, isOnSale, isTicketOrFee, withoutPreviousPasses } from '@common/invoices';
import { ageOf } from '@common/members';
import { isValidPrice } from '@common/money';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { InvoiceItem } from '@common/wire/payments/invoices';
import type { Concession, Product } from '@common/wire/payments/products';
import { isDeclined } from '../../contacts/state';
import { eventsOf, withThoseBelow } from '../../events/state';
import { refuseUnless, type Session, type UntrustedId } from '../../handlers';
import { isMissingId } from '../../record-access';
import type { Member } from '../../world';
import { ledgerOf } from '../invoices/ledger';
import { canRequestPaymentFor } from '../invoices/rights';
import { openPayer, openPrice } from '../record-access';
import { createInvoiceProduct, isExistingProduct, productName, shopOf } from './shop';

const TYPES_WITH_FREE_AMOUNT: number[] = [ProductType.Fine, ProductType.Donation];
const TYPES_FOR_EVERYBODY: number[] = [ProductType.Merchandise, ProductType.Donation];
const TYPES_SOLD_AT_EVENTS: number[] = [
  ProductType.MatchFee,
  ProductType.Ticket,
  ProductType.Pass,
  ProductType.Fine,
];

const TYPES_CHARGED_AT_MATCHES: number[] = [ProductType.MatchFee, ProductType.Fine];

/** An item of a sale with its current product and price. */
export interface SaleLine extends InvoiceItem {
  product: Product;
  price: Product | Concession;
}

/** An item that somebody wants to buy, or that an existing invoice contains. */
export interface RequestedItem {
  stripeInvoiceProductId: UntrustedId | number;
  /** 0 or less for a guest. */
  userAccountId: UntrustedId | number;
  notes: string;
  amount?: number;
}

type SellingEvent = Pick<
  EventFixture,
  'eventFixtureId' | 'stripeProductIds' | 'deletedDate' | 'cancelledDate'
> &
  Partial<Pick<EventFixture, 'publishOptions' | 'eventType'>>;

interface Sale {
  /** The person who pays. */
  payer: number;
  /** The event at which the item is sold. */
  event?: SellingEvent;
  /** The season of the invoice that will contain the items. */
  clubSeasonId?: number;
  /** Whether a manager of the event is charging invited people. */
  isEventManager?: boolean;
  /** The invoices that this sale replaces. */
  replaced?: readonly number[];
}

/**
 * Checks a sale and returns its items with their prices. This is the only way to get a price. Members can buy for their
 * family, and people who collect the club’s money can charge its members.
 */
export function checkAndPriceItems(
  items: readonly RequestedItem[],
  sale: Sale,
  session: Session,
): [SaleLine, ...SaleLine[]] {
  const [first, ...others] = items.map((item) => createSaleLine(item, session));
  refuseUnless(first, 'There is nothing to pay');
  const lines: [SaleLine, ...SaleLine[]] = [first, ...others];
  const isFree = lines.every(({ product, price }) => !product.treasurerProduct && !price.treasurerProduct);
  refuseUnless(session.canManagePayments || isFree, 'Only treasurers can assign this');
  const { payer, event, clubSeasonId, isEventManager = false } = sale;
  const people = lines.map(({ userAccountId }) => (userAccountId > 0 ? userAccountId : payer));
  const isMembers = canRequestPaymentFor(session, payer, people);
  const isAsked = isEventManager || isMembers;
  if (!isAsked) {
    refuseUnless(session.canActFor(payer), 'You can’t ask this member to pay');
  }
  for (const line of lines) {
    const isSame = clubSeasonId === undefined || line.product.clubSeasonId === clubSeasonId;
    refuseUnless(session.canManagePayments || isSame, 'This belongs to another season');
    if (event) {
      refuseUnlessSoldAtEvent(line, event, isAsked);
    }
    if (event && isEventManager && !isMembers) {
      refuseUnfairGuestCharge(line, event);
    }
    if (!isAsked) {
      refuseUnlessCanBuy(line, { event, clubSeasonId }, session);
    }
  }
  if (event && isEventManager && !isMembers) {
    refuseTooManyFines(lines, { ...sale, event }, session);
  }
  return lines;
}

/** How many fines a guest can get at one event, so that a manager of another team can’t charge them a fortune. */
const MAX_FINES_PER_GUEST = 5;

function refuseTooManyFines(
  lines: readonly SaleLine[],
  { payer, event: { eventFixtureId }, replaced = [] }: Sale & { event: SellingEvent },
  { world, club }: Session,
): void {
  const finesIn = (items: readonly InvoiceItem[]) =>
    items.filter(({ stripeInvoiceProduct: one }) => one.stripeProductTypeId === ProductType.Fine).length;
  const known = ledgerOf(world)(club).findInvoices(
    (one) =>
      one.eventFixtureId === eventFixtureId &&
      one.userAccountId === payer &&
      !replaced.includes(one.stripeInvoiceId),
  );
  const fines = finesIn([...lines, ...known.flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems)]);
  refuseUnless(!finesIn(lines) || fines <= MAX_FINES_PER_GUEST, 'That’s too many fines for one event');
}

function createSaleLine(
  { stripeInvoiceProductId, userAccountId: named, notes, amount }: RequestedItem,
  session: Session,
): SaleLine {
  const found = openPrice(session, stripeInvoiceProductId, 'see');
  const price = found.concession ?? found.product;
  // Name the product, because there may be several in the basket.
  refuseUnless(
    isExistingProduct(found.product) && isExistingProduct(price),
    `“${productName(found.product, found.concession)}” isn’t on sale at the moment`,
  );
  const userAccountId = isMissingId(named) ? 0 : openPayer(session, named, 'see').userAccountId;
  const stripeInvoiceProduct = createInvoiceProduct(found.product, found.concession);
  if (TYPES_WITH_FREE_AMOUNT.includes(found.product.stripeProductTypeId)) {
    const asked = amount || stripeInvoiceProduct.cost;
    refuseUnless(isValidPrice(asked) && asked > 0, 'Please enter an amount');
    Object.assign(stripeInvoiceProduct, { cost: asked, costCash: asked });
  }
  const text = String(notes ?? '').slice(0, 2000);
  return { userAccountId, notes: text, stripeInvoiceProduct, product: found.product, price };
}

/**
 * Refuses an item that can’t be sold at this event. Members can only buy what the event offers. Managers can charge for
 * everything that is sold at events.
 */
function refuseUnlessSoldAtEvent({ product }: SaleLine, event: SellingEvent, isAsked: boolean): void {
  refuseUnless(isExistingEvent(event), 'This event has been deleted');
  const isOff = isCancelled(event) && isTicketOrFee(product.stripeProductTypeId);
  refuseUnless(!isOff, 'The event was cancelled, so there’s nothing to pay');
  refuseUnless(TYPES_SOLD_AT_EVENTS.includes(product.stripeProductTypeId), 'This isn’t sold at events');
  const isSold = event.stripeProductIds?.includes(product.stripeProductId);
  refuseUnless(isAsked || isSold, 'This isn’t sold at this event');
}

/**
 * Refuses an item that a guest from another team can’t be charged for. Guests only pay for what the event sells, or at
 * a match for fees and fines, and always at the club’s price.
 */
function refuseUnfairGuestCharge(
  { product, price, stripeInvoiceProduct }: SaleLine,
  event: SellingEvent,
): void {
  const { stripeProductId, stripeProductTypeId } = product;
  const isPlayers = event.eventType === 'Fixture' && TYPES_CHARGED_AT_MATCHES.includes(stripeProductTypeId);
  const isSold = isPlayers || event.stripeProductIds?.includes(stripeProductId);
  refuseUnless(isSold, 'This isn’t sold at this event');
  refuseUnless(stripeInvoiceProduct.cost === price.cost, 'People from other teams pay the club’s price');
}

/** Whether members may buy tickets for guests, who can also be other members. */
const canBuyForGuests = ({ product }: SaleLine, event?: SellingEvent): boolean =>
  !!event?.publishOptions?.allowGuests && product.stripeProductTypeId === ProductType.Ticket;

/** Whether a pass of an earlier season is still sold because of a future event. Newer passes replace it. */
function isPassForUpcomingEvent(product: Product, { world, club }: Session): boolean {
  if (product.stripeProductTypeId !== ProductType.Pass) return false;
  const { products } = shopOf(world)(club);
  const sells = ({ stripeProductIds = [] }: SellingEvent) =>
    stripeProductIds.includes(product.stripeProductId) &&
    withoutPreviousPasses(stripeProductIds.flatMap((id) => products.get(id) ?? [])).includes(product);
  return [...eventsOf(world)(club).values()].some(
    (event) => isExistingEvent(event) && isUpcoming(event) && sells(event),
  );
}

/** Refuses an item that members can’t buy for themselves, their dependants or guests. */
function refuseUnlessCanBuy(
  line: SaleLine,
  { event, clubSeasonId }: Pick<Sale, 'event' | 'clubSeasonId'>,
  session: Session,
): void {
  const { product, userAccountId } = line;
  const { world, club } = session;
  const { stripeProductTypeId, contactLabelIds, displayOptions } = product;
  refuseUnless(stripeProductTypeId !== ProductType.Fine, 'You can’t ask this member to pay');
  const shop = shopOf(world)(club);
  const season = shop.getSeason(product.clubSeasonId);
  const isRunning = !isArchivedSeason(season) || shop.currentSeason(false) === season;
  const isOpen = season.live && (isRunning || !!event || isPassForUpcomingEvent(product, session));
  const isSold = isOnSale(product) && (isOpen || season.clubSeasonId === clubSeasonId);
  refuseUnless(isSold, `“${product.title}” isn’t on sale at the moment`);
  const isGuest = canBuyForGuests(line, event);
  if (userAccountId <= 0 || (isGuest && !session.canActFor(userAccountId))) return;

  refuseUnless(session.canActFor(userAccountId), 'You can’t buy this for another member');
  const teams = new Set(withThoseBelow({ world, club }, contactLabelIds));
  const isOn = ({ roles, waiting }: Member) =>
    teams.has(waiting?.teamId ?? 0) ||
    // Guardians are only on the team for their children.
    roles.some(({ name, teamId }) => name !== 'Guardian' && teams.has(teamId));
  const buyer = world.membership(club, userAccountId);
  // People whom the club has declined can’t use most products, so they can’t buy them. Guests of members and buyers of
  // merchandise don’t have to be accepted.
  const isOut = isDeclined(world, buyer);
  const mayHave = !isOut || isGuest || TYPES_FOR_EVERYBODY.includes(stripeProductTypeId);
  refuseUnless(mayHave, 'The club has declined this person’s request');
  const isForFamily = TYPES_FOR_EVERYBODY.includes(stripeProductTypeId);
  const isMeant =
    !teams.size ||
    (isOut && isGuest) ||
    (!!buyer && isOn(buyer)) ||
    // Families can also buy merchandise for the team of one of their members.
    (isForFamily && world.members(club).some((one) => session.canActFor(one.userAccountId) && isOn(one)));
  refuseUnless(isMeant, 'This is for other teams');
  const age = ageOf(world.personIn(club, userAccountId)?.dob);
  const minimumAge = displayOptions?.minimumAge ?? -1;
  refuseUnless(
    minimumAge < 1 || age === 'Unknown' || age >= minimumAge,
    `This is for people aged ${minimumAge} or over`,
  );
}
