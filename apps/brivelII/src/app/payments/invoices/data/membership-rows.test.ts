/*
 * Checks how invoices and contacts become the rows of the memberships table: status and totals,
 * sharing a family's invoice, who is listed, sorting, summary and search. Small builders make an
 * invoice, label, contact or row with neutral defaults, and each case overrides only the fields
 * that matter to it. The results come from plain function calls, so the cases share just the
 * constant fixtures and can run in any order.
 */
import { DAY_MS } from '@common/time';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { expect, it } from 'vitest';
import {
  invoicesByDebtor,
  invoicesByMember,
  isShownInTable,
  memberShareOf,
  membershipFigures,
  membershipRow,
  membershipSummary,
  sortedRows,
  type MembershipRow,
} from './membership-rows';
import { searchRows, toSearchText } from './row-search';

/**
 * A fixed time, passed on wherever a result depends on the clock. Date.UTC counts months from 0,
 * so this is 1 March.
 */
const now = Date.UTC(2026, 2, 1);
/**
 * The amount and the cash amount differ on purpose, so a total shows which one was counted: 60
 * while unpaid, 50 once paid in cash. The due time lies just after `now`, so an invoice isn't
 * overdue by default.
 */
const invoice = (fields: Partial<Invoice> = {}): Invoice =>
  ({
    userAccountId: 1,
    amount: 60,
    amountCash: 50,
    paidTimestamp: -1,
    refundedTimestamp: -1,
    paymentDueTimestamp: now + 1,
    paymentType: null,
    reference: 'M1',
    createdTimestamp: 5,
    invoiceProducts: [{ title: 'Adult' }],
    stripeInvoiceItems: [],
    ...fields,
  }) as unknown as Invoice;
const paid = { paidTimestamp: 9, paymentType: 'CASH' } as const;

// With one of two instalments paid, 50 + 60 = 110 is due and 50 is paid. An instalment settled by
// credit adds to neither total. A refunded invoice no longer counts towards the status, but its
// part payment still counts as paid.
it.each([
  ['nobody was asked', [], { status: '', amountDue: 0 }],
  [
    'all is paid, some of it in cash',
    [paid, {}].map((one) => ({ ...one, ...paid })),
    { status: 'Paid', amountPaid: 100 },
  ],
  ['an instalment follows', [paid, {}], { status: 'Assigned', amountDue: 110, amountPaid: 50 }],
  [
    'a credit settled an instalment',
    [paid, { ...paid, paymentType: 'CREDIT' }, {}],
    { status: 'Assigned', amountDue: 110, amountPaid: 50 },
  ],
  ['a part came before', [{ partPaid: 20 }], { status: 'Assigned', amountDue: 80, amountPaid: 20 }],
  ['the money went back', [{ ...paid, refundedTimestamp: 9 }], { status: '', amountDue: 0 }],
  ['only a part stays', [{ ...paid, refundedTimestamp: 9, partPaid: 20 }], { status: '', amountPaid: 20 }],
])('shows the status of a membership when %s', (_, fields, figures) => {
  expect(membershipFigures(fields.map(invoice), now)).toMatchObject(figures);
});

it('counts a payment as overdue only if nobody has begun to pay it', () => {
  // One millisecond beyond a full day after the due time. The case with exactly one day isn't
  // overdue yet, which pins the boundary.
  const late = { paymentDueTimestamp: now - DAY_MS - 1 };
  expect(membershipFigures([invoice({ ...late, goCardlessStatus: 'PENDING' })], now).overdue).toBeUndefined();
  expect(membershipFigures([invoice({ paymentDueTimestamp: now - DAY_MS })], now).overdue).toBeUndefined();
  expect(membershipFigures([invoice(late)], now).overdue).toMatchObject(late);
  // The callback marks the invoice as settled, for example because it was deferred, and this
  // overrides the late date.
  expect(membershipFigures([invoice(late)], now, () => true).overdue).toBeUndefined();
});

it('assigns a membership to the child, and not to the parent who pays', () => {
  // The payer is 1, but the item names 2, so only 2 gets this invoice. The second invoice has no
  // items and falls back to its payer.
  const forChild = invoice({ userAccountId: 1, stripeInvoiceItems: [{ userAccountId: 2 }] as never });
  expect([...invoicesByMember([forChild, invoice()]).keys()]).toEqual([2, 1]);
});

it('splits a family’s invoice exactly, but lists the debt for only one of them', () => {
  const products = ['Adult', 'Junior'].map((title, at) => ({ title, stripeInvoiceProductId: at + 1 }));
  const line = (userAccountId: number, cost: number) => ({
    userAccountId,
    stripeInvoiceProduct: { ...products[userAccountId === 2 ? 1 : 0], cost },
  });
  // The item with id -1 is a guest and counts for the payer, so the weights are 40 and 20. Of 100,
  // the payer gets 66.67 by rounding, and the other member gets the remaining 33.33, so no cent is
  // lost.
  const family = invoice({
    amount: 100,
    amountCash: 10,
    invoiceProducts: products as never,
    stripeInvoiceItems: [line(1, 20), line(2, 20), line(-1, 20)] as never,
  });
  const shares = [1, 2].map((id) => memberShareOf(family, id));
  const titlesOf = (one: Invoice) => one.invoiceProducts.map(({ title }) => title).join();
  expect(shares.map((one) => [one.amount, one.amountCash, titlesOf(one)])).toEqual([
    [66.67, 6.67, 'Adult'],
    [33.33, 3.33, 'Junior'],
  ]);
  // The payer comes first if listed. With only 2 in the table, the debt moves to 2 instead of
  // disappearing.
  const owing = (listed: number[]) => [...invoicesByDebtor([family], (id) => listed.includes(id)).keys()];
  expect([owing([1, 2]), owing([2])]).toEqual([[1], [2]]);
});

/**
 * A parent id of 0 means that the label has no section above it, so it is a section itself.
 */
const label = (contactLabelId: number, name: string, above = 0) =>
  ({
    contactLabelId,
    name,
    parentContactLabelId: above,
    parentSectionContactLabelId: above,
  }) as ContactLabel;
const labels = new Map(
  [label(1, 'Seniors'), label(2, 'Senior'), label(3, 'U12 Girls', 1), label(4, 'Firsts', 2)].map((one) => [
    one.contactLabelId,
    one,
  ]),
);
/**
 * The address was created a quarter of a day before `now`, which gives 0.25 days since joining.
 * The empty date of birth leads to an unknown age, which counts as adult.
 */
const member = (places: [number, string][], fields: Partial<Contact> = {}): Contact =>
  ({
    firstName: 'José',
    lastName: 'Álvarez',
    dob: '',
    deleted: -1,
    lastActiveTimestamp: now,
    address: { deleted: -1, inactive: -1, createdTimestamp: now - 21_600_000 },
    addressLabels: places.map(([contactLabelId, name]) => ({
      contactLabelId,
      deletedTimestamp: -1,
      clubRole: { name, isPlayer: name === 'Player', isManager: name === 'Manager' },
    })),
    ...fields,
  }) as unknown as Contact;

it('lists the teams, sections and references of a member', () => {
  const formatDate = () => '05/03/24';
  const managerLetter = (role: string) => role.charAt(0);
  const contact = member([
    [3, 'Manager'],
    [3, 'Player'],
    [4, 'Player'],
  ]);
  // The manager role adds a team name with a letter but no section. "Seniors" is listed because
  // the same contact also plays in that team.
  const row = membershipRow(contact, [invoice(), invoice(paid)], { labels, formatDate, managerLetter }, now);
  expect(row).toMatchObject({
    teams: 'U12 Girls (M), U12 Girls, Firsts',
    // Both are listed, although one name is part of the other.
    sections: 'Seniors, Senior',
    references: 'M1 (Due: 05/03/24), M1 (PAID)',
    daysSinceJoined: 0.25,
    age: 'unknown',
    isAdult: true,
  });
});

// The columns are the roles by team id, the selected sections, the excluded ones and the expected
// result. Team 3 belongs to section 1, and team 4 to section 2. Excluding any section, even the
// unrelated 9, turns off the rule that hides a coach who plays elsewhere.
it.each<[string, [number, string][], number[], number[], boolean]>([
  ['plays there', [[3, 'Player']], [1], [], true],
  ['only brings a child', [[3, 'Guardian']], [1], [], false],
  [
    'coaches there and plays elsewhere',
    [
      [3, 'Manager'],
      [4, 'Player'],
    ],
    [1],
    [],
    false,
  ],
  [
    'coaches there and plays in one that is not left out',
    [
      [3, 'Manager'],
      [4, 'Player'],
    ],
    [1],
    [9],
    true,
  ],
  [
    'plays in a section that is left out',
    [
      [3, 'Player'],
      [4, 'Player'],
    ],
    [],
    [2],
    false,
  ],
])('shows a member of the selected sections who %s', (_, places, sections, excluded, isShown) => {
  const scope = { sectionIds: new Set(sections), excludedIds: new Set(excluded), labels };
  // The empty club record has no registration settings, so the check for inactive members is
  // skipped.
  expect(isShownInTable(member(places), scope, {})).toBe(isShown);
});

it('includes members without a team, but no parents', () => {
  const scope = { sectionIds: new Set<number>(), excludedIds: new Set<number>(), labels };
  // The dependants are keyed by address book id, so the 7 must match `addressBookId` for the
  // contact to count as a parent.
  const parent = member([], { addressBookId: 7, dependants: { 7: { 5: { guardian: true } } } as never });
  const shown = (more: object) =>
    [member([]), parent].map((one) => isShownInTable(one, { ...scope, includeTeamless: true, ...more }, {}));
  expect(shown({})).toEqual([true, false]);
  expect(shown({ includeGuardians: true })).toEqual([true, true]);
});

const row = (userAccountId: number, fields: Partial<MembershipRow> = {}): MembershipRow =>
  ({
    contact: member([], { userAccountId }),
    invoices: [],
    productTitle: '',
    amountDue: 0,
    amountPaid: 0,
    ...fields,
  }) as unknown as MembershipRow;
const ids = (rows: MembershipRow[]) => rows.map(({ contact }) => contact.userAccountId);

it('always puts rows without a value, and former members, at the end', () => {
  // The title "A" would come first in ascending order, so only the check for former members can
  // put this row last.
  const gone = row(4, { contact: member([], { userAccountId: 4, deleted: 5 }), productTitle: 'A' });
  const rows = [gone, row(1), row(2, { productTitle: 'B' }), row(3, { productTitle: 'C' })];
  expect(ids(sortedRows(rows, 'productTitle', 1))).toEqual([2, 3, 1, 4]);
  // Reversing the direction swaps only 2 and 3. The row without a title and the former member keep
  // their places.
  expect(ids(sortedRows(rows, 'productTitle', -1))).toEqual([3, 2, 1, 4]);
});

it('adds up what was paid, what is due later and what is unpaid', () => {
  // The first member still owes 110 - 50 = 60, which counts as due. The second has paid nothing,
  // so that 60 counts as unpaid. The third has no invoices and isn't counted at all.
  const rows = [
    row(1, { invoices: [invoice(paid), invoice()], amountDue: 110, amountPaid: 50 }),
    row(2, { invoices: [invoice()], amountDue: 60 }),
    row(3),
  ];
  expect(membershipSummary(rows)).toEqual({
    allocatedCount: 2,
    payingCount: 1,
    notPayingCount: 1,
    paymentsCount: 1,
    moneyReceived: 50,
    moneyDue: 60,
    moneyInvoicedNotPaid: 60,
  });
});

// Several tags must all match, "|" separates alternatives and "!" negates. Accents and case don't
// matter. Text from the middle of a word finds nothing, but the number in "U12" is found. A lone
// "!" leaves the rows unfiltered.
it.each([
  [['jose'], [1]],
  [['U12|firsts'], [1, 2]],
  [['!firsts'], [1]],
  [['irsts'], []],
  [['12'], [1]],
  [['late', 'firsts'], [2]],
  [['!'], [1, 2]],
])('finds with %j the rows %j', (tags, found) => {
  const texts = new Map([
    [1, 'José U12'],
    [2, 'Ana Firsts'],
  ]);
  // "late" appears in neither text, so it can match only through this function, which decides by
  // id.
  const words = { late: (id: number) => id === 2 };
  expect(searchRows([1, 2], tags, (id) => toSearchText(texts.get(id) ?? ''), words)).toEqual(found);
});
