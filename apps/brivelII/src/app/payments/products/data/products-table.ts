import type { Product, ProductTypeRecord } from '@common/wire/payments/products';
import { isAskedFor } from './concession-rows';
import { type ProductSection, typeOfSection } from './product-sections';

type Cell = string | number;

/** The type of product in the first column. */
const labels: Record<ProductTypeRecord['key'], string> = {
  matchfee: 'Match Fee',
  membership: 'Membership',
  ticket: 'Ticket',
  fixed: 'Fixed',
  fine: 'Fine',
  donation: 'Donation',
  pass: 'Pass',
};

const columns = [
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

export interface TableWords {
  /** Joins the names of teams to one text. */
  teamSentence: (ids: number[] | undefined) => string;
  date: (time: number) => string;
}

/**
 * Creates a spreadsheet of everything that is sold in a season, with a row for each product and seven columns for each
 * concession.
 */
export function productsTable(sections: readonly ProductSection[], words: TableWords) {
  const rows = sections.flatMap(({ key, all }) =>
    all.map((product) => ({ label: labels[typeOfSection[key]], product })),
  );
  const most = Math.max(0, ...rows.map(({ product }) => concessionsOf(product).length));
  const header = [...columns, ...Array.from({ length: most }, (_, at) => concessionColumns(at + 1)).flat()];
  return { header, rows: rows.map(({ label, product }) => rowOf(label, product, words)) };
}

const concessionsOf = ({ concessionaryProducts }: Product) => concessionaryProducts.filter(isAskedFor);

const concessionColumns = (number: number): string[] => [
  ...['Name', 'Treasurer Only', 'Display Name', 'Description', 'Price', 'Cash Price'].map(
    (name) => `Concession ${number} ${name}`,
  ),
  `Concession Installment ${number} Price`,
];

const yes = (isSo: unknown) => (isSo ? 'Yes' : '');

function rowOf(label: string, product: Product, { teamSentence, date }: TableWords): Cell[] {
  const { displayOptions: options, instalmentCount, boughtContactLabelIds: joined = [] } = product;
  const isPlan = instalmentCount >= 2;
  const concessions = concessionsOf(product);
  const time = (at: number) => (at > 0 ? date(at) : '');
  return [
    label,
    product.title,
    yes(product.treasurerProduct),
    product.description,
    product.cost,
    product.vat || '',
    concessions.length || '',
    product.costCash,
    isPlan ? instalmentCount : '',
    isPlan ? product.instalmentCost : '',
    isPlan ? (options?.fixedInstalmentDates?.length ? 'Fixed' : 'Periodic') : '',
    isPlan ? product.instalmentPeriod : '',
    isPlan ? product.instalmentPeriodType : '',
    yes(product.autoPay),
    product.accountCode ?? '',
    product.accountsReference ?? '',
    teamSentence(product.contactLabelIds),
    yes(product.requiredByTeams),
    teamSentence(joined),
    joined.length ? choices(options?.joinOnPurchase) : '',
    time(product.availableFromTimestamp),
    time(product.availableUntilTimestamp),
    product.clubMedias?.length || '',
    product.displayName ?? '',
    options?.minimumAge ?? '',
    yes(options?.paymentPage),
    yes(options?.membershipOptions),
    yes(options?.checkout),
    yes(options?.newsfeed),
    yes(options?.brivelshop),
    ...concessions.flatMap((row): Cell[] => [
      row.title,
      yes(row.treasurerProduct),
      row.displayName ?? '',
      row.description ?? '',
      row.cost,
      row.costCash,
      row.instalmentCost ?? 0,
    ]),
  ];
}

/** For example "Multiple, min 1, max 2, parent group". */
function choices(join: NonNullable<Product['displayOptions']>['joinOnPurchase']): string {
  const { selectMultiple, minJoinTeams, maxJoinTeams, joinParentGroup } = join ?? {};
  return [
    selectMultiple ? 'Multiple' : 'One',
    selectMultiple && minJoinTeams ? `min ${minJoinTeams}` : '',
    selectMultiple && maxJoinTeams ? `max ${maxJoinTeams}` : '',
    joinParentGroup ? 'parent group' : '',
  ]
    .filter(Boolean)
    .join(', ');
}
