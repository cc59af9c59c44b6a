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

export function profileFields(columns: TableColumns, asksHockeyConsent: boolean): OrderedField[] {
  return Object.keys(columns)
    .filter((key) => !screenOnlyColumns.includes(key) && (key !== 'ehCovid' || asksHockeyConsent))
    .flatMap((key) => [key, ...(extraProfileColumns[key] ?? [])])
    .map((label) => ({ type: 'profile', label, data: { label } }));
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
export const paymentFields = (hasInvoices: boolean): OrderedField[] =>
  (hasInvoices ? invoiceColumns : memberPaymentColumns).map((label) => ({
    type: 'payments',
    label,
    data: { label },
  }));

export function questionFields(
  questions: readonly RegistrationOption[],
  type: 'registration' | 'registrationPayee',
): OrderedField[] {
  return questions
    .filter(
      ({ clubOption, tag, type: answer }) =>
        clubOption?.deleted === -1 && clubOption.isLive && !tag.includes('Privacy') && answer !== 'STATEMENT',
    )
    .map(({ title, description, registrationOptionId }) => ({
      type,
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
  offered: readonly OrderedField[],
): OrderedField[] {
  const known = new Map(offered.map((field) => [fieldKey(field), field]));
  return orderedFields.flatMap((field) => known.get(fieldKey(field)) ?? []);
}
