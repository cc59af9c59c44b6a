import { MAX_INSTALMENTS } from '@common/invoices';
import { isValidPrice } from '@common/money';
import type { ClubMedia } from '@common/wire/media';
import type { Concession, Price, Product, SentConcession, SentProduct } from '@common/wire/payments/products';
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

/** The app recognises this error by the text of the database. */
const TITLE_TAKEN_MESSAGE = 'duplicate key value violates unique constraint "stripe_product_title_sk"';

export function saveProduct(request: HandlerRequest<'saveStripeProduct'>, session: Session): Product {
  const { stripeProduct: sent, concessions, clubMediaIds } = request;
  const shop = shopOf(session.world)(session.club);
  const known = isMissingId(sent.stripeProductId)
    ? undefined
    : openProduct(session, sent.stripeProductId, 'see');
  refuseUnless(!known || isExistingProduct(known), 'This product was deleted');
  // Somebody else may have changed the price since the person opened the product.
  const isSeen =
    !known ||
    isMissingId(sent.currentStripeInvoiceProductId) ||
    matchesId(sent.currentStripeInvoiceProductId, known.currentStripeInvoiceProductId);
  refuseUnless(isSeen, `Somebody has just changed “${known?.title}”. Please check it again.`);
  const before = known ?? createBlankProduct(shop);
  const product: Product = { ...before, ...editableFields(sent), title: (sent.title ?? before.title).trim() };
  product.costCash = sent.costCash ?? (known ? before.costCash : product.cost);
  refuseUnless(product.title, 'A product needs a title');
  refuseUnless(
    productTypes.some(({ stripeProductTypeId }) => stripeProductTypeId === product.stripeProductTypeId),
    'We can’t find this kind of product',
  );
  shop.getSeason(product.clubSeasonId);
  const { title, clubSeasonId, instalmentCount, vat } = product;
  refuseUnless(!shop.findByTitle(title, clubSeasonId, before.stripeProductId), TITLE_TAKEN_MESSAGE);
  refuseUnless(vat >= 0 && vat < 1, 'The rate of the tax is wrong');
  const isPlan =
    Number.isInteger(instalmentCount) && instalmentCount > 0 && instalmentCount <= MAX_INSTALMENTS;
  refuseUnless(isPlan, 'The number of instalments is wrong');
  const { availableFromTimestamp, availableUntilTimestamp, paymentDueDateTimestamp = -1 } = product;
  const times = [availableFromTimestamp, availableUntilTimestamp, paymentDueDateTimestamp];
  const days = product.displayOptions?.fixedInstalmentDates ?? [];
  const isPeriod =
    product.instalmentPeriod < 400 && INSTALMENT_PERIODS.includes(product.instalmentPeriodType);
  refuseUnless([...times, ...days].every(isValidTimestamp) && isPeriod, 'This isn’t a valid date');
  const named = [...before.contactLabelIds, ...(before.boughtContactLabelIds ?? [])];
  // Deleted teams stay in the list. If it became empty, the product would be for everybody.
  const teams = new Set([...shop.world.teamsOf(shop.club).map(({ teamId }) => teamId), ...named]);
  const labelIds = [...product.contactLabelIds, ...(product.boughtContactLabelIds ?? [])];
  refuseUnless(
    labelIds.every((id) => teams.has(id)),
    'We can’t find this team',
  );
  checkPrices(product);
  checkReceivingAccounts(shop, product, before);
  // All memberships that a season requires have the same due date.
  if (isRequiredMembership(product) && !hasRequiredDueDate(product)) {
    const others = shop
      .productsOfSeason(clubSeasonId)
      .filter((other) => isExistingProduct(other) && isRequiredMembership(other));
    product.requiredDueDate = others.find(hasRequiredDueDate)?.requiredDueDate;
  }

  product.stripeProductId = known?.stripeProductId ?? shop.nextProductId();
  const rows = concessions.map((row) => createConcession(session, product, row));
  const listed = new Set(rows.map(({ stripeProductId }) => stripeProductId));
  const others = before.concessionaryProducts.filter(({ stripeProductId }) => !listed.has(stripeProductId));
  product.concessionaryProducts = [...others, ...rows];
  product.clubMedias = findLibraryPictures(clubMediaIds, session);
  renewChangedPriceIds(shop, product, known);
  shop.products.set(product.stripeProductId, product);
  return product;
}

const hasRequiredDueDate = ({ requiredDueDate = -1 }: Product) => requiredDueDate > 0;

/** Finds pictures in the club’s library. */
export function findLibraryPictures(
  ids: readonly UntrustedId[],
  { world, clubRecord }: Session,
): ClubMedia[] {
  const own = [...mediaOf(world).values()].filter(
    ({ dravoVoucherId }) => dravoVoucherId === clubRecord.dravoVoucherId,
  );
  return ids.flatMap((id, orderIndex) => {
    const item = own.find(({ clubMediaId }) => matchesId(id, clubMediaId));
    return item ? { ...item, orderIndex } : [];
  });
}

/**
 * Checks the accounts that receive the money. They must belong to the club, and can only be changed if the previous
 * account no longer exists.
 */
function checkReceivingAccounts(shop: Shop, product: Product, before: Product): void {
  const { cardAccounts, debitAccounts } = clubAccountsOf(shop.world).ofClub(shop.club);
  const live = {
    stripeConnectedAccountId: cardAccounts.flatMap((one) =>
      one.deletedTimestamp === -1 ? one.stripeConnectedAccountId : [],
    ),
    goCardlessAccountId: debitAccounts.flatMap((one) =>
      one.deleted < 1 && one.active ? one.goCardlessAccountId : [],
    ),
  };
  for (const kind of ['stripeConnectedAccountId', 'goCardlessAccountId'] as const) {
    const [wanted = 0, known = 0] = [product[kind], before[kind]];
    if (wanted === known) continue;
    refuseUnless(!live[kind].includes(known), 'You can’t change this account while it’s still active');
    refuseUnless(!wanted || live[kind].includes(wanted), 'The club has no such account');
  }
}

function createBlankProduct(shop: Shop): Product {
  return {
    stripeProductId: -1,
    stripeProductTypeId: 0,
    title: '',
    displayName: null,
    description: '',
    clubSeasonId: shop.currentSeason(true)?.clubSeasonId ?? -1,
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

/** Selects the fields that people may change. The server sets all others. */
function editableFields({ displayname, ...sent }: WithUntrustedIds<SentProduct>): Partial<Product> {
  const fields = { ...sent, displayName: displayname?.trim() || null } as Partial<Product>;
  // The caller has already checked that the person may edit products.
  const own = allowedChanges(fields, productWriters, () => true);
  return Object.fromEntries(Object.entries(own).filter(([, value]) => value !== undefined));
}

function createConcession(
  session: Session,
  product: Product,
  sent: WithUntrustedIds<SentConcession>,
): Concession {
  const shop = shopOf(session.world)(session.club);
  const known = product.concessionaryProducts.find(({ stripeProductId }) =>
    matchesId(sent.stripeProductId, stripeProductId),
  );
  refuseUnless(known || isMissingId(sent.stripeProductId), 'We can’t find this concession');
  // If the club has deleted the type of this price, the app only knows its name. The price keeps it.
  const { stripeConcessionId: typeId, concessionType: type = '' } = sent;
  const isSame =
    known &&
    (matchesId(typeId, known.concession.stripeConcessionId) ||
      [known.concession.concessionType, ''].includes(type.trim()));
  const concession = isSame ? known.concession : findOrCreateConcessionType(session, sent);
  const { cost = known?.cost ?? product.cost, displayname } = sent;
  const row: Concession = {
    stripeProductId: known?.stripeProductId ?? shop.nextProductId(),
    baseProductId: product.stripeProductId,
    title: concession.concessionType,
    displayName: displayname?.trim() || null,
    description: sent.description ?? known?.description ?? '',
    accountsReference: sent.accountsReference ?? known?.accountsReference,
    cost,
    costCash: sent.costCash ?? known?.costCash ?? cost,
    instalmentCost: sent.instalmentCost ?? known?.instalmentCost ?? 0,
    instalmentCostCash: sent.instalmentCostCash ?? sent.instalmentCost ?? known?.instalmentCostCash ?? 0,
    treasurerProduct: sent.treasurerProduct ?? known?.treasurerProduct ?? false,
    boughtContactLabelIds: existingTeamIds(sent.boughtContactLabelIds, shop) ?? known?.boughtContactLabelIds,
    displayOptions: sent.displayOptions ?? known?.displayOptions ?? null,
    currentStripeInvoiceProductId: known?.currentStripeInvoiceProductId ?? -1,
    deletedTimestamp: known?.deletedTimestamp ?? -1,
    concession,
  };
  checkPrices(row);
  return row;
}

/**
 * Finds or creates the type of a lower price. Types belong to the whole club, so one with the same name is used again.
 */
function findOrCreateConcessionType(
  session: Session,
  { stripeConcessionId, concessionType }: WithUntrustedIds<SentConcession>,
) {
  const shop = shopOf(session.world)(session.club);
  const name = concessionType?.trim();
  const known = isMissingId(stripeConcessionId)
    ? [...shop.concessions.values()].find(
        (type) => type.concessionType === name && !((type.deleted ?? -1) > 0),
      )
    : openConcessionType(session, stripeConcessionId, 'see');
  if (known) return { stripeConcessionId: known.stripeConcessionId, concessionType: known.concessionType };

  refuseUnless(name, 'A concession needs a name');
  const added = { stripeConcessionId: 100 + shop.world.nextId('stripeConcession'), concessionType: name };
  shop.concessions.set(added.stripeConcessionId, { ...added, deleted: -1 });
  return added;
}

const existingTeamIds = (
  ids: readonly UntrustedId[] | undefined,
  { world, club }: Shop,
): number[] | undefined =>
  ids && world.teamsOf(club).flatMap(({ teamId }) => (ids.some((id) => matchesId(id, teamId)) ? teamId : []));

function checkPrices(price: Price) {
  const { cost, costCash, instalmentCost = 0, instalmentCostCash = 0 } = price;
  refuseUnless(
    [cost, costCash, instalmentCost, instalmentCostCash].every(isValidPrice),
    'Invalid value for Cost: please enter an amount of 0 or more, with two decimals at most',
  );
}

/** Gives changed prices a new id. Existing invoices keep the old one. */
function renewChangedPriceIds(shop: Shop, product: Product, known: Product | undefined) {
  const said = (of: Product | undefined, row?: Concession) =>
    of && JSON.stringify({ ...createInvoiceProduct(of, row), stripeInvoiceProductId: 0 });
  const renewed = (of: Product | undefined, row?: Concession) => {
    const { currentStripeInvoiceProductId: id = -1 } = row ?? of ?? {};
    if (of && id > 0) {
      shop.formerPriceTitles.set(id, productName(of, row));
    }
    return shop.nextPriceId();
  };
  const isSame = said(known) === said(product);
  if (!isSame) {
    product.currentStripeInvoiceProductId = renewed(known);
  }
  product.concessionaryProducts = product.concessionaryProducts.map((row) => {
    const old = known?.concessionaryProducts.find(
      ({ stripeProductId }) => stripeProductId === row.stripeProductId,
    );
    const stays = old && said(known, old) === said(product, row);
    return stays ? row : { ...row, currentStripeInvoiceProductId: renewed(old && known, old) };
  });
}
