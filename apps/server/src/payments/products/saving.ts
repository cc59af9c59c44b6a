import { MAX_INSTALMENTS } from '@common/invoices';
import { isValidPrice } from '@common/money';
import type { ClubMedia } from '@common/wire/media';
import type {
  Concession,
  ConcessionType,
  Price,
  Product,
  SentConcession,
  SentProduct,
} from '@common/wire/payments/products';
import { productWriters } from '@common/writers';
import {
  type HandlerRequest,
  refuseUnless,
  type Session,
  type UntrustedId,
  type WithUntrustedIds,
} from '../../handlers';
import { isMissingId, matchesId } from '../../record-access';
import { mediaOf } from '../../shared/media';
import { isValidTimestamp } from '../../values';
import { allowedChanges } from '../../writing';
import { clubAccountsOf } from '../accounts/club-accounts';
import { openConcessionType, openProduct } from '../record-access';
import { productTypes } from './demo';
import {
  createInvoiceProduct,
  isExistingProduct,
  isRequiredMembership,
  productName,
  type Shop,
  shopOf,
} from './shop';

const INSTALMENT_PERIODS: Product['instalmentPeriodType'][] = ['DAYS', 'WEEKS', 'MONTHS', 'YEARS'];
/** Two instalments must be less than 400 days, weeks, months or years apart. */
const INSTALMENT_PERIOD_LIMIT = 400;

/** The app recognises this error by its text, which the live server takes from its database. */
const TITLE_TAKEN_MESSAGE = 'duplicate key value violates unique constraint "stripe_product_title_sk"';

export function saveProduct(request: HandlerRequest<'saveStripeProduct'>, session: Session): Product {
  const { stripeProduct: sentProduct, concessions: sentConcessions, clubMediaIds } = request;
  const shop = shopOf(session.world)(session.club);
  const existingProduct = findExistingProduct(sentProduct, session);
  const previousProduct = existingProduct ?? createBlankProduct(shop);
  const product: Product = { ...previousProduct, ...editableFields(sentProduct) };
  product.title = (sentProduct.title ?? previousProduct.title).trim();
  // A new product costs the same in cash, unless the club has set another price.
  const defaultCashPrice = existingProduct ? existingProduct.costCash : product.cost;
  product.costCash = sentProduct.costCash ?? defaultCashPrice;
  checkProduct(product, previousProduct, shop);
  if (isRequiredMembership(product) && !hasRequiredDueDate(product)) {
    product.requiredDueDate = findSharedDueDate(product, shop);
  }

  product.stripeProductId = existingProduct?.stripeProductId ?? shop.nextProductId();
  const changedConcessions = sentConcessions.map((sent) => createConcession(session, product, sent));
  const changedIds = new Set(changedConcessions.map(({ stripeProductId }) => stripeProductId));
  const otherConcessions = previousProduct.concessionaryProducts.filter(
    ({ stripeProductId }) => !changedIds.has(stripeProductId),
  );
  product.concessionaryProducts = [...otherConcessions, ...changedConcessions];
  product.clubMedias = findLibraryPictures(clubMediaIds, session);
  renewChangedPriceIds(shop, product, existingProduct);
  if (existingProduct) {
    rememberReducedPrices(existingProduct, product, session);
  }
  shop.products.set(product.stripeProductId, product);
  return product;
}

/**
 * Finds the existing product that the person has edited. Refuses the request if somebody else has deleted the product
 * or changed its price meanwhile.
 */
function findExistingProduct(
  { stripeProductId, currentStripeInvoiceProductId }: WithUntrustedIds<SentProduct>,
  session: Session,
): Product | undefined {
  if (isMissingId(stripeProductId)) return undefined;

  const product = openProduct(session, stripeProductId, 'see');
  refuseUnless(isExistingProduct(product), 'This product was deleted');
  // Whether the price is still the one that the person saw when they opened the product.
  const hasSeenPrice =
    isMissingId(currentStripeInvoiceProductId) ||
    matchesId(currentStripeInvoiceProductId, product.currentStripeInvoiceProductId);
  refuseUnless(hasSeenPrice, `Somebody has just changed “${product.title}”. Please check it again.`);
  return product;
}

function checkProduct(product: Product, previousProduct: Product, shop: Shop): void {
  const { title, clubSeasonId, stripeProductTypeId, vat } = product;
  refuseUnless(title, 'A product needs a title');
  const hasKnownType = productTypes.some((type) => type.stripeProductTypeId === stripeProductTypeId);
  refuseUnless(hasKnownType, 'We can’t find this kind of product');
  refuseUnless(shop.seasons.has(clubSeasonId), 'We can’t find this season');
  const isTitleTaken = shop.findByTitle(title, clubSeasonId, previousProduct.stripeProductId);
  refuseUnless(!isTitleTaken, TITLE_TAKEN_MESSAGE);
  refuseUnless(vat >= 0 && vat < 1, 'The rate of the tax is wrong');
  checkInstalments(product);
  checkTeams(product, previousProduct, shop);
  checkPrices(product);
  checkReceivingAccounts(shop, product, previousProduct);
}

function checkInstalments(product: Product): void {
  const { instalmentCount, instalmentPeriod, instalmentPeriodType, displayOptions } = product;
  const isValidCount =
    Number.isInteger(instalmentCount) && instalmentCount > 0 && instalmentCount <= MAX_INSTALMENTS;
  refuseUnless(isValidCount, 'The number of instalments is wrong');
  const dates = [
    product.availableFromTimestamp,
    product.availableUntilTimestamp,
    product.paymentDueDateTimestamp ?? -1,
    ...(displayOptions?.fixedInstalmentDates ?? []),
  ];
  const isValidPeriod =
    instalmentPeriod < INSTALMENT_PERIOD_LIMIT && INSTALMENT_PERIODS.includes(instalmentPeriodType);
  refuseUnless(dates.every(isValidTimestamp) && isValidPeriod, 'This isn’t a valid date');
}

function checkTeams(product: Product, previousProduct: Product, shop: Shop): void {
  const teamIdsOf = ({ contactLabelIds, boughtContactLabelIds = [] }: Product) => [
    ...contactLabelIds,
    ...boughtContactLabelIds,
  ];
  const teamIdsOfClub = shop.world.teamsOf(shop.club).map(({ teamId }) => teamId);
  // A product keeps its deleted teams, because a product without teams would be for everybody.
  const allowedIds = new Set([...teamIdsOfClub, ...teamIdsOf(previousProduct)]);
  const hasOnlyAllowedTeams = teamIdsOf(product).every((id) => allowedIds.has(id));
  refuseUnless(hasOnlyAllowedTeams, 'We can’t find this team');
}

const hasRequiredDueDate = ({ requiredDueDate = -1 }: Product) => requiredDueDate > 0;

/**
 * Finds the day until which members have to pay for a required membership. It is the same for all required memberships
 * of a season.
 */
function findSharedDueDate({ clubSeasonId }: Product, shop: Shop): number | undefined {
  const membership = shop
    .productsOfSeason(clubSeasonId)
    .find((other) => isExistingProduct(other) && isRequiredMembership(other) && hasRequiredDueDate(other));
  return membership?.requiredDueDate;
}

/** Finds the requested pictures in the club’s library. Leaves out those of other clubs. */
export function findLibraryPictures(
  requestedIds: readonly UntrustedId[],
  { world, clubRecord }: Session,
): ClubMedia[] {
  const clubPictures = [...mediaOf(world).values()].filter(
    ({ dravoVoucherId }) => dravoVoucherId === clubRecord.dravoVoucherId,
  );
  return requestedIds.flatMap((id, orderIndex) => {
    const picture = clubPictures.find(({ clubMediaId }) => matchesId(id, clubMediaId));
    return picture ? { ...picture, orderIndex } : [];
  });
}

/**
 * Checks the accounts that receive the money for a product. An account can only be replaced if it is no longer active.
 */
function checkReceivingAccounts(shop: Shop, product: Product, previousProduct: Product): void {
  const { cardAccounts, debitAccounts } = clubAccountsOf(shop.world).ofClub(shop.club);
  const activeCardAccounts = cardAccounts.filter(({ deletedTimestamp }) => deletedTimestamp === -1);
  const activeDebitAccounts = debitAccounts.filter(({ deleted, active }) => deleted < 1 && active);
  const activeIds = {
    stripeConnectedAccountId: activeCardAccounts.map((account) => account.stripeConnectedAccountId),
    goCardlessAccountId: activeDebitAccounts.map((account) => account.goCardlessAccountId),
  };
  for (const field of ['stripeConnectedAccountId', 'goCardlessAccountId'] as const) {
    const newId = product[field] ?? 0;
    const previousId = previousProduct[field] ?? 0;
    if (newId === previousId) continue;

    const canChange = !activeIds[field].includes(previousId);
    refuseUnless(canChange, 'You can’t change this account while it’s still active');
    refuseUnless(!newId || activeIds[field].includes(newId), 'The club has no such account');
  }
}

function createBlankProduct(shop: Shop): Product {
  return {
    stripeProductId: -1,
    stripeProductTypeId: 0,
    title: '',
    displayName: null,
    description: '',
    clubSeasonId: shop.currentSeason({ includesDrafts: true })?.clubSeasonId ?? -1,
    currency: shop.world.clubs.get(shop.club)?.currency.toLowerCase() ?? 'gbp',
    cost: 0,
    costCash: 0,
    vat: 0,
    instalmentCount: 1,
    instalmentCost: 0,
    instalmentPeriod: -1,
    instalmentPeriodType: 'MONTHS',
    availableFromTimestamp: -1,
    availableUntilTimestamp: -1,
    treasurerProduct: false,
    contactLabelIds: [],
    boughtContactLabelIds: [],
    concessionaryProducts: [],
    displayOptions: null,
    currentStripeInvoiceProductId: -1,
    createdTimestamp: Date.now(),
    deletedTimestamp: -1,
  };
}

/** Selects the fields of a product that people may change. The server sets all others. */
function editableFields({ displayname, ...sentFields }: WithUntrustedIds<SentProduct>): Partial<Product> {
  const fields = { ...sentFields, displayName: displayname?.trim() || null } as Partial<Product>;
  // The caller has already checked that the person may edit products.
  const mayEdit = () => true;
  const allowedFields = allowedChanges(fields, productWriters, mayEdit);
  const definedFields = Object.entries(allowedFields).filter(([, value]) => value !== undefined);
  return Object.fromEntries(definedFields);
}

/** Creates or changes a lower price or a size of a product. Fields that the app hasn’t sent keep their values. */
function createConcession(
  session: Session,
  product: Product,
  sentConcession: WithUntrustedIds<SentConcession>,
): Concession {
  const shop = shopOf(session.world)(session.club);
  const existingConcession = product.concessionaryProducts.find(({ stripeProductId }) =>
    matchesId(sentConcession.stripeProductId, stripeProductId),
  );
  refuseUnless(
    existingConcession || isMissingId(sentConcession.stripeProductId),
    'We can’t find this concession',
  );
  const type = findConcessionType(session, sentConcession, existingConcession);
  const cost = sentConcession.cost ?? existingConcession?.cost ?? product.cost;
  const instalmentCashPrice = sentConcession.instalmentCostCash ?? sentConcession.instalmentCost;
  const concession: Concession = {
    stripeProductId: existingConcession?.stripeProductId ?? shop.nextProductId(),
    baseProductId: product.stripeProductId,
    title: type.concessionType,
    displayName: sentConcession.displayname?.trim() || null,
    description: sentConcession.description ?? existingConcession?.description ?? '',
    accountsReference: sentConcession.accountsReference ?? existingConcession?.accountsReference,
    cost,
    costCash: sentConcession.costCash ?? existingConcession?.costCash ?? cost,
    instalmentCost: sentConcession.instalmentCost ?? existingConcession?.instalmentCost ?? 0,
    instalmentCostCash: instalmentCashPrice ?? existingConcession?.instalmentCostCash ?? 0,
    treasurerProduct: sentConcession.treasurerProduct ?? existingConcession?.treasurerProduct ?? false,
    boughtContactLabelIds:
      existingTeamIds(sentConcession.boughtContactLabelIds, shop) ??
      existingConcession?.boughtContactLabelIds,
    displayOptions: sentConcession.displayOptions ?? existingConcession?.displayOptions ?? null,
    currentStripeInvoiceProductId: existingConcession?.currentStripeInvoiceProductId ?? -1,
    deletedTimestamp: existingConcession?.deletedTimestamp ?? -1,
    concession: type,
  };
  checkPrices(concession);
  return concession;
}

/**
 * Finds the type of a lower price, such as the one for students. If the person has entered a new name, creates another
 * type.
 */
function findConcessionType(
  session: Session,
  sentConcession: WithUntrustedIds<SentConcession>,
  existingConcession: Concession | undefined,
): Concession['concession'] {
  if (!existingConcession) return findOrCreateConcessionType(session, sentConcession);

  const { stripeConcessionId, concessionType } = existingConcession.concession;
  const sentName = sentConcession.concessionType?.trim() ?? '';
  // The app sends only the name of a type that the club has deleted. A price can keep such a type.
  const keepsName = sentName === '' || sentName === concessionType;
  const isSameType = matchesId(sentConcession.stripeConcessionId, stripeConcessionId) || keepsName;
  return isSameType ? existingConcession.concession : findOrCreateConcessionType(session, sentConcession);
}

/** Finds or creates a type of lower price, such as the one for students. All products of the club share these types. */
function findOrCreateConcessionType(
  session: Session,
  sentConcession: WithUntrustedIds<SentConcession>,
): Concession['concession'] {
  const shop = shopOf(session.world)(session.club);
  const name = sentConcession.concessionType?.trim();
  const hasSameName = ({ concessionType, deleted = -1 }: ConcessionType) =>
    concessionType === name && deleted <= 0;
  const existingType = isMissingId(sentConcession.stripeConcessionId)
    ? [...shop.concessions.values()].find(hasSameName)
    : openConcessionType(session, sentConcession.stripeConcessionId, 'see');
  if (existingType) {
    const { stripeConcessionId, concessionType } = existingType;
    return { stripeConcessionId, concessionType };
  }

  refuseUnless(name, 'A concession needs a name');
  const newType = { stripeConcessionId: shop.nextConcessionTypeId(), concessionType: name };
  shop.concessions.set(newType.stripeConcessionId, { ...newType, deleted: -1 });
  return newType;
}

/**
 * Returns the requested teams, without those that the club doesn’t have. Returns undefined if the request contains no
 * list.
 */
function existingTeamIds(
  requestedIds: readonly UntrustedId[] | undefined,
  { world, club }: Shop,
): number[] | undefined {
  if (!requestedIds) return undefined;

  const teamIds = world.teamsOf(club).map(({ teamId }) => teamId);
  return teamIds.filter((teamId) => requestedIds.some((id) => matchesId(id, teamId)));
}

function checkPrices({ cost, costCash, instalmentCost = 0, instalmentCostCash = 0 }: Price): void {
  refuseUnless(
    [cost, costCash, instalmentCost, instalmentCostCash].every(isValidPrice),
    'Invalid value for Cost: please enter an amount of 0 or more, with two decimals at most',
  );
}

/** Gives a price a new id if it has changed. Existing invoices keep the old price with its id. */
function renewChangedPriceIds(shop: Shop, product: Product, previousProduct: Product | undefined): void {
  const hasSamePrice = !!previousProduct && isSamePrice([previousProduct], [product]);
  if (!hasSamePrice) {
    rememberFormerPrice(shop, previousProduct);
    product.currentStripeInvoiceProductId = shop.nextPriceId();
  }
  product.concessionaryProducts = product.concessionaryProducts.map((concession) =>
    renewChangedConcessionId([product, concession], previousProduct, shop),
  );
}

/** Gives a lower price a new id if the price has changed. A new lower price also gets an id here. */
function renewChangedConcessionId(
  [product, concession]: [Product, Concession],
  previousProduct: Product | undefined,
  shop: Shop,
): Concession {
  const previousConcession = previousProduct?.concessionaryProducts.find(
    ({ stripeProductId }) => stripeProductId === concession.stripeProductId,
  );
  if (previousProduct && previousConcession) {
    const isUnchanged = isSamePrice([previousProduct, previousConcession], [product, concession]);
    if (isUnchanged) return concession;

    rememberFormerPrice(shop, previousProduct, previousConcession);
  }
  return { ...concession, currentStripeInvoiceProductId: shop.nextPriceId() };
}

/** Stores who has reduced the price of a product, or added a lower one. */
function rememberReducedPrices(previousProduct: Product, product: Product, { world, club, userId }: Session) {
  const previousPrices: Price[] = [previousProduct, ...previousProduct.concessionaryProducts];
  for (const price of [product, ...product.concessionaryProducts]) {
    const previousPrice = previousPrices.find((other) => other.stripeProductId === price.stripeProductId);
    const { cost } = previousPrice ?? previousProduct;
    if (price.cost < cost) {
      const reduction = { userId, time: Date.now() };
      shopOf(world)(club).reducedPrices.set(price.currentStripeInvoiceProductId, reduction);
    }
  }
}

type ProductPrice = [product: Product, concession?: Concession];

/**
 * Whether two prices are the same. This compares everything that an invoice contains, except for the id of the price.
 */
function isSamePrice(price: ProductPrice, otherPrice: ProductPrice): boolean {
  const contentWithoutPriceId = ([product, concession]: ProductPrice) =>
    JSON.stringify({ ...createInvoiceProduct(product, concession), stripeInvoiceProductId: 0 });
  return contentWithoutPriceId(price) === contentWithoutPriceId(otherPrice);
}

/**
 * Stores the name of a product whose price has changed. If somebody still has the old price in their basket, the error
 * message can name the product.
 */
function rememberFormerPrice(shop: Shop, product: Product | undefined, concession?: Concession): void {
  if (!product) return;

  const { currentStripeInvoiceProductId: priceId } = concession ?? product;
  if (priceId > 0) {
    shop.formerPriceTitles.set(priceId, productName(product, concession));
  }
}
