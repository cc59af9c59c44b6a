import type { DateTimeService } from '@app/platform/data/date-time.service';
import { birthdayOrEmpty, fullName } from '@common/members';
import type { ClubRecord } from '@common/wire/session';
import { type TableColumns, createColumns } from './centre-columns';
import type { MembershipRow, MembershipSortKey } from './membership-rows';

/** The columns, in the order that downloads use. */
export const membershipColumns = (): TableColumns =>
  createColumns({
    membershipId: [1, 0, 80],
    profile: [1, 1, 44],
    action: [0, 1, 40],
    fullName: [0, 1, 200],
    teams: [1, 1, 200],
    seasonOptIn: [1, 0, 96],
    active: [1, 0, 116],
    adultJunior: [1, 0, 96],
    sections: [1, 0, 200],
    product: [0, 1, 200],
    notes: [1, 0, 200],
    method: [1, 1, 132],
    references: [1, 0, 400],
    amount: [0, 1, 80],
    total: [0, 1, 80],
    requested: [1, 1, 92],
    joined: [1, 0, 116],
    created: [1, 0, 116],
    age: [1, 0, 130],
    status: [0, 1, 112],
    invoices: [1, 0, 280],
    autoPay: [0, 0, 120],
  });

/** Hides some columns on tablets, to leave room for the amounts. */
export const withTabletColumns = (columns: TableColumns): TableColumns =>
  Object.fromEntries(
    Object.entries(columns).map(([key, column]) => [
      key,
      ['teams', 'method', 'requested'].includes(key) ? { ...column, visible: false } : column,
    ]),
  );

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

export const sortKeyOfColumn: Partial<Record<string, MembershipSortKey>> = {
  joined: 'joined',
  fullName: 'fullName',
  age: 'dob',
  active: 'active',
  product: 'productTitle',
  dueDate: 'overdueDate',
};

/** Whether a member wants to stay for the season for which the club asks. */
export function seasonAnswerOf(
  { contact: { address } }: MembershipRow,
  { requireOptInSeasonId: season = 0 }: Pick<ClubRecord, 'requireOptInSeasonId'>,
): 'in' | 'out' | undefined {
  if (season < 1) return undefined;
  return address.requireOptInSeasonId === season
    ? 'in'
    : address.optedOutSeasonId === season
      ? 'out'
      : undefined;
}

/** The content of a cell in a download. Pictures and checkboxes are left out. */
export function downloadCell(
  key: string,
  row: MembershipRow,
  club: ClubRecord,
  dates: Pick<DateTimeService, 'toFormat'>,
  text: (key: string) => string,
): string | number | undefined {
  const { contact, daysSinceActive, age } = row;
  const day = (time: number) => (time > 0 ? dates.toFormat(time, 'dd/MM/yy') : '');
  const cells: Record<string, () => string | number> = {
    membershipId: () => contact.userAccountId,
    fullName: () => fullName(contact),
    teams: () => row.teams,
    seasonOptIn: () => (seasonAnswerOf(row, club) === 'in' ? text('Yes') : text('No')),
    active: () => (daysSinceActive !== 0 && daysSinceActive < 1000 ? daysSinceActive : ''),
    adultJunior: () => text(`paymentCentre.${row.isAdult ? 'adult' : 'junior'}`),
    sections: () => row.sections,
    product: () => row.productTitle,
    notes: () => row.invoiceNotes,
    method: () => row.paymentMethod && text(`payments.types.${row.paymentMethod}`),
    references: () => row.references,
    amount: () => row.amountDue.toFixed(2),
    total: () => row.amountPaid.toFixed(2),
    requested: () => day(row.requestedTimestamp),
    joined: () => row.daysSinceJoined,
    created: () => day(contact.address.createdTimestamp),
    age: () =>
      [birthdayOrEmpty(contact.dob), age === 'unknown' ? '' : age]
        .filter((part) => part !== '' && part)
        .join(', '),
    // The same text as on the screen, so that users can also search the file for overdue payments.
    status: () => row.status && text(`paymentCentre.is${row.overdue ? 'Overdue' : row.status}`),
  };
  return Object.hasOwn(cells, key) ? cells[key]?.() : undefined;
}
