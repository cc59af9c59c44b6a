import type { DateTimeService } from '@app/platform/data/date-time.service';
import { birthdayOrEmpty, fullName } from '@common/members';
import type { ClubRecord } from '@common/wire/session';
import { type TableColumns, createColumns } from './centre-columns';
import type { MembershipRow, MembershipSortKey } from './membership-rows';

/** The columns, in the order that downloads use. */
export const membershipColumns = (): TableColumns =>
  createColumns({
    membershipId: ['optional', 'hidden', 80],
    profile: ['optional', 'visible', 44],
    action: ['fixed', 'visible', 40],
    fullName: ['fixed', 'visible', 200],
    teams: ['optional', 'visible', 200],
    seasonOptIn: ['optional', 'hidden', 96],
    active: ['optional', 'hidden', 116],
    adultJunior: ['optional', 'hidden', 96],
    sections: ['optional', 'hidden', 200],
    product: ['fixed', 'visible', 200],
    notes: ['optional', 'hidden', 200],
    method: ['optional', 'visible', 132],
    references: ['optional', 'hidden', 400],
    amount: ['fixed', 'visible', 80],
    total: ['fixed', 'visible', 80],
    requested: ['optional', 'visible', 92],
    joined: ['optional', 'hidden', 116],
    created: ['optional', 'hidden', 116],
    age: ['optional', 'hidden', 130],
    status: ['fixed', 'visible', 112],
    invoices: ['optional', 'hidden', 280],
    autoPay: ['fixed', 'hidden', 120],
  });

/** Hides some columns on tablets, to leave room for the amounts. */
export function withTabletColumns(columns: TableColumns): TableColumns {
  const hiddenKeys = ['teams', 'method', 'requested'];
  const tabletColumns = Object.entries(columns).map(([key, column]) => {
    const visible = column.visible && !hiddenKeys.includes(key);
    return [key, { ...column, visible }] as const;
  });
  return Object.fromEntries(tabletColumns);
}

/** The order of the columns on the screen. "dueDate" is only shown with the filter for overdue payments. */
export const columnDisplayOrder = [
  'membershipId',
  'action',
  'profile',
  'joined',
  'fullName',
  'created',
  'age',
  'teams',
  'seasonOptIn',
  'active',
  'adultJunior',
  'sections',
  'product',
  'notes',
  'dueDate',
  'method',
  'references',
  'amount',
  'total',
  'requested',
  'status',
  'autoPay',
  'invoices',
];

/** The columns by which the table can be sorted. */
export const sortKeyOfColumn: Partial<Record<string, MembershipSortKey>> = {
  joined: 'joined',
  fullName: 'fullName',
  age: 'dob',
  active: 'active',
  product: 'productTitle',
  dueDate: 'overdueDate',
};

/**
 * Whether a member wants to stay for the season for which the club asks. Returns undefined if the member hasn't
 * answered, or if the club doesn't ask.
 */
export function seasonAnswerOf(
  { contact: { address } }: MembershipRow,
  { requireOptInSeasonId: seasonId = 0 }: Pick<ClubRecord, 'requireOptInSeasonId'>,
): 'in' | 'out' | undefined {
  if (seasonId < 1) return undefined;
  if (address.requireOptInSeasonId === seasonId) return 'in';
  return address.optedOutSeasonId === seasonId ? 'out' : undefined;
}

/** The content of a cell in a download. Pictures and checkboxes are left out. */
export function downloadCell(
  columnKey: string,
  row: MembershipRow,
  club: ClubRecord,
  dates: Pick<DateTimeService, 'toFormat'>,
  translate: (textKey: string) => string,
): string | number | undefined {
  const { contact, daysSinceActive, age } = row;
  const formatDate = (timestamp: number) => (timestamp > 0 ? dates.toFormat(timestamp, 'dd/MM/yy') : '');
  const cells: Record<string, () => string | number> = {
    membershipId: () => contact.userAccountId,
    fullName: () => fullName(contact),
    teams: () => row.teams,
    seasonOptIn: () => translate(seasonAnswerOf(row, club) === 'in' ? 'Yes' : 'No'),
    active: () => (daysSinceActive !== 0 && daysSinceActive < 1000 ? daysSinceActive : ''),
    adultJunior: () => translate(row.isAdult ? 'paymentCentre.adult' : 'paymentCentre.junior'),
    sections: () => row.sections,
    product: () => row.productTitle,
    notes: () => row.invoiceNotes,
    method: () => row.paymentMethod && translate(`payments.types.${row.paymentMethod}`),
    references: () => row.references,
    amount: () => row.amountDue.toFixed(2),
    total: () => row.amountPaid.toFixed(2),
    requested: () => formatDate(row.requestedTimestamp),
    joined: () => row.daysSinceJoined,
    created: () => formatDate(contact.address.createdTimestamp),
    age: () => [birthdayOrEmpty(contact.dob), age === 'unknown' ? '' : age].filter(Boolean).join(', '),
    // The same text as on the screen, so that users can also search the file for overdue payments.
    status: () => row.status && translate(`paymentCentre.is${row.overdue ? 'Overdue' : row.status}`),
  };
  return Object.hasOwn(cells, columnKey) ? cells[columnKey]?.() : undefined;
}
