import type { TableColumns } from '@app/payments/invoices/data/centre-columns';
import type { RegistrationOption } from '@common/wire/registration';
import { markupToLine } from './question-text';

/**
 * The kinds of columns in a report: the member's profile, their answers, the answers of the person who pays for them,
 * and payments.
 */
export const columnKinds = ['profile', 'registration', 'registrationPayee', 'payments'] as const;
export type ColumnKind = (typeof columnKinds)[number];

/** A column of a report, as it is stored in the club's templates. */
export interface OrderedField {
  type: ColumnKind;
  /** The key of the column, or the text of the question. */
  label: string;
  data?: { label?: string; registrationOptionId?: number };
}

export interface ReportTemplate {
  title: string;
  orderedFields: OrderedField[];
}

const extraProfileColumns: Record<string, string[]> = {
  teams: ['registrationGroup', 'trainingGroups', 'clubSection', 'actualTeam'],
  family: [
    'guardian1Name',
    'guardian1Number',
    'guardian1Email',
    'guardian2Name',
    'guardian2Number',
    'guardian2Email',
  ],
};
const screenOnlyColumns = ['profile', 'teamsDouble', 'action'];

/** The profile columns that a report can have: those of the table, and some that are only useful in a spreadsheet. */
export function profileFields(columns: TableColumns, asksHockeyConsent: boolean): OrderedField[] {
  const tableKeys = Object.keys(columns).filter((key) => !screenOnlyColumns.includes(key));
  const keys = tableKeys
    .filter((key) => key !== 'ehCovid' || asksHockeyConsent)
    .flatMap((key) => [key, ...(extraProfileColumns[key] ?? [])]);
  return keys.map((key) => ({ type: 'profile', label: key, data: { label: key } }));
}

const invoiceColumns = [
  'paymentDate',
  'amount',
  'productTitle',
  'productDescription',
  'paymentMethod',
  'paidBy',
  'reference',
];
const memberPaymentColumns = [
  'memInvoiceIssued',
  'memInvoicePaidAmount',
  'memInvoiceAmountDue',
  'outstandingPayments',
];

/** The columns for payments. With `hasInvoices`, each line of the report is an invoice. Otherwise it is a member. */
export function paymentFields(hasInvoices: boolean): OrderedField[] {
  const keys = hasInvoices ? invoiceColumns : memberPaymentColumns;
  return keys.map((key) => ({ type: 'payments', label: key, data: { label: key } }));
}

/**
 * A column for each question that the club asks. Statements and privacy notices have no column, because nobody answers
 * them.
 */
export function questionFields(
  questions: readonly RegistrationOption[],
  columnType: 'registration' | 'registrationPayee',
): OrderedField[] {
  const hasAnswers = ({ clubOption, tag, type }: RegistrationOption) => {
    const isLive = clubOption?.deleted === -1 && clubOption.isLive;
    return isLive && !tag.includes('Privacy') && type !== 'STATEMENT';
  };
  return questions.filter(hasAnswers).map(({ title, description, registrationOptionId }) => ({
    type: columnType,
    label: title || markupToLine(description),
    data: { registrationOptionId },
  }));
}

/** A unique key for a column. It uses the id of a question, because two questions can have the same text. */
export const fieldKey = ({ type, label, data }: OrderedField): string =>
  `${type} ${data?.registrationOptionId ?? data?.label ?? label}`;

/** The columns of a template that still exist, with the current texts of the questions. */
export function availableTemplateFields(
  { orderedFields }: ReportTemplate,
  availableFields: readonly OrderedField[],
): OrderedField[] {
  const fieldsByKey = new Map(availableFields.map((field) => [fieldKey(field), field]));
  return orderedFields.flatMap((field) => fieldsByKey.get(fieldKey(field)) ?? []);
}
