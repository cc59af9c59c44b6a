/*
 * Turns the sections of a season into a header and rows of plain cells, ready to be written to a
 * spreadsheet. The header is sized first, from the product with the most active concessions, and
 * each row is then put together from small functions that return a fixed number of cells. Header
 * and cells are matched by position alone, so both must change together. Formatting of teams and
 * dates is left to the caller.
 */
import type { Concession, Product, ProductTypeRecord } from '@common/wire/payments/products';
import { isActiveConcession } from './concession-rows';
import { type ProductSection, typeBySection } from './product-sections';

/**
 * A value that doesn't apply is an empty string rather than a left-out cell, so that the cells
 * after it keep their column.
 */
type Cell = string | number;

/** The name of each product type, as it is shown in the first column. */
const typeLabels: Record<ProductTypeRecord['key'], string> = {
  matchfee: 'Match Fee',
  membership: 'Membership',
  ticket: 'Ticket',
  fixed: 'Fixed',
  fine: 'Fine',
  donation: 'Donation',
  pass: 'Pass',
};

/**
 * The order must match `createProductRow`: eight cells of its own, five for instalments, three for
 * accounts and auto pay, four for teams and ten for display, which makes 30.
 */
const productColumns = [
  'Product Type',
  'Title',
  'Treasurer Only',
  'Description',
  'Price',
  'VAT',
  'No of Concessions',
  'Cash Price',
  'Installments',
  'Installment Price',
  'Installment Type',
  'Installment Interval',
  'Installment Unit',
  'Auto Pay',
  'Xero Account Code',
  'Acc. Reference',
  'Group/Teams Applicable',
  'Required if in team',
  'Join Group/Team on Purchase',
  'Choices Req. Min./Max',
  'Available From',
  'Available To',
  'Product images',
  'Display Name',
  'Minimum Age',
  'Promo. Payments',
  'Promo. Membership',
  'Promo. Checkout',
  'Promo. Newsfeed',
  'Promo. Webshop',
];

export interface TableFormatters {
  /** Joins the names of teams to one text. */
  formatTeams: (ids: number[] | undefined) => string;
  /**
   * Called only for times above zero; other times become an empty cell.
   */
  formatDate: (time: number) => string;
}

/**
 * Creates a spreadsheet of everything that is sold in a season, with a row for each product and seven columns for each
 * concession.
 */
export function createProductsTable(sections: readonly ProductSection[], formatters: TableFormatters) {
  const products = sections.flatMap(({ allProducts }) => allProducts);
  const concessionCounts = products.map((product) => getActiveConcessions(product).length);
  // The 0 covers a season without products, for which `Math.max` would otherwise return minus
  // infinity.
  const maxConcessionCount = Math.max(0, ...concessionCounts);
  const header = [...productColumns];
  for (let number = 1; number <= maxConcessionCount; number++) {
    header.push(...getConcessionColumns(number));
  }
  const rows = sections.flatMap(({ key, allProducts }) => {
    // The label comes from the section and not from the product, for example merchandise, then
    // "fixed", then "Fixed". As each section has its own type, a product gets one row.
    const typeLabel = typeLabels[typeBySection[key]];
    return allProducts.map((product) => createProductRow(typeLabel, product, formatters));
  });
  return { header, rows };
}

const getActiveConcessions = ({ concessionaryProducts }: Product) =>
  concessionaryProducts.filter(isActiveConcession);

function getConcessionColumns(number: number): string[] {
  // In the last column the number stands before "Price", as in "Concession Installment 2 Price",
  // so it can't be made with the others. The order must match `createConcessionCells`.
  const names = ['Name', 'Treasurer Only', 'Display Name', 'Description', 'Price', 'Cash Price'];
  return [...names.map((name) => `Concession ${number} ${name}`), `Concession Installment ${number} Price`];
}

const yesOrEmpty = (condition: unknown): string => (condition ? 'Yes' : '');

/** The cells are in the order of `productColumns`, followed by those of each concession. */
function createProductRow(typeLabel: string, product: Product, formatters: TableFormatters): Cell[] {
  // The same filter sizes the header, so a row never has more concession cells than there are
  // columns. Concessions come last, which lets a product with fewer of them simply have a shorter
  // row.
  const concessions = getActiveConcessions(product);
  return [
    typeLabel,
    product.title,
    yesOrEmpty(product.treasurerProduct),
    product.description,
    product.cost,
    product.vat || '',
    concessions.length || '',
    product.costCash,
    ...createInstalmentCells(product),
    yesOrEmpty(product.autoPay),
    product.accountCode ?? '',
    product.accountsReference ?? '',
    ...createTeamCells(product, formatters),
    ...createDisplayCells(product, formatters),
    ...concessions.flatMap(createConcessionCells),
  ];
}

/**
 * Returns five cells in either case. With fewer than two instalments they are all blank, even if
 * the product still holds a price or period from an earlier setting.
 */
function createInstalmentCells(product: Product): Cell[] {
  const hasInstalments = product.instalmentCount >= 2;
  const hasFixedDates = !!product.displayOptions?.fixedInstalmentDates?.length;
  const cells = [
    product.instalmentCount,
    product.instalmentCost,
    hasFixedDates ? 'Fixed' : 'Periodic',
    product.instalmentPeriod,
    product.instalmentPeriodType,
  ];
  return hasInstalments ? cells : cells.map(() => '');
}

/**
 * How buyers choose a team is described only if there are teams to join; otherwise that cell stays
 * empty whatever the display options say.
 */
function createTeamCells(product: Product, { formatTeams }: TableFormatters): Cell[] {
  const { contactLabelIds, requiredByTeams, boughtContactLabelIds = [], displayOptions } = product;
  return [
    formatTeams(contactLabelIds),
    yesOrEmpty(requiredByTeams),
    formatTeams(boughtContactLabelIds),
    boughtContactLabelIds.length ? describeTeamChoice(displayOptions?.joinOnPurchase) : '',
  ];
}

function createDisplayCells(product: Product, { formatDate }: TableFormatters): Cell[] {
  const { displayOptions } = product;
  const formatOptionalDate = (time: number) => (time > 0 ? formatDate(time) : '');
  return [
    formatOptionalDate(product.availableFromTimestamp),
    formatOptionalDate(product.availableUntilTimestamp),
    product.clubMedias?.length || '',
    product.displayName ?? '',
    displayOptions?.minimumAge ?? '',
    yesOrEmpty(displayOptions?.paymentPage),
    yesOrEmpty(displayOptions?.membershipOptions),
    yesOrEmpty(displayOptions?.checkout),
    yesOrEmpty(displayOptions?.newsfeed),
    yesOrEmpty(displayOptions?.brivelshop),
  ];
}

/**
 * Seven cells for each concession, in the order of `getConcessionColumns`. A missing instalment
 * price is written as 0, while missing texts are left blank.
 */
const createConcessionCells = (concession: Concession): Cell[] => [
  concession.title,
  yesOrEmpty(concession.treasurerProduct),
  concession.displayName ?? '',
  concession.description ?? '',
  concession.cost,
  concession.costCash,
  concession.instalmentCost ?? 0,
];

/** For example "Multiple, min 1, max 2, parent group". */
function describeTeamChoice(joinOptions: NonNullable<Product['displayOptions']>['joinOnPurchase']): string {
  // Without any join options the result is "One". The limits count only when several teams can be
  // chosen, and a limit of 0 is left out: multiple with a maximum of 2 and no minimum gives
  // "Multiple, max 2".
  const { selectMultiple, minJoinTeams, maxJoinTeams, joinParentGroup } = joinOptions ?? {};
  const parts = [selectMultiple ? 'Multiple' : 'One'];
  if (selectMultiple && minJoinTeams) {
    parts.push(`min ${minJoinTeams}`);
  }
  if (selectMultiple && maxJoinTeams) {
    parts.push(`max ${maxJoinTeams}`);
  }
  if (joinParentGroup) {
    parts.push('parent group');
  }
  return parts.join(', ');
}
