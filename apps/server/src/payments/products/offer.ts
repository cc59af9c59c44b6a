import { isCancelled, isExistingEvent, isUpcoming } from '@common/events';
import { isArchivedSeason, isOnSale, isTicketOrFee, withoutPreviousPasses } from '@common/invoices';
import { ageOf } from '@common/members';
import { isValidPrice } from '@common/money';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { InvoiceItem } from '@common/wire/payments/invoices';
import type { Concession, Product } from '@common/wire/payments/products';
import { isDeclined } from '../../contacts/state';
import { eventsOf, withTeamsBelow } from '../../events/state';
import { refuseUnless, type Session, type UntrustedId } from '../../handlers';
import { isMissingId } from '../../record-access';
import type { Member } from '../../world';
import { ledgerOf } from '../invoices/ledger';
import { canRequestPaymentFor } from '../invoices/rights';
import { openPayer, openPrice } from '../record-access';
import { createInvoiceProduct, isExistingProduct, productName, shopOf } from './shop';

const TYPES_WITH_FREE_AMOUNT: number[] = [ProductType.Fine, ProductType.Donation];
/** People can buy these even if the club has declined them, or for a team of somebody else in their family. */
const TYPES_FOR_EVERYBODY: number[] = [ProductType.Merchandise, ProductType.Donation];
const TYPES_SOLD_AT_EVENTS: number[] = [
  ProductType.MatchFee,
  ProductType.Ticket,
  ProductType.Pass,
  ProductType.Fine,
];
const TYPES_CHARGED_AT_MATCHES: number[] = [ProductType.MatchFee, ProductType.Fine];

const MAX_NOTES_LENGTH = 2000;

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
  /** The id of the person who pays. */
  payer: number;
  /** The event at which the item is sold. */
  event?: SellingEvent;
  /** The season of the invoice that will contain the items. */
  clubSeasonId?: number;
  /** Whether a manager of the event is charging invited people. */
  isEventManager?: boolean;
  /** The ids of the invoices that this sale replaces. */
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
  const [firstLine, ...otherLines] = items.map((item) => createSaleLine(item, session));
  refuseUnless(firstLine, 'There is nothing to pay');
  const lines: [SaleLine, ...SaleLine[]] = [firstLine, ...otherLines];
  const isOnlyForTreasurers = lines.some(
    ({ product, price }) => product.treasurerProduct || price.treasurerProduct,
  );
  refuseUnless(session.canManagePayments || !isOnlyForTreasurers, 'Only treasurers can assign this');

  const { payer, event, clubSeasonId, isEventManager = false } = sale;
  const buyerIds = lines.map(({ userAccountId }) => (userAccountId > 0 ? userAccountId : payer));
  const canChargeMembers = canRequestPaymentFor(session, payer, buyerIds);
  const canCharge = isEventManager || canChargeMembers;
  refuseUnless(canCharge || session.canActFor(payer), 'You can’t ask this member to pay');
  // Managers of an event may only charge people from other teams for certain things.
  const guestEvent = isEventManager && !canChargeMembers ? event : undefined;

  for (const line of lines) {
    const isSameSeason = clubSeasonId === undefined || line.product.clubSeasonId === clubSeasonId;
    refuseUnless(session.canManagePayments || isSameSeason, 'This belongs to another season');
    if (event) {
      refuseUnlessSoldAtEvent(line, event, canCharge);
    }
    if (guestEvent) {
      refuseUnfairGuestCharge(line, guestEvent);
    }
    if (!canCharge) {
      refuseUnlessCanBuy(line, { event, clubSeasonId }, session);
    }
  }
  if (guestEvent) {
    refuseTooManyFines(lines, { ...sale, event: guestEvent }, session);
  }
  return lines;
}

/** How many fines a guest can get at one event, so that a manager of another team can’t charge them a fortune. */
const MAX_FINES_PER_GUEST = 5;

function refuseTooManyFines(
  lines: readonly SaleLine[],
  { payer, event, replaced = [] }: Sale & { event: SellingEvent },
  { world, club }: Session,
): void {
  const newFineCount = countFines(lines);
  if (!newFineCount) return;

  const otherInvoices = ledgerOf(world)(club).findInvoices(
    (invoice) =>
      invoice.eventFixtureId === event.eventFixtureId &&
      invoice.userAccountId === payer &&
      !replaced.includes(invoice.stripeInvoiceId),
  );
  const otherItems = otherInvoices.flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems);
  const fineCount = newFineCount + countFines(otherItems);
  refuseUnless(fineCount <= MAX_FINES_PER_GUEST, 'That’s too many fines for one event');
}

const countFines = (items: readonly InvoiceItem[]): number =>
  items.filter(({ stripeInvoiceProduct }) => stripeInvoiceProduct.stripeProductTypeId === ProductType.Fine)
    .length;

/** Finds the current price of an item, and the person who gets it. For a fine or donation, the amount can be chosen. */
function createSaleLine(item: RequestedItem, session: Session): SaleLine {
  const { product, concession } = openPrice(session, item.stripeInvoiceProductId, 'see');
  const price = concession ?? product;
  const isOnSale = isExistingProduct(product) && isExistingProduct(price);
  // Name the product, because there may be several in the basket.
  refuseUnless(isOnSale, `“${productName(product, concession)}” isn’t on sale at the moment`);
  const isGuest = isMissingId(item.userAccountId);
  const userAccountId = isGuest ? 0 : openPayer(session, item.userAccountId, 'see').userAccountId;
  const stripeInvoiceProduct = createInvoiceProduct(product, concession);
  if (TYPES_WITH_FREE_AMOUNT.includes(product.stripeProductTypeId)) {
    const amount = item.amount || stripeInvoiceProduct.cost;
    refuseUnless(isValidPrice(amount) && amount > 0, 'Please enter an amount');
    stripeInvoiceProduct.cost = amount;
    stripeInvoiceProduct.costCash = amount;
  }
  const notes = String(item.notes ?? '').slice(0, MAX_NOTES_LENGTH);
  return { userAccountId, notes, stripeInvoiceProduct, product, price };
}

/**
 * Refuses an item that can’t be sold at this event. Members can only buy what the event offers. Managers can charge for
 * everything that is sold at events.
 */
function refuseUnlessSoldAtEvent({ product }: SaleLine, event: SellingEvent, canCharge: boolean): void {
  const { stripeProductId, stripeProductTypeId } = product;
  refuseUnless(isExistingEvent(event), 'This event has been deleted');
  const isForCancelledEvent = isCancelled(event) && isTicketOrFee(stripeProductTypeId);
  refuseUnless(!isForCancelledEvent, 'The event was cancelled, so there’s nothing to pay');
  refuseUnless(TYPES_SOLD_AT_EVENTS.includes(stripeProductTypeId), 'This isn’t sold at events');
  const isOffered = event.stripeProductIds?.includes(stripeProductId);
  refuseUnless(canCharge || isOffered, 'This isn’t sold at this event');
}

/**
 * Refuses an item that a guest from another team can’t be charged for. Guests only pay for what the event sells, or at
 * a match for fees and fines, and always at the club’s price.
 */
function refuseUnfairGuestCharge(line: SaleLine, event: SellingEvent): void {
  const { product, price, stripeInvoiceProduct } = line;
  const isMatch = event.eventType === 'Fixture';
  const isChargedToPlayers = isMatch && TYPES_CHARGED_AT_MATCHES.includes(product.stripeProductTypeId);
  const isOffered = event.stripeProductIds?.includes(product.stripeProductId);
  refuseUnless(isChargedToPlayers || isOffered, 'This isn’t sold at this event');
  refuseUnless(stripeInvoiceProduct.cost === price.cost, 'People from other teams pay the club’s price');
}

/** Whether members may buy tickets for guests, who can also be other members. */
function canBuyForGuests({ product }: SaleLine, event?: SellingEvent): boolean {
  const allowsGuests = !!event?.publishOptions?.allowGuests;
  return allowsGuests && product.stripeProductTypeId === ProductType.Ticket;
}

/** Whether a pass of an earlier season is still sold because of a future event. Newer passes replace it. */
function isPassForUpcomingEvent(product: Product, { world, club }: Session): boolean {
  if (product.stripeProductTypeId !== ProductType.Pass) return false;

  const { products } = shopOf(world)(club);
  const sellsPass = ({ stripeProductIds = [] }: SellingEvent) => {
    if (!stripeProductIds.includes(product.stripeProductId)) return false;

    const soldProducts = stripeProductIds.flatMap((id) => products.get(id) ?? []);
    return withoutPreviousPasses(soldProducts).includes(product);
  };
  return [...eventsOf(world)(club).values()].some(
    (event) => isExistingEvent(event) && isUpcoming(event) && sellsPass(event),
  );
}

/** Refuses an item that members can’t buy for themselves, their dependants or guests. */
function refuseUnlessCanBuy(
  line: SaleLine,
  { event, clubSeasonId }: Pick<Sale, 'event' | 'clubSeasonId'>,
  session: Session,
): void {
  const { product, userAccountId: buyerId } = line;
  refuseUnless(product.stripeProductTypeId !== ProductType.Fine, 'You can’t ask this member to pay');
  const canBuyNow = isSoldNow(product, { event, clubSeasonId }, session);
  refuseUnless(canBuyNow, `“${product.title}” isn’t on sale at the moment`);
  const canBeGuest = canBuyForGuests(line, event);
  const isOwnFamily = session.canActFor(buyerId);
  const isGuest = buyerId <= 0 || (canBeGuest && !isOwnFamily);
  if (isGuest) return;

  refuseUnless(isOwnFamily, 'You can’t buy this for another member');
  refuseUnlessMeantFor(buyerId, product, canBeGuest, session);
  refuseIfTooYoung(buyerId, product, session);
}

/** Whether members can buy a product at the moment. `clubSeasonId` is the season of an invoice that they change. */
function isSoldNow(
  product: Product,
  { event, clubSeasonId }: Pick<Sale, 'event' | 'clubSeasonId'>,
  session: Session,
): boolean {
  const shop = shopOf(session.world)(session.club);
  const season = shop.getSeason(product.clubSeasonId);
  const isCurrentSeason =
    !isArchivedSeason(season) || shop.currentSeason({ includesDrafts: false }) === season;
  const isSeasonOpen =
    season.live && (isCurrentSeason || !!event || isPassForUpcomingEvent(product, session));
  return isOnSale(product) && (isSeasonOpen || season.clubSeasonId === clubSeasonId);
}

/** Refuses a product that is for other teams, or only for people whom the club has accepted. */
function refuseUnlessMeantFor(
  buyerId: number,
  product: Product,
  canBeGuest: boolean,
  session: Session,
): void {
  const { world, club } = session;
  const buyer = world.membership(club, buyerId);
  const wasDeclined = isDeclined(world, buyer);
  // People whom the club has declined can’t use most products, so they can’t buy them. Guests of members and buyers of
  // merchandise don’t have to be accepted.
  const isForEverybody = TYPES_FOR_EVERYBODY.includes(product.stripeProductTypeId);
  const canHaveProduct = !wasDeclined || canBeGuest || isForEverybody;
  refuseUnless(canHaveProduct, 'The club has declined this person’s request');

  const teamIds = new Set(withTeamsBelow({ world, club }, product.contactLabelIds));
  const isOnTeam = ({ roles, waiting }: Member) => {
    // Guardians are only on the team for their children.
    const ownRoles = roles.filter(({ name }) => name !== 'Guardian');
    return teamIds.has(waiting?.teamId ?? 0) || ownRoles.some(({ teamId }) => teamIds.has(teamId));
  };
  const isForAllTeams = !teamIds.size;
  const isDeclinedGuest = wasDeclined && canBeGuest;
  if (isForAllTeams || isDeclinedGuest || (buyer && isOnTeam(buyer))) return;

  // Families can also buy merchandise for the team of one of their members.
  const family = world.members(club).filter(({ userAccountId }) => session.canActFor(userAccountId));
  refuseUnless(isForEverybody && family.some(isOnTeam), 'This is for other teams');
}

function refuseIfTooYoung(buyerId: number, product: Product, { world, club }: Session): void {
  const minimumAge = product.displayOptions?.minimumAge ?? -1;
  const age = ageOf(world.personIn(club, buyerId)?.dob);
  const isOldEnough = minimumAge < 1 || age === 'Unknown' || age >= minimumAge;
  refuseUnless(isOldEnough, `This is for people aged ${minimumAge} or over`);
}
