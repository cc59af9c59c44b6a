import { isCancelled, isExistingEvent, isUpcoming } from '@common/events';
import { isArchivedSeason, isOnSale, isTicketOrFee, withoutPreviousPasses } from '@common/invoices';
import { ageOf } from '@common/members';
import { isValidPrice } from '@common/money';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { InvoiceItem } from '@common/wire/payments/invoices';
import type { Concession, Product } from '@common/wire/payments/products';
import { withTeamsBelow } from '../../contacts/records';
import { isDeclined } from '../../contacts/state';
import { eventsOf } from '../../events/state';
import { refuseUnless, type Session, type UntrustedId } from '../../handlers';
import { isMissingId } from '../../record-access';
import type { Member } from '../../world';
import { ledgerOf } from '../invoices/ledger';
import { canRequestPaymentFor } from '../invoices/rights';
import { openPayer, openPrice } from '../record-access';
import { createInvoiceProduct, isExistingProduct, productName, shopOf } from './shop';

const TYPES_WITH_FREE_AMOUNT: number[] = [ProductType.Fine, ProductType.Donation];

/** Everybody can buy these products, even people whom the club has declined. */
const TYPES_FOR_EVERYBODY: number[] = [ProductType.Merchandise, ProductType.Donation];
const TYPES_SOLD_AT_EVENTS: number[] = [
  ProductType.MatchFee,
  ProductType.Ticket,
  ProductType.Pass,
  ProductType.Fine,
];
const TYPES_CHARGED_AT_MATCHES: number[] = [ProductType.MatchFee, ProductType.Fine];

const MAX_NOTES_LENGTH = 2000;

/** An item of a sale, with its product and current price. */
export interface SaleLine extends InvoiceItem {
  product: Product;
  price: Product | Concession;
}

/** An item that somebody wants to buy, or that an existing invoice contains. */
export interface RequestedItem {
  stripeInvoiceProductId: UntrustedId | number;
  /** The person who gets the item. For a guest, this is 0 or less. */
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
  payerId: number;
  event?: SellingEvent;
  /** If an existing invoice gets another product, the season of this invoice. */
  clubSeasonId?: number;
  /** Whether the manager of an event is charging people who are invited. */
  isEventManager?: boolean;
  /** The invoices that this sale replaces. */
  replacedInvoiceIds?: readonly number[];
}

/**
 * Checks whether the person may sell or buy these items, and returns them with their current prices. All prices on
 * invoices come from here.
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

  const { payerId, event, clubSeasonId, isEventManager = false } = sale;
  const buyerIds = lines.map(({ userAccountId }) => (userAccountId > 0 ? userAccountId : payerId));
  const canChargeMembers = canRequestPaymentFor(session, payerId, buyerIds);
  const canCharge = isEventManager || canChargeMembers;
  refuseUnless(canCharge || session.canActFor(payerId), 'You can’t ask this member to pay');
  // The manager of an event can charge guests from other teams, but only for some items and at the club’s prices. If
  // `guestEvent` is set, this is checked below.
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

/**
 * The highest number of fines for a guest at one event. Without a limit, a manager could charge guests from other teams
 * a fortune.
 */
const MAX_FINES_PER_GUEST = 5;

function refuseTooManyFines(
  lines: readonly SaleLine[],
  { payerId, event, replacedInvoiceIds = [] }: Sale & { event: SellingEvent },
  { world, club }: Session,
): void {
  const newFineCount = countFines(lines);
  if (!newFineCount) return;

  const otherInvoices = ledgerOf(world)(club).findInvoices(
    (invoice) =>
      invoice.eventFixtureId === event.eventFixtureId &&
      invoice.userAccountId === payerId &&
      !replacedInvoiceIds.includes(invoice.stripeInvoiceId),
  );
  const otherItems = otherInvoices.flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems);
  const fineCount = newFineCount + countFines(otherItems);
  refuseUnless(fineCount <= MAX_FINES_PER_GUEST, 'That’s too many fines for one event');
}

const countFines = (items: readonly InvoiceItem[]): number =>
  items.filter(({ stripeInvoiceProduct }) => stripeInvoiceProduct.stripeProductTypeId === ProductType.Fine)
    .length;

/** Finds the product and the current price of an item. The amount of a fine or a donation can be chosen. */
function createSaleLine(item: RequestedItem, session: Session): SaleLine {
  const { product, concession } = openPrice(session, item.stripeInvoiceProductId, 'see');
  const price = concession ?? product;
  const isOnSale = isExistingProduct(product) && isExistingProduct(price);
  // There may be several products in the basket, so the error names this one.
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
 * Refuses an item that can’t be sold at this event. Members can only buy what the event offers, but managers can also
 * charge for other things.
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
 * Managers may only charge guests from other teams for what the event offers, and at matches also for fees and fines.
 * The price must be the club’s own.
 */
function refuseUnfairGuestCharge(line: SaleLine, event: SellingEvent): void {
  const { product, price, stripeInvoiceProduct } = line;
  const isMatch = event.eventType === 'Fixture';
  const isChargedToPlayers = isMatch && TYPES_CHARGED_AT_MATCHES.includes(product.stripeProductTypeId);
  const isOffered = event.stripeProductIds?.includes(product.stripeProductId);
  refuseUnless(isChargedToPlayers || isOffered, 'This isn’t sold at this event');
  refuseUnless(stripeInvoiceProduct.cost === price.cost, 'People from other teams pay the club’s price');
}

/** Whether members can buy this item for guests of an event. */
function canBuyForGuests({ product }: SaleLine, event?: SellingEvent): boolean {
  const allowsGuests = !!event?.publishOptions?.allowGuests;
  return allowsGuests && product.stripeProductTypeId === ProductType.Ticket;
}

/**
 * Whether a pass from a past season is still sold. This is so if an upcoming event offers this pass, and no newer one.
 */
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

/** Refuses an item that a member can’t buy for this person. */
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

/**
 * Whether members can buy a product at the moment. If they change an existing invoice, `clubSeasonId` is its season.
 */
function isSoldNow(
  product: Product,
  { event, clubSeasonId }: Pick<Sale, 'event' | 'clubSeasonId'>,
  session: Session,
): boolean {
  const shop = shopOf(session.world)(session.club);
  const season = shop.getSeason(product.clubSeasonId);
  const isCurrentSeason =
    !isArchivedSeason(season) || shop.currentSeason({ includesDrafts: false }) === season;
  const isStillUsed = isCurrentSeason || !!event || isPassForUpcomingEvent(product, session);
  const isSeasonOpen = season.live && isStillUsed;
  const isSeasonOfInvoice = season.clubSeasonId === clubSeasonId;
  return isOnSale(product) && (isSeasonOpen || isSeasonOfInvoice);
}

/** Refuses a product that is only for other teams. Also refuses most products for people whom the club has declined. */
function refuseUnlessMeantFor(
  buyerId: number,
  product: Product,
  canBeGuest: boolean,
  session: Session,
): void {
  const { world, club } = session;
  const buyer = world.membership(club, buyerId);
  const wasDeclined = isDeclined(world, buyer);
  // People whom the club has declined can still buy merchandise, or come to an event as guests.
  const isForEverybody = TYPES_FOR_EVERYBODY.includes(product.stripeProductTypeId);
  const canHaveProduct = !wasDeclined || canBeGuest || isForEverybody;
  refuseUnless(canHaveProduct, 'The club has declined this person’s request');

  const teamIds = new Set(withTeamsBelow({ world, club }, product.contactLabelIds));
  const isForAllTeams = !teamIds.size;
  const isDeclinedGuest = wasDeclined && canBeGuest;
  if (isForAllTeams || isDeclinedGuest) return;

  const isBuyerOnTeam = !!buyer && isOnAnyTeam(buyer, teamIds);
  if (isBuyerOnTeam) return;

  // Merchandise for a team can also be bought by the families of its members.
  const family = world.members(club).filter(({ userAccountId }) => session.canActFor(userAccountId));
  const isFamilyOnTeam = family.some((member) => isOnAnyTeam(member, teamIds));
  refuseUnless(isForEverybody && isFamilyOnTeam, 'This is for other teams');
}

/**
 * Whether somebody is on one of these teams, or wants to join one. Guardians who are only there for their child don’t
 * count.
 */
function isOnAnyTeam({ roles, waiting }: Member, teamIds: ReadonlySet<number>): boolean {
  const wantsToJoin = teamIds.has(waiting?.teamId ?? 0);
  return wantsToJoin || roles.some(({ teamId, name }) => teamIds.has(teamId) && name !== 'Guardian');
}

function refuseIfTooYoung(buyerId: number, product: Product, { world, club }: Session): void {
  const minimumAge = product.displayOptions?.minimumAge ?? -1;
  const age = ageOf(world.personIn(club, buyerId)?.dob);
  const isOldEnough = minimumAge < 1 || age === 'Unknown' || age >= minimumAge;
  refuseUnless(isOldEnough, `This is for people aged ${minimumAge} or over`);
}
